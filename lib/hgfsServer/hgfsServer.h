// The server of shared folders: answers a guest's requests for files of the host.
//
//   hgfsServer.cc     sessions, and the way of a request to its operation and back
//   hgfsServerInt.h   what the operations share
//   hgfsName.cc       from a guest's name to a file below a share, and never outside it
//   hgfsRoots.cc      the shares' directories, and where a guest may put links
//   hgfsMounts.cc     where directories really are that the host has mounted twice
//   hgfsNodes.cc      open files, and the cache of their descriptors
//   hgfsFile.cc       open, read, write, close
//   hgfsAttr.cc       attributes
//   hgfsSearch.cc     directories, and the list of shares
//   hgfsNamespace.cc  create, delete, rename, links, volumes
//   hgfsProto.h, hgfsPack.h, cpName.h, hgfsEscape.h   the protocol's packets and names
//
// A channel to the guest connects once and hands in each request with the memory for its reply. The
// server calls nobody but the list of shares. All calls may be made on any thread, several at a
// time; they block for the host's file system.
//
// Change notifications and locks on files are parts of the protocol that this host doesn't have:
// their operations are refused and sessions say so.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

inline constexpr uint32_t HGFS_SHARE_HOST_DEFAULT_CASE = 0x1;  // names aren't searched by case
inline constexpr uint32_t HGFS_SHARE_FOLLOW_SYMLINKS = 0x2;    // the host's, even out of the share

// A directory of the host under the name that the guest sees. An empty path stands for the whole
// host, which the server refuses unless HGFS_CONFIG_WHOLE_HOST is set.
struct HgfsShare {
    std::string name;
    std::string path;
    bool mayRead = false;
    bool mayWrite = false;
    uint32_t options = 0;
};

// Whoever knows the machine's shares. Called on the threads of requests, without the server's
// locks.
class HgfsShareSource {
  public:
    virtual ~HgfsShareSource() = default;
    virtual std::optional<HgfsShare> Find(std::string_view name) const = 0;
    virtual std::vector<std::string> Names() const = 0;
};

inline constexpr uint32_t HGFS_CONFIG_HOST_TIME = 0x1;    // never a time of the guest's
inline constexpr uint32_t HGFS_CONFIG_LEAST_SPACE = 0x4;  // all shares: the fullest volume counts
inline constexpr uint32_t HGFS_CONFIG_WHOLE_HOST = 0x10;

struct HgfsServerConfig {
    uint32_t flags = HGFS_CONFIG_LEAST_SPACE;
    uint32_t maxCachedNodes = 30;  // descriptors kept open for the guest's files
};

inline constexpr uint32_t HGFS_CHANNEL_HAS_DATA = 0x1;  // packets have a data buffer

// One request. The server reads `request` while the guest may not change it: a channel whose
// packets lie in guest memory copies them first. `reply` and `data` may be guest memory; none of
// the three overlap.
struct HgfsPacket {
    std::span<const uint8_t> request;
    std::span<uint8_t> reply;
    std::span<uint8_t> data;  // of the fast reads and writes, and of V4 directory reads
    size_t dataSize = 0;      // out: bytes that the server has put there
};

// Files that a guest has no more. They are closed with this, which can wait for a file server.
using HgfsEndedFiles = std::shared_ptr<void>;

struct HgfsHeader;
struct HgfsRequest;
struct HgfsServerState;
struct HgfsSession;

// One channel's sessions. Files and searches end with their session.
class HgfsTransport {
  public:
    HgfsTransport(std::shared_ptr<HgfsServerState> server, uint32_t channelFlags,
                  uint32_t maxPacketSize);
    ~HgfsTransport();

    // The size of the reply, or 0 when the packet gets none.
    [[nodiscard]] size_t Receive(HgfsPacket* packet);
    // Ends all sessions; what comes later isn't answered.
    HgfsEndedFiles Disconnect();
    bool IsConnected() const;

  private:
    struct Sessions;

    std::shared_ptr<HgfsSession> FindSession(const HgfsHeader& header, int* error);
    std::shared_ptr<HgfsSession> AddSession(uint32_t maxPacketSize, int* error);
    int Run(HgfsRequest* request);
    int CreateSession(HgfsRequest* request);
    int DestroySession(HgfsRequest* request);

    std::shared_ptr<HgfsServerState> server_;
    uint32_t channelFlags_;
    uint32_t maxPacketSize_;
    std::unique_ptr<Sessions> sessions_;
};

class HgfsServer {
  public:
    explicit HgfsServer(std::shared_ptr<const HgfsShareSource> shares,
                        const HgfsServerConfig& config = {});
    // Here `shares` must outlive the server and its transports.
    explicit HgfsServer(const HgfsShareSource* shares, const HgfsServerConfig& config = {});

    std::unique_ptr<HgfsTransport> Connect(uint32_t channelFlags, uint32_t maxPacketSize);
    // After the shares have changed: ends files and searches that none of them allows any more.
    HgfsEndedFiles InvalidateObjects();
    // The next handle of a file or search, which goes on over a checkpoint.
    uint32_t GetHandleCounter() const;
    void SetHandleCounter(uint32_t counter);

  private:
    std::shared_ptr<HgfsServerState> state_;
};
