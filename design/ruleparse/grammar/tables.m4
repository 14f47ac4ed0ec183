# What bison writes: the tables alone, for the parser's own driver.
m4_include(b4_skeletonsdir/[c.m4])

m4_define([weft_table], [
inline constexpr int16_t k$1[[]] = {
  $2
};
])
m4_define([b4_integral_parser_table_define], [weft_table(m4_case([$1],
    [pact], [ActionBase], [defact], [DefaultRule], [pgoto], [GotoBase], [defgoto], [DefaultGoto],
    [table], [Actions], [check], [ActionCheck], [stos], [StateSymbol], [r1], [RuleLeft], [r2], [RuleLength]), [$2])])

b4_output_begin([b4_parser_file_name])
// Made by bison.
b4_parser_tables_define
weft_table([TokenSymbol], [b4_translate])
inline constexpr int kFinalState = b4_final_state_number;
inline constexpr int kNoActionBase = b4_pact_ninf;
inline constexpr int kErrorAction = b4_table_ninf;
inline constexpr int kTerminals = b4_tokens_number;
b4_output_end
