/*
 * Finds types of a given name inside a context type and the way that leads to them. Both searches
 * start at the context and go down through the partitions of a partitioned type or the components
 * of another. InsideSearch goes depth first and gives up at a component that is a text;
 * RouteSearch goes breadth first, passes over texts and can tell whether its way is the only one.
 * The functions at the end turn the name into candidate types and run a search of their own for
 * each.
 */
#include "design/treestore/tree/reach.h"

#include <algorithm>
#include <span>

#include "design/treestore/tree/component_paths.h"
#include "host/texts.h"

namespace weft::treestore {

namespace {

constexpr size_t kMaxLevels = 123;

class InsideSearch {
  public:
    InsideSearch(const Tree& tree, uint16_t target) : tree_(tree), target_(target), visited_(tree.types.Size()) {}

    bool Reaches(uint16_t type, size_t level = 0) {
        // The context is level 0, and types beyond level 123 are not entered. The visited marks
        // end loops between types that contain each other. They and isLost_ outlast the call, so
        // each question needs a new search.
        if (!tree_.Type(type) || visited_[type] || level > kMaxLevels) return false;
        visited_[type] = true;
        if (tree_.types[type].IsPartitioned()) {
            const std::vector<uint16_t> partitions = tree_.ChildrenOf(type);
            return std::find(partitions.begin(), partitions.end(), target_) != partitions.end() ||
                   ReachesAny(partitions, level);
        }
        std::vector<uint16_t> inside;
        for (uint16_t number : tree_.ComponentsOf(type)) {
            const ComponentRecord& component = tree_.components[number];
            // Order matters here. With the components X, a text and T, a search for X succeeds, as
            // X comes before the text, but one for T ends without an answer.
            if (component.IsText()) isLost_ = true;
            if (isLost_) return false;
            if (IsTarget(component.type)) return true;
            inside.push_back(component.type);
        }
        return ReachesAny(inside, level);
    }

  private:
    bool ReachesAny(const std::vector<uint16_t>& types, size_t level) {
        for (uint16_t type : types) {
            if (Reaches(type, level + 1)) return true;
            if (isLost_) return false;
        }
        return false;
    }
    /// The type itself or a partition of the target.
    bool IsTarget(uint16_t type) const {
        // Climbs outwards for as long as the type around is partitioned. If the target P is
        // partitioned and a component is its partition Q, the climb goes from Q to P and matches.
        for (uint16_t around : tree_.ChainOf(type)) {
            if (around == target_) return true;
            if (!tree_.types[tree_.ParentOf(around)].IsPartitioned()) return false;
        }
        return false;
    }

    const Tree& tree_;
    uint16_t target_;
    std::vector<bool> visited_;
    bool isLost_ = false;  ///< met a component that is no type (yet): nothing can be said
};

/// Looks for ways from a context to a type. A way enters no type twice, but two ways may lead through the same types.
class RouteSearch {
  public:
    RouteSearch(const Tree& tree, uint16_t context, uint16_t target)
        : tree_(tree), context_(context), target_(target), first_(Find(context, {}, std::nullopt)) {}

    bool HasRoute() const { return !first_.empty() && first_.size() <= kMaxLevels; }

    Route First() const {
        // Needs HasRoute, as an empty way has no last step. For the steps A, T from context C the
        // types are C, A, and the position is that of T in A. If T is a partition of A, A is taken
        // off again and T becomes `last`.
        Route route{target_, {context_}, first_.back().position, first_.back().isPartition};
        for (const Step& step : std::span(first_).first(first_.size() - 1)) route.types.push_back(step.type);
        if (route.isPartition) {
            route.types.pop_back();
            route.last = target_;
        }
        return route;
    }

    /// Any other way leaves the first one somewhere and never comes back to what both have entered until then.
    bool HasOther() const {
        std::vector<uint16_t> entered;
        uint16_t type = context_;
        for (const Step& taken : first_) {
            // Tries each type along the first way for a different next step. Steps differ by
            // position, so a type that holds the same component twice already offers two ways.
            if (!Find(type, entered, taken.position).empty()) return true;
            entered.push_back(type);
            type = taken.type;
        }
        const bool isInItself = target_ != context_ && !Find(target_, entered, std::nullopt).empty();
        return isInItself;
    }

  private:
    struct Step {
        uint16_t type = 0;
        uint16_t position = 0;  ///< of the component or partition
        bool isPartition = false;
    };
    struct Visit {
        Step step;
        size_t before = 0;  ///< the visit that led here
    };

    /// The shortest way to the target that begins with another step than `without` and keeps out of `closed`; or none.
    std::vector<Step> Find(uint16_t from, const std::vector<uint16_t>& closed, std::optional<uint16_t> without) const {
        std::vector<bool> isClosed(tree_.types.Size());
        for (uint16_t type : closed) isClosed[type] = true;
        isClosed[from] = true;
        // Visit 0 is the start itself. Visits are handled in the order they were found, so the
        // first hit is a shortest way.
        std::vector<Visit> visits{{{from}}};
        for (size_t at = 0; at < visits.size(); ++at) {
            for (const Step& step : StepsFrom(visits[at].step.type)) {
                // Only the first step is barred; with an empty `without` no position equals it.
                if (at == 0 && step.position == without) continue;
                // The target is tested before the closed types, so that a way from a type back to
                // itself is found although the start is closed.
                if (step.type == target_) return WayTo(visits, {step, at});
                if (isClosed[step.type]) continue;
                isClosed[step.type] = true;
                visits.push_back({step, at});
            }
        }
        return {};
    }

    static std::vector<Step> WayTo(const std::vector<Visit>& visits, const Visit& last) {
        std::vector<Step> way{last.step};
        // Follows the links back to visit 0, which is left out: a way from C through A to T gives
        // the steps A, T.
        for (size_t at = last.before; at != 0; at = visits[at].before) way.push_back(visits[at].step);
        std::ranges::reverse(way);
        return way;
    }

    std::vector<Step> StepsFrom(uint16_t type) const {
        const bool isPartitioned = tree_.types[type].IsPartitioned();
        std::vector<Step> steps;
        uint16_t position = 0;
        for (uint16_t number : isPartitioned ? tree_.ChildrenOf(type) : tree_.ComponentsOf(type)) {
            const bool isText = !isPartitioned && tree_.components[number].IsText();
            const uint16_t inside = isPartitioned ? number : tree_.components[number].type;
            if (!isText && tree_.Type(inside)) steps.push_back({inside, position, isPartitioned});
            // Texts count too, so a position is an index into the full list: after one text, the
            // first type has position 1.
            ++position;
        }
        return steps;
    }

    const Tree& tree_;
    uint16_t context_, target_;
    // Has to stay the last member: members are initialized in the order of declaration, and Find
    // reads the others.
    std::vector<Step> first_;
};

}  // namespace

std::optional<uint16_t> FindInside(const Tree& tree, uint16_t context, std::string_view name) {
    const std::optional<NameIds> names = ParseName(tree, name);
    if (!names || HasAny(*names)) return std::nullopt;
    // The first match that lies inside wins, so the order of FindMatches decides between several.
    for (const NameMatch& match : FindMatches(tree, *names)) {
        if (InsideSearch(tree, match.type).Reaches(context)) return match.type;
    }
    return std::nullopt;
}

std::vector<uint16_t> FindAllInside(const Tree& tree, uint16_t context, std::string_view name) {
    const std::optional<NameIds> names = ParseName(tree, name);
    if (!names || HasAny(*names)) return {};
    std::vector<uint16_t> found;
    for (const NameMatch& match : FindMatches(tree, *names))
        if (InsideSearch(tree, match.type).Reaches(context)) found.push_back(match.type);
    return found;
}

std::optional<Route> FindOnlyRoute(const Tree& tree, uint16_t context, std::string_view name) {
    const std::optional<NameIds> names = ParseName(tree, name);
    if (!names || HasAny(*names)) return std::nullopt;
    std::optional<Route> only;
    for (const NameMatch& match : FindMatches(tree, *names)) {
        const RouteSearch search(tree, context, match.type);
        if (!search.HasRoute()) continue;
        // A second reachable type or a second way to the same one makes the name ambiguous, and
        // there is no answer. Candidates without a usable way were skipped and do not count.
        if (only || search.HasOther()) return std::nullopt;
        only = search.First();
    }
    return only;
}

}  // namespace weft::treestore
