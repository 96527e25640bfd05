// Values filed under absolute paths, in which the wildcards "#" and "##" stand for every element of
// their array. The owner serialises all calls.
#pragma once

#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "lib/vmdb/vmdbPath.h"

// All paths are absolute and end with "/".
template <typename Value>
class PathTree {
  public:
    void Add(std::string_view path, Value value) {
        Node* node = &root_;
        for (path.remove_prefix(1); !path.empty();) {
            node = &node->children[std::string(TakeComponent(&path))];
        }
        node->values.push_back(value);
    }

    // `path` is spelled as it was for Add.
    void Remove(std::string_view path, Value value) { RemoveAt(&root_, path.substr(1), value); }

    // Calls visit(value, exact) for the values at `path` (exact) and at its ancestors.
    template <typename Visit>
    void ForEachMatch(std::string_view path, Visit visit) const {
        MatchAt(root_, path.substr(1), visit);
    }

  private:
    struct Node {
        std::map<std::string, Node, std::less<>> children;
        std::vector<Value> values;
    };

    static std::string_view TakeComponent(std::string_view* path) {
        const std::string_view name = path->substr(0, path->find('/'));
        path->remove_prefix(name.size() + 1);
        return name;
    }

    static void RemoveAt(Node* node, std::string_view rest, Value value) {
        if (rest.empty()) {
            std::erase(node->values, value);
            return;
        }
        const auto child = node->children.find(TakeComponent(&rest));
        if (child != node->children.end()) {
            RemoveAt(&child->second, rest, value);
            if (child->second.values.empty() && child->second.children.empty()) {
                node->children.erase(child);
            }
        }
    }

    template <typename Visit>
    static void MatchAt(const Node& node, std::string_view rest, Visit& visit) {
        for (const Value& value : node.values) {
            visit(value, rest.empty());
        }
        if (rest.empty()) {
            return;
        }
        const std::string_view name = TakeComponent(&rest);
        const auto descend = [&](std::string_view key) {
            if (const auto child = node.children.find(key); child != node.children.end()) {
                MatchAt(child->second, rest, visit);
            }
        };
        descend(name);
        const std::string_view wildcard = VmdbUtil_WildcardOf(name);
        if (!wildcard.empty() && wildcard != name) {
            descend(wildcard);
        }
    }

    Node root_;
};
