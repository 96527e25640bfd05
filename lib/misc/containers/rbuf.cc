// Byte strings that are cut and joined without copying.
//
// Joints can be nested as deeply as a packet has fragments, so nothing here recurses.
#include "lib/misc/containers/rbuf.h"

#include <algorithm>
#include <cstring>
#include <new>
#include <utility>
#include <vector>

#include "lib/log/log.h"
#include "lib/misc/allocate.h"
#include "lib/misc/containers/nodePool.h"
#include "lib/panic/panic.h"

// A leaf, whose bytes follow, has no `left`. Any other buffer stands for the bytes of `left` from
// `skip` on and then those of `right`, which may be null, as far as `length` reaches.
struct RBuf {
    RBufPool* pool;
    RBuf* left;
    RBuf* right;
    uint32_t refCount;
    uint32_t length;
    // Applies to `left` only: with 10 bytes in `left`, a `skip` of 4 and a `length` of 9, the
    // buffer is the last 6 bytes of `left` and the first 3 of `right`.
    uint32_t skip;
};

struct RBufPool {
    std::unique_ptr<NodePool> nodes;  // buffers that are no leaves
    // Checked when buffers are joined, not when a leaf is made.
    uint32_t maxLength;
    RBuf empty;  // shared by all empty buffers; the pool's own reference keeps it
    struct {
        uint32_t nodes;
        uint32_t leaves;
        uint64_t leafBytes;
    } used, maximum;
};

namespace {

constexpr char kTooLongText[] =
    "RBUF: Buffer (%d bytes) exceeds maximum allowed length (%d bytes). Discarding contents!\n";

// Releases pass negative numbers, which the unsigned counters take by wrapping. The maxima only
// rise.
void Count(RBufPool* pool, int32_t nodes, int32_t leaves, int64_t leafBytes) {
    pool->used.nodes += nodes;
    pool->used.leaves += leaves;
    pool->used.leafBytes += leafBytes;
    pool->maximum.nodes = std::max(pool->maximum.nodes, pool->used.nodes);
    pool->maximum.leaves = std::max(pool->maximum.leaves, pool->used.leaves);
    pool->maximum.leafBytes = std::max(pool->maximum.leafBytes, pool->used.leafBytes);
}

RBuf* AddRef(RBuf* buffer) {
    // A count that wrapped to zero would let the buffer be freed while still referenced.
    VERIFY(buffer->refCount != UINT32_MAX);
    buffer->refCount++;
    return buffer;
}

// Takes over the references to `left` and `right`.
std::unique_ptr<RBuf> NewNode(RBuf* left, RBuf* right, uint32_t skip, uint32_t length) {
    // `left` must not be null: it supplies the pool, and a null `left` would mark the result as a
    // leaf.
    RBufPool* pool = left->pool;
    ListNode* node = NodePool_Alloc(pool->nodes.get());
    VERIFY_ALLOCATED(node);
    Count(pool, 1, 0, 0);
    return std::unique_ptr<RBuf>{new (node->payload) RBuf{pool, left, right, 1, length, skip}};
}

void FreeNode(RBuf* buffer) {
    RBufPool* pool = buffer->pool;
    Count(pool, -1, 0, 0);
    // The buffer lies in the payload of a list node, so the node's start is found by stepping
    // back.
    NodePool_Free(
        reinterpret_cast<ListNode*>(reinterpret_cast<char*>(buffer) - offsetof(ListNode, payload)),
        pool->nodes.get());
}

}  // namespace

std::unique_ptr<RBufPool> RBufPool_Create(uint32_t nodesPerChunk, uint32_t maxLength) {
    auto pool = std::unique_ptr<RBufPool>{new RBufPool{}};
    // NewNode constructs an RBuf in the payload, which therefore needs exactly this size.
    pool->nodes = NodePool_Create(sizeof(RBuf), nodesPerChunk);
    VERIFY_ALLOCATED(pool->nodes);
    pool->maxLength = maxLength;
    // The first reference is not given up, because at zero RBuf_Unref would pass memory inside the
    // pool to free. This buffer is not in the `used` counts either.
    pool->empty = {.pool = pool.get(), .refCount = 1};
    return pool;
}

void RBufPool_Destroy(RBufPool* pool) {
    // Buffers have to be released before their pool, since releasing the last reference updates
    // the pool's counts.
    if (pool && (pool->used.nodes != 0 || pool->used.leaves != 0)) {
        Warning("RBUF: RBuf memory leak detected\n");
    }
    delete pool;
}

std::unique_ptr<RBuf> RBufPool_Empty(RBufPool* pool) { return RBuf_Ref(&pool->empty); }

std::unique_ptr<RBuf> RBuf_New(RBufPool* pool, uint32_t length) {
    // Header and bytes share one block, so a single free releases a leaf. The bytes are for the
    // caller to fill through RBuf_Data.
    void* memory = Util_MallocOrPanic(sizeof(RBuf) + size_t{length});
    Count(pool, 0, 1, length);
    return std::unique_ptr<RBuf>{new (memory) RBuf{.pool = pool, .refCount = 1, .length = length}};
}

uint8_t* RBuf_Data(RBuf* leaf) {
    VERIFY(!leaf->left);
    return reinterpret_cast<uint8_t*>(leaf + 1);
}

uint32_t RBuf_Length(const RBuf* buffer) { return buffer ? buffer->length : 0; }

std::unique_ptr<RBuf> RBuf_Ref(RBuf* buffer) {
    return std::unique_ptr<RBuf>{buffer ? AddRef(buffer) : nullptr};
}

void RBuf_Unref(RBuf* buffer) {
    // Nodes without references, linked by `left`, that still hold their right child.
    RBuf* pending = nullptr;
    // Goes down the left children first and parks each dead node in `pending`; once a left side is
    // finished, the latest parked node supplies its right child and is freed. A buffer that still
    // has references ends the descent there.
    for (;;) {
        if (buffer && --buffer->refCount == 0) {
            if (buffer->left) {
                RBuf* node = std::exchange(buffer, buffer->left);
                // The left child is already in `buffer`, so the field is free to hold the chain,
                // and no extra memory is needed.
                node->left = std::exchange(pending, node);
                continue;
            }
            Count(buffer->pool, 0, -1, -int64_t{buffer->length});
            free(buffer);
        }
        if (!pending) {
            return;
        }
        RBuf* node = std::exchange(pending, pending->left);
        // Read before FreeNode gives the node back. It may be null, which the loop skips.
        buffer = node->right;
        FreeNode(node);
    }
}

std::unique_ptr<RBuf> RBuf_Slice(RBuf* buffer, uint32_t offset, uint32_t length) {
    // Subtracting avoids a sum that could wrap: offset 4 and length 0xffffffff would add up to 3.
    if (offset > buffer->length || length > buffer->length - offset) {
        return nullptr;
    }
    if (length == 0) {
        return RBufPool_Empty(buffer->pool);
    }
    // The smallest part of the rope that has the whole range.
    while (buffer->left) {
        // The position counted from the first byte of `left`. With `skip` 4, offset 3 and 10 bytes
        // in `left` it is 7: a length of 2 lies in `left`, while a length of 5 needs both
        // children.
        uint32_t start = buffer->skip + offset;
        uint32_t leftLength = buffer->left->length;
        if (start >= leftLength) {
            offset = start - leftLength;
            // Not null here, because a range within `length` can pass the end of `left` only if
            // there is a right child.
            buffer = buffer->right;
        } else if (length <= leftLength - start) {
            offset = start;
            buffer = buffer->left;
        } else {
            // Refers to the children and not to `buffer`, so slices of slices do not pile up
            // layers.
            return NewNode(AddRef(buffer->left), AddRef(buffer->right), start, length);
        }
    }
    return NewNode(AddRef(buffer), nullptr, offset, length);
}

std::unique_ptr<RBuf> RBuf_Concat(RBuf* first, RBuf* second) {
    // Null counts as empty, so joining two nulls gives null. Past both tests, neither buffer is
    // null.
    if (RBuf_Length(first) == 0) {
        return RBuf_Ref(second);
    }
    if (RBuf_Length(second) == 0) {
        return RBuf_Ref(first);
    }
    RBufPool* pool = first->pool;
    // Added in 64 bits, so that the limit is compared with the true sum.
    uint64_t length = uint64_t{first->length} + second->length;
    if (length > pool->maxLength) {
        Warning(kTooLongText, static_cast<int>(length), static_cast<int>(pool->maxLength));
        // Neither input survives in the result, so RBuf_Append also loses what was held before.
        return RBufPool_Empty(pool);
    }
    // A part that reaches to the end of its buffer is that buffer with more to skip.
    uint32_t skip = 0;
    // Keeps take-and-append cycles from nesting deeper each time: 6 bytes at `skip` 4 of a 10-byte
    // leaf reach its end, so the new node can use the leaf itself with `skip` 4. If the part
    // stopped earlier, the leaf's remaining bytes would show up before `second`.
    while (first->left && !first->right && first->skip + first->length == first->left->length) {
        skip += first->skip;
        first = first->left;
    }
    return NewNode(AddRef(first), AddRef(second), skip, static_cast<uint32_t>(length));
}

size_t RBuf_Walk(const RBuf* buffer, uint32_t offset, uint32_t length, void* destination,
                 std::span<std::span<const uint8_t>> pieces) {
    struct Range {
        const RBuf* buffer;
        uint32_t offset;
        uint32_t length;
    };
    VERIFY(offset <= RBuf_Length(buffer) && length <= RBuf_Length(buffer) - offset);
    // Also keeps a null buffer, whose length is 0, from being dereferenced below.
    if (length == 0) {
        return 0;
    }
    std::vector<Range> pending;  // the last one comes next
    Range range{buffer, offset, length};
    auto* out = static_cast<uint8_t*>(destination);
    for (size_t count = 0;;) {
        // Descends to the leaf with the start of the range. A range across both children continues
        // on the left, and its remainder on the right waits in `pending`.
        while (const RBuf* left = range.buffer->left) {
            const RBuf* right = range.buffer->right;
            uint32_t start = range.buffer->skip + range.offset;
            if (start >= left->length) {
                range = {right, start - left->length, range.length};
                continue;
            }
            uint32_t leftPart = std::min(range.length, left->length - start);
            if (leftPart < range.length) {
                pending.push_back({right, 0, range.length - leftPart});
            }
            range = {left, start, leftPart};
        }
        std::span piece{reinterpret_cast<const uint8_t*>(range.buffer + 1) + range.offset,
                        range.length};
        // With a destination, `pieces` is not filled. Without one, pieces beyond its size are
        // still counted, so the caller can tell from the result that there were more.
        if (out) {
            out = std::copy(piece.begin(), piece.end(), out);
        } else if (count < pieces.size()) {
            pieces[count] = piece;
        }
        count++;
        if (pending.empty()) {
            return count;
        }
        range = pending.back();
        pending.pop_back();
    }
}

bool RBuf_CopyOut(const RBuf* buffer, uint32_t length, void* destination) {
    // A null buffer passes when `length` is 0.
    if (length > RBuf_Length(buffer)) {
        return false;
    }
    RBuf_Walk(buffer, 0, length, destination);
    return true;
}

std::unique_ptr<RBuf> RBuf_Take(std::unique_ptr<RBuf>* held, uint32_t offset, uint32_t length) {
    std::unique_ptr<RBuf> taken = *held ? RBuf_Slice(held->get(), offset, length) : nullptr;
    if (taken) {
        // Cannot wrap, since RBuf_Slice has accepted the range. The bytes before `offset` are
        // dropped too: taking 3 bytes at offset 2 of 10 leaves the last 5. If the range does not
        // fit, `held` stays as it was.
        uint32_t end = offset + length;
        *held = RBuf_Slice(held->get(), end, (*held)->length - end);
    }
    return taken;
}

// The caller keeps its own reference to `buffer`. The joined buffer has taken its references
// before the old one in `held` is released.
void RBuf_Append(std::unique_ptr<RBuf>* held, RBuf* buffer) {
    *held = RBuf_Concat(held->get(), buffer);
}
