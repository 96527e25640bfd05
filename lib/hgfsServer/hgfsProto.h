// The numbers of the shared-folder protocol, in which a guest asks for files of the host.
//
// A request is a header and a payload; its reply has a header of the same generation. The word at
// offset 4 tells the generation. All numbers are little-endian, without padding.
//
//   generation  word at 4  header                                 payload
//   V1/V2       0 to 23    u32 request id, u32 operation          the whole packet, header included
//   V3          24 to 40   the same                               from offset 8
//   V4          255        52 bytes, see below                    from the header's size
//
//   V4 header: u8 version, 3 reserved, u32 255, u32 packet size, u32 header size, u32 request id,
//   u32 operation, u32 status, u32 flags, u32 information, u64 session id, u64 reserved
//
// In the reply of V1 to V3 the status takes the operation's place. A V4 packet may carry any
// operation; the payload of one below 24 then still begins with the 8 bytes of the old header.
#pragma once

#include <cstddef>
#include <cstdint>

enum HgfsOperation : uint32_t {
    HGFS_OP_OPEN = 0,
    HGFS_OP_READ = 1,
    HGFS_OP_WRITE = 2,
    HGFS_OP_CLOSE = 3,
    HGFS_OP_SEARCH_OPEN = 4,
    HGFS_OP_SEARCH_READ = 5,
    HGFS_OP_SEARCH_CLOSE = 6,
    HGFS_OP_GETATTR = 7,
    HGFS_OP_SETATTR = 8,
    HGFS_OP_CREATE_DIR = 9,
    HGFS_OP_DELETE_FILE = 10,
    HGFS_OP_DELETE_DIR = 11,
    HGFS_OP_RENAME = 12,
    HGFS_OP_QUERY_VOLUME_INFO = 13,
    HGFS_OP_OPEN_V2 = 14,
    HGFS_OP_GETATTR_V2 = 15,
    HGFS_OP_SETATTR_V2 = 16,
    HGFS_OP_SEARCH_READ_V2 = 17,
    HGFS_OP_CREATE_SYMLINK = 18,
    HGFS_OP_SERVER_LOCK_CHANGE = 19,
    HGFS_OP_CREATE_DIR_V2 = 20,
    HGFS_OP_DELETE_FILE_V2 = 21,
    HGFS_OP_DELETE_DIR_V2 = 22,
    HGFS_OP_RENAME_V2 = 23,
    HGFS_OP_OPEN_V3 = 24,
    HGFS_OP_READ_V3 = 25,
    HGFS_OP_WRITE_V3 = 26,
    HGFS_OP_CLOSE_V3 = 27,
    HGFS_OP_SEARCH_OPEN_V3 = 28,
    HGFS_OP_SEARCH_READ_V3 = 29,
    HGFS_OP_SEARCH_CLOSE_V3 = 30,
    HGFS_OP_GETATTR_V3 = 31,
    HGFS_OP_SETATTR_V3 = 32,
    HGFS_OP_CREATE_DIR_V3 = 33,
    HGFS_OP_DELETE_FILE_V3 = 34,
    HGFS_OP_DELETE_DIR_V3 = 35,
    HGFS_OP_RENAME_V3 = 36,
    HGFS_OP_QUERY_VOLUME_INFO_V3 = 37,
    HGFS_OP_CREATE_SYMLINK_V3 = 38,
    HGFS_OP_SERVER_LOCK_CHANGE_V3 = 39,
    HGFS_OP_WRITE_WIN32_STREAM_V3 = 40,
    HGFS_OP_CREATE_SESSION_V4 = 41,
    HGFS_OP_DESTROY_SESSION_V4 = 42,
    HGFS_OP_READ_FAST_V4 = 43,
    HGFS_OP_WRITE_FAST_V4 = 44,
    HGFS_OP_SET_WATCH_V4 = 45,
    HGFS_OP_REMOVE_WATCH_V4 = 46,
    HGFS_OP_NOTIFY_V4 = 47,
    HGFS_OP_SEARCH_READ_V4 = 48,
};

enum HgfsStatusCode : uint32_t {
    HGFS_STATUS_SUCCESS = 0,
    HGFS_STATUS_NO_SUCH_FILE_OR_DIR = 1,
    HGFS_STATUS_INVALID_HANDLE = 2,
    HGFS_STATUS_OPERATION_NOT_PERMITTED = 3,
    HGFS_STATUS_FILE_EXISTS = 4,
    HGFS_STATUS_NOT_DIRECTORY = 5,
    HGFS_STATUS_DIR_NOT_EMPTY = 6,
    HGFS_STATUS_PROTOCOL_ERROR = 7,
    HGFS_STATUS_ACCESS_DENIED = 8,
    HGFS_STATUS_INVALID_NAME = 9,
    HGFS_STATUS_GENERIC_ERROR = 10,
    HGFS_STATUS_NO_SPACE = 12,
    HGFS_STATUS_OPERATION_NOT_SUPPORTED = 13,
    HGFS_STATUS_NAME_TOO_LONG = 14,
    HGFS_STATUS_INVALID_PARAMETER = 15,
    HGFS_STATUS_NOT_SAME_DEVICE = 16,
    HGFS_STATUS_STALE_SESSION = 17,
    HGFS_STATUS_TOO_MANY_SESSIONS = 18,
    HGFS_STATUS_TRANSPORT_ERROR = 19,  // the file copy's own, for a request that wasn't delivered
};

// The server's own errors, beside those of the host.
inline constexpr int HGFS_INTERNAL_ERROR = 1001;
inline constexpr int HGFS_INVALID_PARAMETER_ERROR = 0x7FFFFFFE;

inline constexpr size_t HGFS_OLD_HEADER_SIZE = 8;
inline constexpr size_t HGFS_V4_HEADER_SIZE = 52;
inline constexpr uint32_t HGFS_V4_MARKER = 255;
inline constexpr uint32_t HGFS_V4_REQUEST = 1;  // header flags
inline constexpr uint32_t HGFS_V4_REPLY = 2;
inline constexpr uint64_t HGFS_NO_SESSION = ~uint64_t{0};

// A host path that a name leads to, its NUL included.
inline constexpr size_t HGFS_MAX_PATH = 6144;

enum HgfsFileType : uint32_t {
    HGFS_TYPE_REGULAR = 0,
    HGFS_TYPE_DIRECTORY = 1,
    HGFS_TYPE_SYMLINK = 2,
};

// Which fields of an attribute record are valid.
enum HgfsAttrMask : uint64_t {
    HGFS_ATTR_TYPE = 0x1,
    HGFS_ATTR_SIZE = 0x2,
    HGFS_ATTR_CREATION_TIME = 0x4,
    HGFS_ATTR_ACCESS_TIME = 0x8,
    HGFS_ATTR_WRITE_TIME = 0x10,
    HGFS_ATTR_CHANGE_TIME = 0x20,
    HGFS_ATTR_SPECIAL_PERMS = 0x40,
    HGFS_ATTR_OWNER_PERMS = 0x80,
    HGFS_ATTR_GROUP_PERMS = 0x100,
    HGFS_ATTR_OTHER_PERMS = 0x200,
    HGFS_ATTR_FLAGS = 0x400,
    HGFS_ATTR_ALLOCATION_SIZE = 0x800,
    HGFS_ATTR_USER_ID = 0x1000,
    HGFS_ATTR_GROUP_ID = 0x2000,
    HGFS_ATTR_FILE_ID = 0x4000,
    HGFS_ATTR_VOLUME_ID = 0x8000,
    HGFS_ATTR_EFFECTIVE_PERMS = 0x20000,
};

// Attribute flags.
inline constexpr uint64_t HGFS_FLAG_HIDDEN = 0x1;
inline constexpr uint64_t HGFS_FLAG_HIDDEN_BY_NAME = 0x9;  // the name begins with a dot
inline constexpr uint64_t HGFS_FLAG_READ_ONLY = 0x100;     // in V4 directory entries
inline constexpr uint64_t HGFS_FLAG_NOT_SEEKABLE = 0x800;

enum HgfsOpenMode : uint32_t {
    HGFS_MODE_READ_ONLY = 0,
    HGFS_MODE_WRITE_ONLY = 1,
    HGFS_MODE_READ_WRITE = 2,
    HGFS_MODE_ACCESS_MASK = 3,
    HGFS_MODE_SEQUENTIAL = 4,  // reads and writes go on where the last one ended
};

enum HgfsOpenFlags : uint32_t {
    HGFS_OPEN_EXISTING = 0,
    HGFS_OPEN_TRUNCATE = 1,
    HGFS_OPEN_OR_CREATE = 2,
    HGFS_OPEN_CREATE_NEW = 3,
    HGFS_OPEN_CREATE_OR_TRUNCATE = 4,
};

// Which fields of an open request are valid.
enum HgfsOpenMask : uint64_t {
    HGFS_OPEN_HAS_MODE = 0x1,
    HGFS_OPEN_HAS_FLAGS = 0x2,
    HGFS_OPEN_HAS_SPECIAL_PERMS = 0x4,
    HGFS_OPEN_HAS_OWNER_PERMS = 0x8,
    HGFS_OPEN_HAS_GROUP_PERMS = 0x10,
    HGFS_OPEN_HAS_OTHER_PERMS = 0x20,
    HGFS_OPEN_HAS_ATTR_FLAGS = 0x40,
    HGFS_OPEN_HAS_ALLOCATION_SIZE = 0x80,
    HGFS_OPEN_HAS_DESIRED_ACCESS = 0x100,
    HGFS_OPEN_HAS_SHARE_ACCESS = 0x200,
    HGFS_OPEN_HAS_LOCK = 0x400,
    HGFS_OPEN_HAS_NAME = 0x800,
};

// Which fields of a create-directory request are valid.
enum HgfsCreateDirMask : uint64_t {
    HGFS_CREATE_DIR_HAS_SPECIAL_PERMS = 0x1,
    HGFS_CREATE_DIR_HAS_OWNER_PERMS = 0x2,
    HGFS_CREATE_DIR_HAS_GROUP_PERMS = 0x4,
    HGFS_CREATE_DIR_HAS_OTHER_PERMS = 0x8,
    HGFS_CREATE_DIR_HAS_NAME = 0x10,
    HGFS_CREATE_DIR_HAS_ATTR_FLAGS = 0x20,
};

inline constexpr uint64_t HGFS_ATTR_HINT_SET_ACCESS_TIME = 0x1;  // the guest's own value
inline constexpr uint64_t HGFS_ATTR_HINT_SET_WRITE_TIME = 0x2;
inline constexpr uint64_t HGFS_ATTR_HINT_BY_HANDLE = 0x4;
inline constexpr uint64_t HGFS_DELETE_HINT_BY_HANDLE = 0x1;
inline constexpr uint64_t HGFS_RENAME_HINT_SOURCE_BY_HANDLE = 0x1;
inline constexpr uint64_t HGFS_RENAME_HINT_TARGET_BY_HANDLE = 0x2;
inline constexpr uint64_t HGFS_RENAME_HINT_NO_REPLACE = 0x4;
inline constexpr uint8_t HGFS_WRITE_APPEND = 0x1;
inline constexpr uint32_t HGFS_CASE_INSENSITIVE = 2;    // a name's case type
inline constexpr uint32_t HGFS_SEARCH_ONE_ENTRY = 0x4;  // flags of SearchReadV4
inline constexpr uint32_t HGFS_SEARCH_UNSUPPORTED = 0x8;
inline constexpr uint32_t HGFS_SEARCH_END = 0x10;  // in its reply: there are no more entries
