/*
 * Brings the types of a compilation and the value kinds of function signatures into one form, a
 * descriptor, and tells whether one descriptor may stand where another is expected. Operands are
 * described from their type or from a function's result, places from a type or a parameter; `Fits`
 * then compares the two. An operand that cannot be told stays unknown and fits everywhere. The
 * functions keep no state of their own.
 */
#include "design/mapcheck/operand_types.h"

#include "design/mapcheck/findings.h"

namespace weft::mapcheck {
namespace {

using compiler::Compilation;

/// Kinds that only signatures have.
enum : int32_t { kUnrestrictedKind = 6, kGroupKind = 13 };

ObjectDescriptor Of(OperandClass kind) {
    ObjectDescriptor result;
    result.kind = kind;
    return result;
}

ObjectDescriptor Lenient(ObjectDescriptor descriptor) {
    descriptor.isLenient = true;
    return descriptor;
}

}  // namespace

ObjectDescriptor ItemOf(ItemKind kind, int8_t format) {
    ObjectDescriptor item = Of(OperandClass::Item);
    item.itemFormat = format;
    item.itemKind = kind;
    return item;
}

// A type without a tree, or one whose tree gives no information, comes back as unknown. For
// classes other than items the format and kind keep their defaults of -1 and 255.
ObjectDescriptor DescribeType(const Compilation& c, TypeId type) {
    const compiler::CompiledType& compiled = c.types[type];
    const std::optional<StructTypeInfo> info = compiled.tree ? compiled.tree->Info(compiled.source) : std::nullopt;
    if (!info) return {};
    ObjectDescriptor result = Of(static_cast<OperandClass>(info->byClass));
    result.isPartitioned = info->bPartitioned != 0;
    result.type = type;
    result.tree = compiled.tree;
    if (!result.IsItem()) return result;
    // Just the lowest bit tells character from binary; the others would spoil the comparisons with
    // 1.
    result.itemFormat = static_cast<int8_t>(info->wItemFormat & 1);
    result.itemKind = info->byItemType;
    return result;
}

ObjectDescriptor DescribeResult(int32_t kind) {
    switch (kind) {
        case static_cast<int32_t>(ValueKind::Condition):
            return Of(OperandClass::Condition);
        case static_cast<int32_t>(ValueKind::Date):
        case static_cast<int32_t>(ValueKind::Time):
            return ItemOf(kItemDateTime);
        case static_cast<int32_t>(ValueKind::Object):
            return Of(OperandClass::Nothing);
        case static_cast<int32_t>(ValueKind::Number):
            return ItemOf(kItemNumber);
        case static_cast<int32_t>(ValueKind::Text):
            return ItemOf(kItemText);
        case static_cast<int32_t>(ValueKind::Stream):
            return ItemOf(kItemText, 1);
        case kGroupKind:
            return Of(OperandClass::Group);
        default:
            return {};
    }
}

// The same kind can mean something else here than in a result: an object is any object instead of
// nothing. Kinds not listed become a category, whereas an unlisted result stays unknown.
ObjectDescriptor DescribeParameter(int32_t kind) {
    switch (kind) {
        case static_cast<int32_t>(ValueKind::Any):
            return Of(OperandClass::Nothing);
        case static_cast<int32_t>(ValueKind::OptionalCondition):
            return Lenient(Of(OperandClass::Condition));
        case static_cast<int32_t>(ValueKind::Object):
            return Of(OperandClass::AnyObject);
        case kUnrestrictedKind:
            return Of(OperandClass::Unrestricted);
        case static_cast<int32_t>(ValueKind::OptionalNumber):
            return Lenient(ItemOf(kItemNumber));
        case static_cast<int32_t>(ValueKind::OptionalText):
            return Lenient(ItemOf(kItemText));
        case static_cast<int32_t>(ValueKind::Condition):
        case static_cast<int32_t>(ValueKind::Date):
        case static_cast<int32_t>(ValueKind::Time):
        case static_cast<int32_t>(ValueKind::Number):
        case static_cast<int32_t>(ValueKind::Text):
        case static_cast<int32_t>(ValueKind::Stream):
        case kGroupKind:
            return DescribeResult(kind);
        default:
            return Of(OperandClass::Category);
    }
}

// Climbs from the type towards the root and goes on only while the parent is partitioned. A type
// equal to the target matches at once, partitioned or not.
bool IsSameOrPartition(const Compilation& c, TypeId type, TypeId target) {
    while (type != target) {
        const TypeId parent = c.types[type].record.parent;
        if (type == kNoType || !c.types[parent].Is(TypeClass::Partitioned)) return false;
        type = parent;
    }
    return true;
}

bool Fits(const Compilation& c, const ObjectDescriptor& object, const ObjectDescriptor& expected) {
    if (expected.TakesAnything() || object.kind == OperandClass::Unknown || object.kind == OperandClass::Nothing)
        return true;
    if (object.kind != expected.kind) return false;
    if (object.IsItem()) {
        const bool areBinary = object.itemFormat == 1 && expected.itemFormat == 1;
        // Two binary items must agree in their exact kind, syntax included; otherwise a syntax
        // item passes as a text.
        const bool isSameKind = areBinary ? object.itemKind == expected.itemKind : object.Kind() == expected.Kind();
        // A difference in format alone is no obstacle: a character number fits a binary one.
        // Partitions matter only when kind and format agree and the place has a partitioned type.
        if (!isSameKind || object.itemFormat != expected.itemFormat || !expected.isPartitioned) return isSameKind;
        return object.type == kNoType || IsSameOrPartition(c, object.type, expected.type);  // results have no type
    }
    // Conditions and categories need no more than the same class. A group does if the place names
    // a tree: then the type must match as well.
    if (!object.IsGroup() || !expected.tree) return true;
    return object.tree == expected.tree && IsSameOrPartition(c, object.type, expected.type);
}

std::u16string Tell(const Compilation& c, const ObjectDescriptor& object) {
    constexpr const char* kItems[] = {"Number", "Text", "Date", "Text"};
    // Kinds beyond the table, such as the unset 255, end as "Something".
    if (object.IsItem() && object.itemKind < std::size(kItems)) return Text(kItems[object.itemKind]);
    if (object.kind == OperandClass::Condition) return Text("Condition");
    if (object.IsGroup() && object.type != kNoType) return FormatTemplate(Text("Group"), c.types[object.type].name);
    return Text(object.IsGroup() ? "AnyGroup" : "Something");
}

}  // namespace weft::mapcheck
