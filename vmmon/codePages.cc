#include "vmmon/codePages.h"

#include <sys/mman.h>

#include <mutex>
#include <new>

namespace {

// There is one for each machine, and so one in a process that isn't a test.
std::mutex allLock;
CodePages* all = nullptr;  // guarded by `allLock`, like the links between them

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
