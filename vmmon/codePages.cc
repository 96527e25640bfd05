#include "vmmon/codePages.h"

#include <sys/mman.h>

#include <algorithm>
#include <mutex>
#include <new>
#include <tuple>

#include "lib/misc/host/hostinfo.h"

namespace {

// There is one for each machine, and so one in a process that isn't a test.
std::mutex allLock;
CodePages* all = nullptr;  // guarded by `allLock`, like the links between them

constexpr uint8_t kMostDelay = 7;
constexpr uint32_t kWorthWatching = 10;
uint32_t NowInTicks() {
    constexpr uint64_t kTickNs = 10'000'000;
    return static_cast<uint32_t>(Hostinfo_MonotonicTimeNS() / kTickNs);
}

}  // namespace

CodePages::CodePages(const uint8_t* memory, size_t bytes)
    : memory_(memory),
      numPages_(bytes / kPageSize),
      pages_(static_cast<Page*>(mmap(nullptr, numPages_ * sizeof(Page), PROT_READ | PROT_WRITE,
                                     MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0))) {
    if (pages_ == MAP_FAILED) {
        throw std::bad_alloc();
    }
    const std::lock_guard lock(allLock);
    next_ = all;
    all = this;
}

CodePages::~CodePages() {
    {
        const std::lock_guard lock(allLock);
        CodePages** place = &all;
        while (*place != this) {
            place = &(*place)->next_;
        }
        *place = next_;
    }
    munmap(pages_, numPages_ * sizeof(Page));
}

void CodePages::Hold(uint64_t firstPage, uint64_t numPages) {
    for (uint64_t page = firstPage; page < firstPage + numPages; page++) {
        pages_[page].state_ += Page::kOneHolder;  // it can't become watched from here on
        pages_[page].Open();
    }
}

void CodePages::Release(uint64_t firstPage, uint64_t numPages) {
    for (uint64_t page = firstPage; page < firstPage + numPages; page++) {
        pages_[page].state_ -= Page::kOneHolder;
    }
}

void CodePages::Page::Watch(uint32_t version) {
    watchedAt_ = NowInTicks();
    std::ignore = Change(kClosing, version);
}

void CodePages::Page::EndWatch() {
    const auto version = static_cast<uint32_t>(state_.fetch_and(~uint64_t{UINT32_MAX}));
    if (version >= kFirstVersion) {
        const uint8_t delay = delay_;
        const bool wasWorthIt = NowInTicks() - watchedAt_ >= kWorthWatching;
        delay_ = wasWorthIt ? delay / 2 : std::min<uint8_t>(delay + 1, kMostDelay);
    }
}

// All pages with the same delay are due at the same times, since the processors are disturbed as
// much for one as for many.
bool CodePages::Page::IsDueAgain() const {
    const uint8_t delay = delay_;
    return NowInTicks() >> delay != watchedAt_ >> delay;
}

CodePages::Page* CodePages::Find(const void* host) {
    const std::lock_guard lock(allLock);
    for (const CodePages* pages = all; pages != nullptr; pages = pages->next_) {
        const size_t offset =
            static_cast<size_t>(static_cast<const uint8_t*>(host) - pages->memory_);
        if (offset / kPageSize < pages->numPages_) {
            return &pages->pages_[offset / kPageSize];
        }
    }
    return nullptr;
}
