// Links, texts and ordered maps that live in a MemPool and hold no addresses. No other file of the
// tree database does arithmetic on offsets. A pool that runs out of memory ends the process here.
#pragma once

#include <cstddef>
#include <new>
#include <optional>
#include <string_view>
#include <utility>

#include "lib/misc/containers/rbtree.h"
#include "lib/panic/panic.h"

// A link within one pool, kept as the distance from itself, so that following it needs no pool.
template <typename T>
class Offset {
  public:
    Offset() = default;
    Offset(const Offset&) = delete;
    Offset& operator=(const Offset&) = delete;

    T* Get() const { return distance_ ? reinterpret_cast<T*>(Address(this) + distance_) : nullptr; }
    void Set(T* target) { distance_ = target ? Address(target) - Address(this) : 0; }

  private:
    static intptr_t Address(const void* pointer) { return reinterpret_cast<intptr_t>(pointer); }

    intptr_t distance_ = 0;
};

// A text or none. Its owner assigns none before it goes.
class PoolText {
  public:
    std::string_view Text() const { return {bytes_.Get(), length_}; }  // empty for none
    std::optional<std::string_view> Get() const {
        return bytes_.Get() != nullptr ? std::optional(Text()) : std::nullopt;
    }
    // The empty text is stored as none.
    void Assign(MemPool* pool, std::string_view text) {
        char* copy = nullptr;
        if (!text.empty()) {
            copy = static_cast<char*>(pool->malloc(pool, text.size()));
            VERIFY_ALLOCATED(copy);
            text.copy(copy, text.size());
        }
        if (bytes_.Get() != nullptr) {
            pool->free(pool, bytes_.Get());
        }
        bytes_.Set(copy);
        length_ = text.size();
    }

  private:
    Offset<char> bytes_;
    size_t length_ = 0;
};

// A map from texts, in the order of unsigned bytes, with the calls of std::map that it needs.
// Values never move; Value::Release(pool) frees what one owns. The pool outlives the map.
template <typename Value>
class PoolMap {
    struct Node {  // followed by its key
        OffsetPtr parent, left, right;
        bool red;
        uint32_t keyLength;
        Value value;

        std::string_view Key() const {
            return {reinterpret_cast<const char*>(this + 1), keyLength};
        }
    };

  public:
    struct Entry {
        std::string_view first;
        Value& second;
        const Entry* operator->() const { return this; }
        char* Tail() const { return const_cast<char*>(first.data()) + first.size(); }
    };

    struct iterator {
        using difference_type = ptrdiff_t;
        using value_type = Entry;

        Entry operator*() const { return {node->Key(), node->value}; }
        Entry operator->() const { return **this; }
        iterator& operator++() {
            node = tree->Next(node);
            return *this;
        }
        iterator operator++(int) { return {tree, std::exchange(node, tree->Next(node))}; }
        bool operator==(const iterator&) const = default;

        const Rbtree<Node>* tree = nullptr;
        Node* node = nullptr;  // null at the end
    };

    explicit PoolMap(MemPool* pool) : pool_(pool), header_(NewHeader(pool)), tree_(pool, header_) {}
    PoolMap(const PoolMap&) = delete;
    PoolMap& operator=(const PoolMap&) = delete;
    ~PoolMap() {
        erase(begin(), end());
        pool_->free(pool_, tree_.Nil());
        pool_->free(pool_, header_);
    }

    iterator begin() const { return {&tree_, tree_.First()}; }
    iterator end() const { return {&tree_, nullptr}; }
    iterator lower_bound(std::string_view key) const { return {&tree_, Search(key).notBelow}; }
    iterator find(std::string_view key) const {
        const Place place = Search(key);
        return {&tree_, place.found ? place.notBelow : nullptr};
    }
    bool contains(std::string_view key) const { return Search(key).found; }

    Value& operator[](std::string_view key) { return try_emplace(key).first->second; }
    // False when the key was there. A new entry has `tailSize` bytes for its value's texts.
    std::pair<iterator, bool> try_emplace(std::string_view key, size_t tailSize = 0) {
        const Place place = Search(key);
        if (place.found) {
            return {{&tree_, place.notBelow}, false};
        }
        Node* const node = New<Node>(pool_, key.size() + tailSize);
        node->keyLength = key.copy(reinterpret_cast<char*>(node + 1), key.size());
        tree_.Link(node, place.parent, place.side);
        return {{&tree_, node}, true};
    }

    void erase(iterator from, iterator to) {
        while (from != to) {
            Node* const node = (from++).node;
            tree_.Unlink(node);
            node->value.Release(pool_);
            pool_->free(pool_, node);
        }
    }

  private:
    // Where a key is, or would be linked.
    struct Place {
        Node* parent;
        typename Rbtree<Node>::Side side = &Node::left;
        Node* notBelow = nullptr;
        bool found = false;
    };

    template <typename T>
    static T* New(MemPool* pool, size_t extraBytes) {
        void* const memory = pool->malloc(pool, sizeof(T) + extraBytes);
        VERIFY_ALLOCATED(memory);
        return new (memory) T{};
    }

    static RbtreeHeader* NewHeader(MemPool* pool) {
        RbtreeHeader* const header = New<RbtreeHeader>(pool, 0);
        Node* const nil = New<Node>(pool, 0);
        nil->parent = nil->left = nil->right = header->root = header->nil =
            MemPool_Offset(pool, nil);
        return header;
    }

    Place Search(std::string_view key) const {
        Place place{tree_.Nil()};
        for (Node* node = tree_.Root(); node != tree_.Nil() && !place.found;
             node = tree_.Child(node, place.side)) {
            const int order = key.compare(node->Key());
            place.parent = node;
            place.side = order <= 0 ? &Node::left : &Node::right;
            place.notBelow = order <= 0 ? node : place.notBelow;
            place.found = order == 0;
        }
        return place;
    }

    MemPool* const pool_;
    RbtreeHeader* const header_;
    Rbtree<Node> tree_;
};
