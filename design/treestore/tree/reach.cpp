#include "design/treestore/tree/reach.h"

#include <algorithm>

#include "design/treestore/tree/component_paths.h"
#include "host/texts.h"

namespace weft::treestore {

namespace {

constexpr size_t kMaxLevels = 123;

class InsideSearch {
  public:
    InsideSearch(const Tree& tree, uint16_t target) : tree_(tree), target_(target), visited_(tree.types.Size()) {}

    bool Reaches(uint16_t type, size_t level = 0) {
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

/// Counts the ways to a type and keeps the first one.
class RouteSearch {
  public:
    RouteSearch(const Tree& tree, uint16_t target, size_t& count, Route& first)
        : tree_(tree), target_(target), count_(count), first_(first), visited_(tree.types.Size()) {}

    void Enter(uint16_t type) {
        if (count_ > 1 || !tree_.Type(type) || visited_[type] || way_.size() > kMaxLevels) return;
        visited_[type] = true;
        const bool isPartitioned = tree_.types[type].IsPartitioned();
        std::vector<uint16_t> inside;
        if (isPartitioned) {
            inside = tree_.ChildrenOf(type);
            for (uint16_t partition : inside) {
                if (partition == target_) Found(partition, true);
            }
            way_.push_back(type);
        } else {
            way_.push_back(type);
            const std::vector<uint16_t> components = tree_.ComponentsOf(type);
            for (size_t i = 0; i < components.size(); ++i) {
                const ComponentRecord& component = tree_.components[components[i]];
                if (component.IsText()) continue;
                if (component.type == target_) Found(static_cast<uint16_t>(i), false);
                inside.push_back(component.type);
            }
        }
        for (uint16_t next : inside) Enter(next);
        way_.pop_back();
    }

  private:
    void Found(uint16_t last, bool isPartition) {
        if (++count_ == 1) first_ = {target_, way_, last, isPartition};
    }

    const Tree& tree_;
    uint16_t target_;
    size_t& count_;
    Route& first_;
    std::vector<bool> visited_;
    std::vector<uint16_t> way_;
};

}  // namespace

std::optional<uint16_t> FindInside(const Tree& tree, uint16_t context, std::string_view name) {
    const std::optional<NameIds> names = ParseName(tree, name);
    if (!names || HasAny(*names)) return std::nullopt;
    for (const NameMatch& match : FindMatches(tree, *names)) {
        if (InsideSearch(tree, match.type).Reaches(context)) return match.type;
    }
    return std::nullopt;
}

std::optional<Route> FindOnlyRoute(const Tree& tree, uint16_t context, std::string_view name) {
    const std::optional<NameIds> names = ParseName(tree, name);
    if (!names || HasAny(*names)) return std::nullopt;
    Route route;
    size_t count = 0;
    for (const NameMatch& match : FindMatches(tree, *names)) {
        RouteSearch(tree, match.type, count, route).Enter(context);
    }
    return count == 1 ? std::optional(std::move(route)) : std::nullopt;
}

}  // namespace weft::treestore
