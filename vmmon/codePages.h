// Guest memory whose pages can be watched for changes of the code in them.
//
// The software processor compares code with what it was made of, before it runs. It can leave that
// out for a *watched* page: there every write is known in advance. Those of virtual CPUs it sees
// itself. The owner of the memory promises to announce all others, by devices as well as by the
// process, with Hold and Release around them. Memory that nobody has promised that for is never
// watched.
//
// Each page has a word that compiled code reads: its version while it is watched, a new one each
// time. Whoever is about to write makes it 0 first. So nobody can see a new byte of a page, or
// anything that was written later, and still find the old version.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>

#include "lib/misc/page.h"

class CodePages {
  public:
    // The memory lives longer than this, and this longer than the last run of a virtual CPU.
    CodePages(const uint8_t* memory, size_t bytes);
    ~CodePages();
    CodePages(const CodePages&) = delete;
    CodePages& operator=(const CodePages&) = delete;

    // Around writes to these pages. Any thread; a page may be held several times.
    void Hold(uint64_t firstPage, uint64_t numPages);
    void Release(uint64_t firstPage, uint64_t numPages);

    // ---- For the software processor (vmmon/soft/codeWatch.h) ----

    // The lower half of a page's state.
    enum Version : uint32_t {
        kOpen = 0,     // anybody may write
        kWanted = 1,   // is to be watched
        kClosing = 2,  // and will be when no processor can write to it unnoticed any more
        kFirstVersion = 3,
        kLastVersion = UINT32_MAX - 1,  // a page never has the one behind it
    };
    class Page {
      public:
        const void* Word() const { return &state_; }
        uint32_t Get() const { return static_cast<uint32_t>(state_.load()); }
        // False when it is held or has another version.
        [[nodiscard]] bool Change(uint32_t from, uint32_t to) {
            uint64_t expected = from;
            return state_.compare_exchange_strong(expected, to);
        }
        // From kClosing, unless somebody has opened it.
        void Watch(uint32_t version);
        // Before a write.
        void Open() {
            if (Get() != kOpen) {
                EndWatch();
            }
        }
        // Whether to watch it is worth while. That costs more than to compare its code a few
        // hundred times, so a page that is written again and again is watched less and less often,
        // down to once in a second or two.
        bool IsDue() const { return delay_ == 0 || IsDueAgain(); }

      private:
        friend class CodePages;
        static constexpr uint64_t kOneHolder = uint64_t{1} << 32;

        void EndWatch();
        bool IsDueAgain() const;

        std::atomic<uint64_t> state_;
        // These two needn't be exact.
        std::atomic<uint32_t> watchedAt_;  // the last time, in ticks
        std::atomic<uint8_t> delay_;       // until the next time: a power of two in ticks
    };
    // Null where memory isn't announced. Any thread.
    static Page* Find(const void* host);

  private:
    const uint8_t* const memory_;
    const size_t numPages_;
    Page* const pages_;  // all zeros at first
    CodePages* next_;    // of all; see codePages.cc
};
