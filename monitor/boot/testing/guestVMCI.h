// For guestTools: the device "vmci0" without a driver of the kernel, and sockets over it.
//
//     VMCIDevice device;               aborts with a message when the guest has none
//     device.Send(0, 1, {})            the result of a datagram to a resource of the machine
//     Socket socket(&device, 976);     connects to a port of the machine
//     Socket socket(&device, Listen{4000});   waits until the machine connects to this port
//
// The program has the ports (iopl) and runs as root. Queues are locked pages, whose addresses
// /proc/self/pagemap tells.
#pragma once

#include <fcntl.h>
#include <sys/io.h>
#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <deque>
#include <filesystem>
#include <span>
#include <string>
#include <vector>

namespace guestVMCI {

using Bytes = std::vector<uint8_t>;
constexpr size_t kPage = 4096;

[[noreturn]] inline void Fail(const char* what) {
    perror(what);
    exit(1);
}

// The type of the value decides how many bytes are added, in the processor's byte order. Hence
// callers spell out a type, as in Append<uint64_t>, where the layout needs a fixed width.
template <typename Value>
void Append(Bytes* bytes, Value value) {
    const auto* const start = reinterpret_cast<const uint8_t*>(&value);
    bytes->insert(bytes->end(), start, start + sizeof value);
}
template <typename Value>
Value Get(const Bytes& bytes, size_t offset) {
    // A field that reaches past the end of a short message reads as 0, and nothing outside the
    // buffer is touched.
    Value value = 0;
    if (offset + sizeof value <= bytes.size()) {
        memcpy(&value, bytes.data() + offset, sizeof value);
    }
    return value;
}

// Both addresses carry the resource in the upper 32 bits and the context in the lower 32, the way
// VMCIDevice::Send builds them.
struct Datagram {
    uint64_t destination;
    uint64_t source;
    Bytes payload;
};

class VMCIDevice {
  public:
    VMCIDevice() {
        for (const auto& entry : std::filesystem::directory_iterator("/sys/bus/pci/devices")) {
            const int config = open((entry.path() / "config").c_str(), O_RDWR);
            uint32_t ids = 0;
            uint32_t bar = 0;
            if (config >= 0 && pread(config, &ids, 4, 0) == 4 && ids == 0x07401C7B &&
                pread(config, &bar, 4, 0x10) == 4) {
                const uint16_t command = 0x5;  // ports, and the use of memory
                if (pwrite(config, &command, sizeof command, 4) != sizeof command) {
                    Fail("vmci");
                }
                // The two lowest bits of an I/O base address register are flags, not address:
                // 0x1081 gives port 0x1080. If port_ is still 0 after the loop, no device was
                // found.
                port_ = static_cast<uint16_t>(bar & ~3u);
            }
            close(config);
        }
        if (port_ == 0) {
            fprintf(stderr, "no vmci\n");
            exit(1);
        }
        outl(1, port_ + 4);  // reset
        outl(0x4, port_ + 24);
    }

    int32_t Send(uint32_t context, uint32_t resource, const Bytes& payload) const {
        Bytes datagram;
        // The header takes 24 bytes: destination, source and length of the payload, eight each.
        // Resource 15 of context 0 becomes 0xF00000000.
        Append(&datagram, uint64_t{resource} << 32 | context);
        Append(&datagram, uint64_t{1} << 32 | 0xFFFFFFFF);
        Append<uint64_t>(&datagram, payload.size());
        datagram.insert(datagram.end(), payload.begin(), payload.end());
        outsb(port_ + 16, datagram.data(), datagram.size());
        // What the signed result means depends on the resource: Socket takes the one of resource 1
        // as its context, while Allocate takes anything but 0 as a failure.
        return static_cast<int32_t>(inl(port_ + 28));
    }

    // False when none has come.
    bool Receive(Datagram* datagram) {
        if (input_.size() < 24 || Get<uint64_t>(input_, 0) == ~uint64_t{0}) {
            // Only the header is read at first, since it tells how much follows. Eight bytes of
            // all ones in place of a destination mean that no datagram waits.
            input_.resize(24);
            insb(port_ + 20, input_.data(), 24);
            if (Get<uint64_t>(input_, 0) == ~uint64_t{0}) {
                input_.clear();
                return false;
            }
        }
        // The rest of the datagram, up to a multiple of 8 bytes, comes with the next read.
        const size_t size = Get<uint64_t>(input_, 16);
        // A payload of 33 bytes makes (33 + 7) / 8 * 8 = 40 bytes to read, of which the last 7 are
        // cut off below. If they stayed unread, the next header would be taken from the wrong
        // place.
        Bytes rest((size + 7) / 8 * 8);
        if (!rest.empty()) {
            insb(port_ + 20, rest.data(), rest.size());
        }
        rest.resize(size);
        *datagram = {Get<uint64_t>(input_, 0), Get<uint64_t>(input_, 8), rest};
        input_.clear();
        return true;
    }

    uint16_t Port() const { return port_; }

  private:
    uint16_t port_ = 0;
    Bytes input_;
};

// Cleared memory that stays where it is, and where that is among the guest's pages.
inline uint8_t* LockPages(size_t count) {
    // Populating and locking puts the pages in memory before NumbersOfPages looks them up, and
    // keeps them from being swapped out while the machine uses them.
    void* const memory = mmap(nullptr, count * kPage, PROT_READ | PROT_WRITE,
                              MAP_PRIVATE | MAP_ANONYMOUS | MAP_POPULATE | MAP_LOCKED, -1, 0);
    if (memory == MAP_FAILED) {
        Fail("mmap");
    }
    // Zeros in both headers mean head == tail, so both queues start empty.
    memset(memory, 0, count * kPage);
    return static_cast<uint8_t*>(memory);
}
inline std::vector<uint64_t> NumbersOfPages(const uint8_t* memory, size_t count) {
    std::vector<uint64_t> pages;
    const int map = open("/proc/self/pagemap", O_RDONLY);
    for (size_t i = 0; i < count; i++) {
        uint64_t entry = 0;
        // The file has one entry of 8 bytes for each virtual page: address 0x7000 is page 7, whose
        // entry is at offset 56.
        const auto page = reinterpret_cast<uintptr_t>(memory + i * kPage) / kPage;
        if (pread(map, &entry, sizeof entry, static_cast<off_t>(page * sizeof entry)) !=
            sizeof entry) {
            Fail("pagemap");
        }
        // The low 55 bits are the page's number, the bits above them are flags. Without the needed
        // privilege Linux can show the number as 0 and report no error.
        pages.push_back(entry & ((uint64_t{1} << 55) - 1));
    }
    close(map);
    return pages;
}

// Both queues of a connection; this end produces into the first.
class Queues {
  public:
    // Each queue has one page for its header and then whole pages for its data. With 262144 bytes
    // that is 64 + 1 pages, so 130 for both.
    explicit Queues(size_t size)
        : size_(size),
          numPages_(2 * ((size + kPage - 1) / kPage + 1)),
          memory_(LockPages(numPages_)) {}

    // The fields before the page numbers take 40 bytes and each number takes 4, so 130 pages make
    // a request of 560 bytes. The first queue's pages come first, each queue's header page before
    // its data.
    Bytes AllocRequest(uint64_t handle) const {
        Bytes request;
        Append(&request, handle);
        Append<uint64_t>(&request, 0);  // the machine itself, no flags
        Append<uint64_t>(&request, size_);
        Append<uint64_t>(&request, size_);
        Append<uint64_t>(&request, numPages_);
        for (const uint64_t page : NumbersOfPages(memory_, numPages_)) {
            Append(&request, static_cast<uint32_t>(page));
        }
        return request;
    }

    size_t Size() const { return size_; }
    // One byte always stays free. If the queue could fill up entirely, tail would equal head as it
    // does in an empty queue, and Used would return 0 for both.
    size_t Room() const { return size_ - 1 - Used(Tail(Ours()), Head(Theirs())); }
    size_t Ready() const { return Used(Tail(Theirs()), Head(Ours())); }
    size_t Unread() const { return Used(Tail(Ours()), Head(Theirs())); }

    size_t Write(std::span<const uint8_t> data) {
        const size_t length = std::min(data.size(), Room());
        const uint64_t tail = Tail(Ours());
        for (size_t done = 0; done < length;) {
            // A piece ends where the ring ends. With a size of 65536, a tail at 65530 and 10 bytes
            // to write, 6 go to the end and 4 to the start.
            const size_t offset = (tail + done) % size_;
            const size_t piece = std::min(length - done, size_ - offset);
            memcpy(Ours() + kPage + offset, data.data() + done, piece);
            done += piece;
        }
        // The tail moves only after the bytes are copied, and the release order keeps it so for
        // the other end, which would otherwise read bytes that aren't there yet.
        Index(Ours(), 8).store((tail + length) % size_, std::memory_order_release);
        return length;
    }
    size_t Read(std::span<uint8_t> buffer) {
        const size_t length = std::min(buffer.size(), Ready());
        const uint64_t head = Head(Ours());
        for (size_t done = 0; done < length;) {
            const size_t offset = (head + done) % size_;
            const size_t piece = std::min(length - done, size_ - offset);
            memcpy(buffer.data() + done, Theirs() + kPage + offset, piece);
            done += piece;
        }
        // Moving the head gives the space back to the producer, so it must come after the copying,
        // or the bytes could be overwritten while they are read.
        Index(Ours(), 16).store((head + length) % size_, std::memory_order_release);
        return length;
    }

  private:
    // Adding the size first keeps the difference from going below zero once the tail has wrapped:
    // with a size of 65536, tail 10 and head 65530 give 16.
    size_t Used(uint64_t tail, uint64_t head) const { return (tail + size_ - head) % size_; }
    // This end stores indexes only in its own header: at 8 the tail of what it writes, at 16 the
    // head of what it reads from the other queue. That is why Room and Ready each pair a tail from
    // one header with a head from the other.
    uint8_t* Ours() const { return memory_; }
    uint8_t* Theirs() const { return memory_ + numPages_ / 2 * kPage; }
    static std::atomic_ref<uint64_t> Index(uint8_t* header, size_t offset) {
        return std::atomic_ref(*reinterpret_cast<uint64_t*>(header + offset));
    }
    static uint64_t Tail(uint8_t* header) { return Index(header, 8).load(); }
    static uint64_t Head(uint8_t* header) { return Index(header, 16).load(); }

    const size_t size_;
    const size_t numPages_;
    uint8_t* const memory_;
};

struct Listen {
    uint32_t port;
};

class Socket {
  public:
    Socket(VMCIDevice* device, uint32_t port, size_t size = 262'144)
        : device_(device), ownPort_(kClientPort), port_(port), queues_(size) {
        const auto context = static_cast<uint32_t>(device->Send(0, 1, {}));
        // Port 1000 and context 3 give the handle 0x3E800000003. Allocate then runs before the
        // offer, so that the queues exist when the machine learns their handle.
        handle_ = uint64_t{ownPort_} << 32 | context;
        Send(kRequest2, size, 1);
        Expect(kNegotiate2);
        Allocate();
        Send(kOffer, handle_);
        Expect(kAttach);
    }
    Socket(VMCIDevice* device, Listen listen, size_t size = 65'536)
        : device_(device), ownPort_(listen.port), queues_(size) {
        fprintf(stderr, "listening\n");
        // The packet's bytes 4 to 7 hold the sender's port. It has to be known before the answer,
        // because Send puts port_ into each packet.
        port_ = Get<uint32_t>(Expect(kRequest2), 4);
        Send(kNegotiate2, size, 1);
        // Here the machine chooses the handle and sends it as the packet's argument, at offset 16.
        // Allocate needs it, so the queues can't be registered earlier.
        handle_ = Get<uint64_t>(Expect(kOffer), 16);
        Allocate();
        Send(kAttach, handle_);
    }
    ~Socket() {
        // Bytes that the machine hasn't read yet could be lost with the queues, so this waits
        // until it has read them or closed the connection, however long that takes.
        while (queues_.Unread() != 0 && !isClosed_) {
            Poll();
        }
        Send(kReset, 0);
        device_->Send(0, 11, DetachRequest());
    }
    Socket(const Socket&) = delete;
    Socket& operator=(const Socket&) = delete;

    // False when the machine has closed the connection.
    bool Write(std::span<const uint8_t> data) {
        while (!data.empty() && !isClosed_) {
            const size_t length = queues_.Write(data);
            // If the unread bytes are just those written now, the queue was empty before and the
            // machine may be waiting, so it is told. Behind older unread bytes no packet is sent.
            if (length != 0 && queues_.Unread() == length) {
                Send(kWrote, 0);
            }
            data = data.subspan(length);
            if (length == 0) {
                Poll();
            }
        }
        // True means that all bytes are in the queue, not that the machine has read them.
        return data.empty();
    }
    // Nothing more will be written.
    void EndWriting() {
        constexpr uint64_t kSending = 2;
        // Only this direction ends: isClosed_ stays as it is, and Read goes on working.
        Send(kShutdown, kSending);
    }
    bool Read(std::span<uint8_t> buffer) {
        while (!buffer.empty()) {
            const size_t length = queues_.Read(buffer);
            // The free space equals what was just read only if the queue was full before, when the
            // machine may be waiting for room. Otherwise no packet is needed.
            if (length != 0 && queues_.Size() - 1 - queues_.Ready() == length) {
                Send(kRead, 0);
            }
            buffer = buffer.subspan(length);
            if (length == 0) {
                // This is checked only when the queue is empty, so bytes that came before the
                // closing are still delivered. On false, the start of the buffer may already be
                // filled.
                if (isClosed_) {
                    return false;
                }
                Poll();
            }
        }
        return true;
    }

  private:
    static constexpr uint32_t kClientPort = 1000;  // of the guest's administrator
    static constexpr int kOffer = 3, kAttach = 4, kWrote = 5, kRead = 6, kReset = 7, kShutdown = 8,
                         kRequest2 = 11, kNegotiate2 = 12;

    void Allocate() {
        if (device_->Send(0, 10, queues_.AllocRequest(handle_)) != 0) {
            fprintf(stderr, "no queues\n");
            exit(1);
        }
    }

    Bytes DetachRequest() const {
        Bytes request;
        Append(&request, handle_);
        return request;
    }
    void Send(int type, uint64_t argument, uint16_t protocols = 0) {
        Bytes packet = {1, static_cast<uint8_t>(type)};
        Append(&packet, protocols);
        Append(&packet, ownPort_);
        Append(&packet, port_);
        // The literal is an int and so adds 4 bytes. They place the argument at offset 16, where
        // the listening constructor reads it, and bring the packet to 32 bytes, the size that Poll
        // looks for.
        Append(&packet, 0);
        Append(&packet, argument);
        Append<uint64_t>(&packet, 0);
        device_->Send(0, 15, packet);
    }
    // The next packet, which must be of this type.
    Bytes Expect(int type) {
        Datagram datagram;
        while (!device_->Receive(&datagram)) {
            usleep(100);
        }
        // Packets of other types aren't skipped: whatever comes first must fit, or the program
        // ends.
        if (datagram.payload.size() < 2 || datagram.payload[1] != type) {
            fprintf(stderr, "refused\n");
            exit(1);
        }
        return datagram.payload;
    }
    void Poll() {
        Datagram datagram;
        if (!device_->Receive(&datagram)) {
            usleep(100);
        } else if (datagram.payload.size() == 32) {
            // Once set, the flag stays set. Poll is called only when a queue is full, empty or
            // being drained, so a closing is noticed no earlier than that.
            isClosed_ |= datagram.payload[1] == kReset || datagram.payload[1] == kShutdown;
        }
    }

    VMCIDevice* const device_;
    const uint32_t ownPort_;
    uint32_t port_ = 0;  // the machine's
    Queues queues_;
    uint64_t handle_ = 0;
    bool isClosed_ = false;
};

}  // namespace guestVMCI
