// SEARCHUP and SEARCHDOWN: the member of a sorted series that has a certain key.

#include <bit>

#include "engine/rules/frame.h"
#include "engine/rules/places.h"
#include "engine/rules/rule_functions.h"
#include "engine/rules/state.h"

namespace weft::engine {
namespace {

class KeySearch {
  public:
    explicit KeySearch(Call& call)
        : frame_(call.Frame()),
          node_(call.Node()),
          key_(node_.operands[1]),
          site_(call.Site()),
          isUpward_(call.Code() == Opcode::SearchUp) {}

    /// Stands the series on the member that was found.
    bool Find(const Value& wanted) {
        wanted_ = &wanted;
        if (key_.kind != NodeKind::Reference || !frame_.BeginSeries(node_.series)) return false;
        for (uint16_t step = key_.step; step != RuleStep::kNone; step = frame_.Step(step).parent)
            if (frame_.Step(step).series == node_.series && frame_.Step(step).Ranges()) steps_.push_back(step);
        if (steps_.empty()) return CompareKey() == 0;
        // From the outermost step inwards: the search goes on below the member at which it ended.
        for (size_t left = steps_.size(); left-- > 0;) {
            if (FindIn(steps_[left])) return true;
        }
        return false;
    }

  private:
    int CompareKey() {
        const Arena::Scope scope(frame_.run.arena);
        return CompareValues(frame_.run, frame_.Evaluate(key_), *wanted_);
    }

    void StandOn(uint16_t step, const Place& member) { frame_.Stand(step, member, node_.series); }

    /// Probes halve the distance that a power of two begins with. Without a match the series stands on the last member
    /// that may have the key further down.
    bool FindIn(uint16_t step) {
        const std::vector<Place>& members = MembersOf(step);
        const size_t count = members.size();
        if (count == 0) return false;
        size_t width = std::bit_floor(count), index = width - 1;
        while (true) {
            StandOn(step, members[index]);
            const int order = CompareKey();
            if (order == 0) return true;
            const bool isBehind = (order < 0) == isUpward_;
            const size_t last = width;
            width /= 2;
            while (isBehind && width > 0 && index + width >= count) width /= 2;
            if (last == 1 || width == 0) {
                if (!isBehind && index > 0) StandOn(step, members[index - 1]);
                return false;
            }
            index = isBehind ? index + width : index - width;
        }
    }

    /// Members that have a key. They stay the same as long as the object around them does.
    const std::vector<Place>& MembersOf(uint16_t step) {
        static const std::vector<Place> none;
        const Place& whole = frame_.At(frame_.Step(step).parent);
        if (!whole.Exists()) return none;
        SearchedSeries& series = frame_.state.searches[CallAbout(whole.card, site_) << 16 | step];
        const bool isKnown = series.card == whole.card && series.whole == whole.object && whole.object;
        if (isKnown && frame_.state.IsLasting(whole.card)) return series.members;
        series = {whole.card, whole.object, {}};
        PartSearch search(frame_, step);
        for (Place member = search.First(); member.Exists(); member = search.Next(member)) {
            frame_.state.CountStep();
            const Arena::Scope scope(frame_.run.arena);
            StandOn(step, member);
            if (!frame_.Evaluate(key_).IsNone()) series.members.push_back(member);
        }
        return series.members;
    }

    RuleFrame& frame_;
    const RuleNode& node_;
    const RuleNode& key_;
    const uint32_t site_;
    const bool isUpward_;
    const Value* wanted_ = nullptr;
    std::vector<uint16_t> steps_;  // of the key that have several objects, the innermost first
};

Value Search(Call& call) {
    const Value wanted = call.Argument(2);
    if (wanted.IsNone() || !KeySearch(call).Find(wanted)) return {};
    const RuleNode& result = call.Node().operands[0];
    const bool isObject = result.kind == NodeKind::Reference && call.Frame().At(result).object;
    return isObject ? call.Frame().ReadMember(call.Frame().At(result), call.Node()) : call.Argument(0);
}

constexpr FunctionEntry kFunctions[] = {{Opcode::SearchUp, Search}, {Opcode::SearchDown, Search}};

}  // namespace

void AddSearches(FunctionTable& table) {
    table.Add(kFunctions);
}

}  // namespace weft::engine
