// The texts of a trace. Letters in braces stand for values:
//
//   {O} offset of the data    {D} the first bytes of the data    {T} {N} number and name of the type
//   {C} number of the component    {Q} occurrence    {B} how many came before it    {V} a count or size
//   {P} number of the card    {L} a syntax literal    {F} the value that was found for it

#pragma once

#include <string_view>

#include "engine/report/trace.h"

namespace weft::engine {

/// Empty for an event without a text. Some have another one for `number` 1 or when no occurrence came before.
std::string_view TraceText(TraceEvent event, const TraceFacts& facts);

}  // namespace weft::engine
