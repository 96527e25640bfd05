// The balancing and the walks of red-black trees whose nodes link by offsets in a pool.
//
// Maps build on it: they allocate nodes, compare keys and find the place of a new node. A node type
// has the links `parent`, `left` and `right`, and the flag `red`. Nodes are relinked, never copied,
// so that pointers to them stay valid.
#pragma once

#include <cstdint>
#include <utility>

#include "lib/misc/containers/memPool.h"

// The part of a tree that lives in the pool beside its nodes.
struct RbtreeHeader {
    OffsetPtr root;   // the sentinel in an empty tree
    OffsetPtr nil;    // the sentinel: a black node in place of every missing one
    int32_t ownsNil;  // allocated by the tree's map
    uint32_t count;   // nodes
};
static_assert(sizeof(RbtreeHeader) == 24);

template <typename Node>
class Rbtree {
  public:
    using Side = OffsetPtr Node::*;  // &Node::left or &Node::right

    // A view: pool and header must outlive it.
    Rbtree(const MemPool* pool, RbtreeHeader* header)
        : pool_(pool), header_(header), nil_(At(header->nil)) {}

    Node* Nil() const { return nil_; }
    Node* Root() const { return At(header_->root); }
    Node* Child(const Node* node, Side side) const { return At(node->*side); }

    // The walks return null where there is no node.
    Node* First() const { return OrNull(Outermost(Root(), &Node::left)); }
    Node* Last() const { return OrNull(Outermost(Root(), &Node::right)); }
    Node* Next(const Node* node) const { return Neighbour(node, &Node::right); }
    Node* Prev(const Node* node) const { return Neighbour(node, &Node::left); }

    // Puts a new node on a free side of `parent`, which is the sentinel in an empty tree.
    void Link(Node* node, Node* parent, Side side) {
        node->left = node->right = header_->nil;
        node->parent = Offset(parent);
        node->red = true;
        (parent == nil_ ? header_->root : parent->*side) = Offset(node);
        header_->count++;
        while (Parent(node)->red) {
            parent = Parent(node);
            Node* grandparent = Parent(parent);
            side = SideOf(parent, grandparent);
            Node* uncle = Child(grandparent, Other(side));
            if (uncle->red) {
                parent->red = uncle->red = false;
                grandparent->red = true;
                node = grandparent;
                continue;
            }
            if (Child(parent, side) != node) {
                Rotate(parent, side);
                std::swap(node, parent);
            }
            parent->red = false;
            grandparent->red = true;
            Rotate(grandparent, Other(side));
        }
        Root()->red = false;
    }

    void Unlink(Node* node) {
        bool red = node->red;  // of the place that the tree loses
        Node* child;  // what moves up into it; may be the sentinel, whose parent is set then
        if (Child(node, &Node::left) == nil_ || Child(node, &Node::right) == nil_) {
            child = Child(node, Child(node, &Node::left) == nil_ ? &Node::right : &Node::left);
            Replace(node, child);
        } else {
            Node* next = Outermost(Child(node, &Node::right), &Node::left);
            red = next->red;
            child = Child(next, &Node::right);
            if (Parent(next) == node) {
                child->parent = Offset(next);
            } else {
                Replace(next, child);
                next->right = node->right;
                Child(next, &Node::right)->parent = Offset(next);
            }
            Replace(node, next);
            next->left = node->left;
            Child(next, &Node::left)->parent = Offset(next);
            next->red = node->red;
        }
        header_->count--;
        if (!red) {
            RestoreBlackCount(child);
        }
    }

  private:
    Node* At(OffsetPtr offset) const { return MemPool_Get<Node>(pool_, offset); }
    OffsetPtr Offset(const Node* node) const { return MemPool_Offset(pool_, node); }
    Node* OrNull(Node* node) const { return node == nil_ ? nullptr : node; }
    Node* Parent(const Node* node) const { return At(node->parent); }
    static Side Other(Side side) { return side == &Node::left ? &Node::right : &Node::left; }
    Side SideOf(const Node* node, const Node* parent) const {
        return Child(parent, &Node::left) == node ? &Node::left : &Node::right;
    }

    Node* Outermost(Node* node, Side side) const {
        while (node != nil_ && Child(node, side) != nil_) {
            node = Child(node, side);
        }
        return node;
    }

    Node* Neighbour(const Node* node, Side side) const {
        if (Child(node, side) != nil_) {
            return Outermost(Child(node, side), Other(side));
        }
        Node* parent = Parent(node);
        while (parent != nil_ && Child(parent, side) == node) {
            node = parent;
            parent = Parent(parent);
        }
        return OrNull(parent);
    }

    // Hangs `replacement` on the parent of `node`.
    void Replace(const Node* node, Node* replacement) {
        Node* parent = Parent(node);
        replacement->parent = node->parent;
        (parent == nil_ ? header_->root : parent->*SideOf(node, parent)) = Offset(replacement);
    }

    // Moves the node down to that side; its child on the other one takes its place.
    void Rotate(Node* node, Side side) {
        Node* child = Child(node, Other(side));
        Node* inner = Child(child, side);
        node->*Other(side) = Offset(inner);
        if (inner != nil_) {
            inner->parent = Offset(node);
        }
        Replace(node, child);
        child->*side = Offset(node);
        node->parent = Offset(child);
    }

    // The paths through `node` have a black node less than all others.
    void RestoreBlackCount(Node* node) {
        while (node != Root() && !node->red) {
            Node* parent = Parent(node);
            Side side = SideOf(node, parent);
            Side other = Other(side);
            Node* sibling = Child(parent, other);
            if (sibling->red) {
                sibling->red = false;
                parent->red = true;
                Rotate(parent, side);
                sibling = Child(parent, other);
            }
            if (!Child(sibling, side)->red && !Child(sibling, other)->red) {
                sibling->red = true;
                node = parent;
                continue;
            }
            if (!Child(sibling, other)->red) {
                Child(sibling, side)->red = false;
                sibling->red = true;
                Rotate(sibling, other);
                sibling = Child(parent, other);
            }
            sibling->red = parent->red;
            parent->red = false;
            Child(sibling, other)->red = false;
            Rotate(parent, side);
            node = Root();
        }
        node->red = false;
    }

    const MemPool* pool_;
    RbtreeHeader* header_;
    Node* nil_;
};
