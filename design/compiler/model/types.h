// Types of type trees become types of the compiled map, each at the first request for it.

#pragma once

#include "design/compiler/model/compilation.h"

namespace weft::compiler {

/// The type's number in the compiled map. What it consists of and refers to is compiled with it, unless another type is
/// being compiled: then that follows behind it. Throws CompileError.
TypeId CompileType(Compilation& compilation, SourceTree& tree, uint16_t type);

/// The same for a type whose objects, with all inside them, a rule of a component asks for.
TypeId CompileUsedType(Compilation& compilation, SourceTree& tree, uint16_t type);

[[noreturn]] void FailType(const SourceTree& tree, uint16_t type, CompileStatus status = kCompileBadType,
                           std::u16string_view message = {});

/// Types whose objects rules ask for get TypeClass::Recorded. Others are not worth their place in a run's memory.
void MarkRecordedTypes(Compilation& compilation);
/// Groups whose first data may be that of a binary item get SyntaxFlag::MayBeginBinary.
void MarkBinaryBeginnings(Compilation& compilation);
/// Groups whose components lead back to them get GroupFlag::Recursive.
void MarkRecursiveTypes(Compilation& compilation);

// The parts of a type, each in its own file.

void CompileItem(Compilation& compilation, CompiledType& type, const StructTypeInfo& info);
void CompileRestrictions(Compilation& compilation, CompiledType& type, const StructTypeInfo& info);
void CompileGroup(Compilation& compilation, CompiledType& type, const StructTypeInfo& info);
void CompileSyntaxObjects(Compilation& compilation, CompiledType& type);

/// The coded text of a syntax object and its character set. Of a variable one also the item, which is compiled; the
/// object takes over its language and character set.
Syntax CompileSyntax(Compilation& compilation, SourceTree& tree, SyntaxObject& object);

/// The appliance checks components against constants only. Maps for it do without all other rules of components.
bool RunsOnAppliance(ByteView parsedRule, const Component& component);

/// The rule of a component, as Pool::Rules has it; 0 when there is none.
uint16_t CompileComponentRule(Compilation& compilation, const CompiledType& group, size_t position,
                              const Component& component);

}  // namespace weft::compiler
