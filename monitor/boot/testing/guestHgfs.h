// For guestTools: the machine's shared folders as a client of the guest sees them.
//
//     Client client(send);                      a request's bytes to the reply's
//     client.CopyOut("share/dir", "/tmp/dir");  a tree to the guest
//     client.CopyIn("/tmp/dir", "share/new");   and back
//
// Names are those of files with "/" between them. A refused request ends the program.
#pragma once

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <functional>
#include <random>
#include <string>
#include <vector>

#include "lib/hgfsServer/hgfsProto.h"
#include "monitor/boot/testing/guestVMCI.h"

namespace guestHgfs {

using guestVMCI::Append;
using guestVMCI::Bytes;
using guestVMCI::Get;
using Transfer = std::function<Bytes(const Bytes& request)>;

inline void AppendName(Bytes* bytes, std::string name) {
    std::ranges::replace(name, '/', '\0');
    Append(bytes, static_cast<uint32_t>(name.size()));
    bytes->resize(bytes->size() + 12);  // no flags, no case, no handle
    bytes->insert(bytes->end(), name.begin(), name.end());
    bytes->push_back(0);
}

class Client {
  public:
    explicit Client(Transfer transfer) : transfer_(std::move(transfer)) {}

    int files = 0;  // copied

    void CopyOut(const std::string& from, const std::string& to) {
        const Attributes attributes = GetAttributes(from);
        if (attributes.type == HGFS_TYPE_SYMLINK) {
            Check(symlink(attributes.target.c_str(), to.c_str()), to);
        } else if (attributes.type == HGFS_TYPE_DIRECTORY) {
            Check(mkdir(to.c_str(), 0700), to);
            for (const std::string& name : List(from)) {
                CopyOut(from + "/" + name, to + "/" + name);
            }
        } else {
            std::ofstream file(to, std::ios::binary);
            const uint32_t handle = Open(from, HGFS_MODE_READ_ONLY, HGFS_OPEN_EXISTING, 0);
            for (uint64_t offset = 0;;) {
                const Bytes data = Read(handle, offset);
                if (data.empty()) {
                    break;
                }
                file.write(reinterpret_cast<const char*>(data.data()),
                           static_cast<std::streamsize>(data.size()));
                offset += data.size();
            }
            Close(handle);
            ++files;
        }
        if (attributes.type != HGFS_TYPE_SYMLINK) {
            Check(chmod(to.c_str(), attributes.mode), to);
        }
    }

    void CopyIn(const std::string& from, const std::string& to) {
        struct stat status;
        Check(lstat(from.c_str(), &status), from);
        if (S_ISLNK(status.st_mode)) {
            Bytes payload(8);
            AppendName(&payload, to);
            AppendName(&payload, std::filesystem::read_symlink(from).string());
            Ask(HGFS_OP_CREATE_SYMLINK_V3, payload, to);
        } else if (S_ISDIR(status.st_mode)) {
            Bytes payload;
            Append<uint64_t>(&payload, HGFS_CREATE_DIR_HAS_NAME | 0xE);
            AppendPerms(&payload, status.st_mode);
            Append<uint64_t>(&payload, 0);
            AppendName(&payload, to);
            Ask(HGFS_OP_CREATE_DIR_V3, payload, to);
            for (const auto& entry : std::filesystem::directory_iterator(from)) {
                CopyIn(entry.path(), to + "/" + entry.path().filename().string());
            }
        } else {
            std::ifstream file(from, std::ios::binary);
            const uint32_t handle =
                Open(to, HGFS_MODE_WRITE_ONLY, HGFS_OPEN_CREATE_NEW, status.st_mode);
            Bytes data(kPiece);
            for (uint64_t offset = 0;;) {
                file.read(reinterpret_cast<char*>(data.data()), kPiece);
                if (file.gcount() == 0) {
                    break;
                }
                data.resize(static_cast<size_t>(file.gcount()));
                Write(handle, offset, data);
                offset += data.size();
                data.resize(kPiece);
            }
            Close(handle);
            ++files;
        }
    }

    void Resize(const std::string& name, uint64_t size) {
        constexpr size_t kAttributes = 104;
        Bytes payload(8);  // no hints
        Append<uint64_t>(&payload, HGFS_ATTR_SIZE);
        Append<uint32_t>(&payload, HGFS_TYPE_REGULAR);
        Append(&payload, size);
        payload.resize(8 + kAttributes + 8);
        AppendName(&payload, name);
        Ask(HGFS_OP_SETATTR_V3, payload, name);
    }

    std::vector<std::string> List(const std::string& directory) {
        Bytes payload(8);
        AppendName(&payload, directory);
        const auto search = Get<uint32_t>(Ask(HGFS_OP_SEARCH_OPEN_V3, payload, directory), 0);
        std::vector<std::string> names;
        for (uint32_t index = 0;; ++index) {
            constexpr size_t kName = 16 + 4 + 104;  // behind the record's attributes
            Bytes read;
            Append(&read, search);
            Append(&read, index);
            read.resize(20);
            const std::string name = GetName(Ask(HGFS_OP_SEARCH_READ_V3, read, directory), kName);
            if (name.empty()) {
                break;
            }
            if (name != "." && name != "..") {
                names.push_back(name);
            }
        }
        Bytes close;
        Append(&close, search);
        close.resize(12);
        Ask(HGFS_OP_SEARCH_CLOSE_V3, close, directory);
        return names;
    }

  private:
    static constexpr uint32_t kPiece = 61'440;

    struct Attributes {
        uint32_t type;
        mode_t mode;
        std::string target;
    };

    static void Check(int result, const std::string& name) {
        if (result != 0) {
            guestVMCI::Fail(name.c_str());
        }
    }
    static std::string GetName(const Bytes& bytes, size_t offset) {
        const size_t length = Get<uint32_t>(bytes, offset);
        const size_t start = std::min(offset + 16, bytes.size());
        return {bytes.begin() + static_cast<ptrdiff_t>(start),
                bytes.begin() + static_cast<ptrdiff_t>(std::min(start + length, bytes.size()))};
    }
    static void AppendPerms(Bytes* bytes, mode_t mode) {
        for (const int shift : {9, 6, 3, 0}) {
            bytes->push_back(static_cast<uint8_t>(mode >> shift & 7));
        }
    }

    Bytes Ask(uint32_t operation, const Bytes& payload, const std::string& name) {
        Bytes request;
        Append(&request, ++id_);
        Append(&request, operation);
        request.insert(request.end(), payload.begin(), payload.end());
        Bytes reply = transfer_(request);
        if (reply.size() < 8 || Get<uint32_t>(reply, 0) != id_ || Get<uint32_t>(reply, 4) != 0) {
            fprintf(stderr, "%s: operation %u: %zu bytes, status %u\n", name.c_str(), operation,
                    reply.size(), Get<uint32_t>(reply, 4));
            exit(1);
        }
        reply.erase(reply.begin(), reply.begin() + 8);
        return reply;
    }

    Attributes GetAttributes(const std::string& name) {
        constexpr size_t kPerms = 8 + 4 + 8 + 4 * 8;
        Bytes payload(16);
        AppendName(&payload, name);
        const Bytes reply = Ask(HGFS_OP_GETATTR_V3, payload, name);
        mode_t mode = 0;
        for (size_t i = 0; i < 4; ++i) {
            mode = mode << 3 | Get<uint8_t>(reply, kPerms + i);
        }
        std::string target = GetName(reply, 112);
        std::ranges::replace(target, '\0', '/');
        return {Get<uint32_t>(reply, 8), mode, target};
    }
    uint32_t Open(const std::string& name, uint32_t mode, uint32_t flags, mode_t perms) {
        Bytes payload;
        Append<uint64_t>(&payload, HGFS_OPEN_HAS_NAME | 0x3F);
        Append(&payload, mode);
        Append(&payload, flags);
        AppendPerms(&payload, perms);
        payload.resize(64);
        AppendName(&payload, name);
        return Get<uint32_t>(Ask(HGFS_OP_OPEN_V3, payload, name), 0);
    }
    Bytes Read(uint32_t handle, uint64_t offset) {
        Bytes payload;
        Append(&payload, handle);
        Append(&payload, offset);
        Append(&payload, kPiece);
        payload.resize(24);
        Bytes reply = Ask(HGFS_OP_READ_V3, payload, "read");
        const size_t size = std::min<size_t>(Get<uint32_t>(reply, 0), reply.size() - 12);
        reply.erase(reply.begin(), reply.begin() + 12);
        reply.resize(size);
        return reply;
    }
    void Write(uint32_t handle, uint64_t offset, const Bytes& data) {
        Bytes payload;
        Append(&payload, handle);
        payload.push_back(0);
        Append(&payload, offset);
        Append(&payload, static_cast<uint32_t>(data.size()));
        payload.resize(25);
        payload.insert(payload.end(), data.begin(), data.end());
        if (Get<uint32_t>(Ask(HGFS_OP_WRITE_V3, payload, "write"), 0) != data.size()) {
            fprintf(stderr, "not all was written\n");
            exit(1);
        }
    }
    void Close(uint32_t handle) {
        Bytes payload;
        Append(&payload, handle);
        payload.resize(12);
        Ask(HGFS_OP_CLOSE_V3, payload, "close");
    }

    const Transfer transfer_;
    uint32_t id_ = 0;
};

// The request is a buffer of guest pages, which takes the reply.
inline Bytes AskOverVMCI(const Bytes& request) {
    using guestVMCI::kPage;
    constexpr size_t kPages = 17;
    constexpr uint32_t kResource = 13, kRequest = 1, kStatusSize = 8;
    static const guestVMCI::VMCIDevice device;
    static uint8_t* const buffer = guestVMCI::LockPages(kPages);
    static const std::vector<uint64_t> pages = guestVMCI::NumbersOfPages(buffer, kPages);
    Bytes datagram;
    for (const uint32_t word : {2u, kRequest, 81u, 1u, 0u, 1u, 0u}) {  // id 1, flags 1
        Append(&datagram, word);
    }
    Append(&datagram, static_cast<uint32_t>(request.size()));
    datagram.resize(48);
    Append(&datagram, static_cast<uint32_t>(kPages));
    for (const uint64_t page : pages) {
        Append(&datagram, page * kPage);
        Append(&datagram, static_cast<uint32_t>(kPage));
    }
    const uint32_t header[] = {0, kPages * kPage};
    memcpy(buffer, header, sizeof header);
    memcpy(buffer + kStatusSize, request.data(),
           std::min(request.size(), kPages * kPage - kStatusSize));
    const int32_t result = device.Send(0, kResource, datagram);
    uint32_t status[2];
    memcpy(status, buffer, sizeof status);
    if (result != 0 || status[0] != 1) {
        return {};
    }
    return {buffer + kStatusSize, buffer + kStatusSize + status[1]};
}

struct Noise {
    int succeeded = 0;
    int found = 0;  // replies that have the word in them
};
// Requests of every kind about the names, with fields changed at random.
inline Noise MakeNoise(const Transfer& transfer, const std::vector<std::string>& names, int count,
                       uint32_t seed, const std::string& word) {
    constexpr size_t kHeads[] = {0, 8, 9, 12, 16, 17, 20, 54, 64, 72, 120, 124};
    constexpr size_t kOften[] = {8, 16, 20, 64};  // the operations with a name behind so much
    std::minstd_rand random(seed);
    Noise noise;
    for (int i = 0; i < count; ++i) {
        Bytes request;
        Append<uint32_t>(&request, 1);
        const uint32_t operation =
            random() % 8 == 0 ? random() % 49 : HGFS_OP_OPEN_V3 + random() % 15;
        Append(&request, operation);
        const size_t head =
            random() % 2 == 0 ? kOften[random() % 4] : kHeads[random() % std::size(kHeads)];
        request.resize(request.size() + head, 0);
        if (head >= 16) {  // a mask with most fields, and a mode and flags
            Bytes mask;
            Append<uint32_t>(&mask, random() % 2 == 0 ? 0x80F : random() % 4096);
            std::ranges::copy(mask, request.begin() + 8);
            request[16] = static_cast<uint8_t>(random() % 4);
            request[20 % request.size()] = static_cast<uint8_t>(random() % 5);
        }
        AppendName(&request, names[random() % names.size()]);
        AppendName(&request, names[random() % names.size()]);
        for (uint32_t changes = random() % 4; changes > 0; --changes) {
            request[8 + random() % (request.size() - 8)] =
                static_cast<uint8_t>(random() % 3 == 0 ? random() : random() % 8);
        }
        const Bytes reply = transfer(request);
        noise.succeeded += reply.size() >= 8 && Get<uint32_t>(reply, 4) == 0 ? 1 : 0;
        noise.found += std::ranges::search(reply, word).empty() ? 0 : 1;
    }
    return noise;
}

}  // namespace guestHgfs
