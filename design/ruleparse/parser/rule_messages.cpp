#include "design/ruleparse/parser/rule_messages.h"

#include <algorithm>
#include <iterator>

namespace weft {
namespace {

struct Message {
    int number;
    std::u16string_view text;
};

// In the order of the numbers. Names in brackets belong to parameters that may be left out.
constexpr Message kMessages[] = {
    {1, u"The rule is valid."},
    {2, u"The rule is not valid."},
    {3, u"The rule has an unknown error."},
    {4, u"%1 is missing."},
    {5, u"%1 or %2 is missing."},
    {6, u"Internal error: %1"},
    {1002, u"series sorted upwards"},
    {1003, u"condition"},
    {1004, u"object found"},
    {1005, u"series of objects to return"},
    {1006, u"current date"},
    {1007, u"current time"},
    {1008, u"[parameters]"},
    {1010, u"series sorted downwards"},
    {1011, u"folder"},
    {1012, u"name of the resource"},
    {1013, u"first argument that is present"},
    {1014, u"first object that meets the condition"},
    {1015, u"object to read"},
    {1016, u"base of the number"},
    {1017, u"whole number"},
    {1018, u"count"},
    {1019, u"value before the change"},
    {1020, u"map"},
    {1021, u"value to match"},
    {1022, u"greatest value"},
    {1023, u"database"},
    {1024, u"smallest value"},
    {1025, u"remainder"},
    {1026, u"new text"},
    {1027, u"sum"},
    {1028, u"rounded number"},
    {1029, u"object of a series"},
    {1030, u"text to replace"},
    {1031, u"position"},
    {1032, u"character to squeeze"},
    {1033, u"chosen value"},
    {1034, u"series of objects"},
    {1035, u"series of conditions"},
    {1036, u"series of numbers"},
    {1037, u"series"},
    {1038, u"series to search"},
    {1040, u"rejected data"},
    {1041, u"text of the number"},
    {1042, u"program or library"},
    {1043, u"bytes"},
    {1044, u"bytes"},
    {1045, u"condition"},
    {1046, u"condition for an object"},
    {1047, u"date"},
    {1048, u"date"},
    {1049, u"divisor"},
    {1051, u"text to find"},
    {1052, u"coded text"},
    {1053, u"function or parameters"},
    {1054, u"value when false"},
    {1055, u"value when true"},
    {1057, u"whole number"},
    {1058, u"changed value"},
    {1059, u"item"},
    {1060, u"number"},
    {1061, u"number"},
    {1062, u"object"},
    {1063, u"partitioned object"},
    {1064, u"value to use otherwise"},
    {1065, u"chosen objects"},
    {1066, u"partition"},
    {1067, u"decimal number"},
    {1068, u"first position"},
    {1069, u"text"},
    {1070, u"text"},
    {1071, u"time"},
    {1072, u"time"},
    {1073, u"topic"},
    {1074, u"condition to test then"},
    {1075, u"text to search"},
    {1076, u"part of the text"},
    {1077, u"database command"},
    {1078, u"square root"},
    {1082, u"new base"},
    {1083, u"new value"},
    {1084, u"card"},
    {1085, u"[options]"},
    {1086, u"[decimal places]"},
    {1087, u"[condition to test otherwise]"},
    {1088, u"[first position]"},
    {1089, u"nothing"},
    {1090, u"object when it is valid"},
    {1091, u"current date and time"},
};

}  // namespace

std::u16string_view RuleMessage(int number) {
    const auto* found = std::lower_bound(std::begin(kMessages), std::end(kMessages), number,
                                         [](const Message& message, int wanted) { return message.number < wanted; });
    return found != std::end(kMessages) && found->number == number ? found->text : std::u16string_view();
}

}  // namespace weft
