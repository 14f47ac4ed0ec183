// Statements that change all types below one.

#include <vector>

#include "design/treesmith/maker/maker.h"

namespace weft::treesmith {

namespace {

/// Each one before those below it.
template <class Work>
void ForEachSubtype(TypeTreeHandle tree, uint16_t top, Work&& work) {
    // Walks without a stack: down to the first child, else to the next sibling, else up until a
    // parent has one. With B and C below the top and D below B, the order is B, D, C. The climb
    // ends at the top, so its own siblings are not visited. Work must not delete its type, which
    // is asked for children afterwards.
    uint16_t type = GetFirstSubType(tree, top);
    while (type != 0) {
        work(type);
        uint16_t next = GetFirstSubType(tree, type);
        for (; next == 0 && type != top; type = GetParentType(tree, type)) next = GetNextSiblingType(tree, type);
        type = next;
    }
}

void PropagateSyntax(TypeTreeHandle tree, uint16_t type, ControlKind kind, MessageLog& log, Message unread,
                     Message unset) {
    std::vector<char> text(Fields::kLongNameSize), output(Fields::kLongNameSize);
    StructControlChar record{};
    record.byInput = text.data();
    record.byOutput = output.data();
    // The lengths start as the capacity of the buffers. One record, read once, then serves every
    // subtype.
    record.nInputLen = record.nOutputLen = static_cast<int32_t>(text.size());
    if (!GetControl(tree, type, kind, &record)) return log.Report(unread);
    ForEachSubtype(tree, type, [&](uint16_t subtype) {
        if (!SetControl(tree, subtype, kind, &record)) log.Report(unset);
    });
}

void PropagatePartition(TypeTreeHandle tree, uint16_t type, MessageLog& log) {
    StructTypeInfo from{};
    if (!GetTypeInfo(tree, type, &from)) return log.Report(kSubtype);
    ForEachSubtype(tree, type, [&](uint16_t subtype) {
        // The subtype's own info is read first so that only the partition flag changes. If that
        // fails nothing is written, since the zeroed record would wipe the rest.
        StructTypeInfo info{};
        const bool isRead = GetTypeInfo(tree, subtype, &info) != 0;
        info.bPartitioned = from.bPartitioned;
        if (!isRead || !SetTypeInfo(tree, subtype, &info)) log.Report(kSubtype);
    });
}

void PropagateDescription(TypeTreeHandle tree, uint16_t type, MessageLog& log) {
    constexpr uint16_t kSize = Fields::kDescriptionSize;
    // The extra zero byte ends the text even when all kSize characters are used.
    std::vector<char> text(kSize + size_t{1});
    GetTypeString(tree, type, kStringDescription, text.data(), kSize);
    ForEachSubtype(tree, type, [&](uint16_t subtype) {
        if (!SetTypeString(tree, subtype, kStringDescription, text.data())) log.Report(kSubtype);
    });
}

void DeleteSubtypes(TypeTreeHandle tree, uint16_t type, MessageLog& log) {
    for (uint16_t left = GetTypeCount(tree); const uint16_t child = GetFirstSubType(tree, type);) {
        DeleteType(tree, child);
        // The count has to fall with each deletion, or the same child would be found forever. From
        // 10 to 7 the loop goes on; if it is still 10, the failure is reported and the loop ends.
        if (GetTypeCount(tree) >= std::exchange(left, GetTypeCount(tree))) return log.Report(kSubtype);
    }
}

}  // namespace

void Maker::Propagate(Fields& in) {
    if (!ReadCurrent(in)) return;
    const uint16_t type = current_.type;
    // Each kind of syntax brings two messages, one for a failed read from this type and one for
    // each subtype that cannot be set.
    switch (in.NextWord()) {
        case Word::Initiator:
            return PropagateSyntax(tree_, type, kControlInitiator, log_, kNoInitiator, kInitiator);
        case Word::Terminator:
            return PropagateSyntax(tree_, type, kControlTerminator, log_, kNoTerminator, kTerminator);
        case Word::Release:
            return PropagateSyntax(tree_, type, kControlRelease, log_, kNoRelease, kRelease);
        case Word::EmptyValue:
            return PropagateSyntax(tree_, type, kControlEmpty, log_, kNoEmptyValue, kEmptyValue);
        case Word::Partition:
            return PropagatePartition(tree_, type, log_);
        case Word::Description:
            return PropagateDescription(tree_, type, log_);
        case Word::DeleteSubtypes:
            return DeleteSubtypes(tree_, type, log_);
        case Word::GroupFormat:
        case Word::ItemFormat:
            return;
        default:
            log_.Report(kUnknownProperty);
    }
}

}  // namespace weft::treesmith
