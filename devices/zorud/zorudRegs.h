// What the driver of a paravirtual RDMA adapter sees: registers, and the records in guest memory.
// All of them are little-endian. Enumerations with "verbs" beside them number what the driver hands
// through from its users.
#pragma once

#include <cstddef>
#include <cstdint>

// ---- Registers, of 4 bytes each ----------------------------------------------------------------

enum ZORUDRegister : uint32_t {
    ZORUD_REG_VERSION = 0x00,  // reading it resets the device
    ZORUD_REG_DSR_LOW = 0x04,
    ZORUD_REG_DSR_HIGH = 0x08,  // writing it makes the device read the shared region
    ZORUD_REG_CTL = 0x0C,
    ZORUD_REG_REQUEST = 0x10,  // runs the command in the command slot
    ZORUD_REG_ERR = 0x14,      // cleared by reading
    ZORUD_REG_ICR = 0x18,      // cleared by reading
    ZORUD_REG_IMR = 0x1C,
    ZORUD_REG_MAC_LOW = 0x20,
    ZORUD_REG_MAC_HIGH = 0x24,
};
enum ZORUDControl : uint32_t {
    ZORUD_CTL_ACTIVATE = 0,
    ZORUD_CTL_LINK_UP = 1,  // activates the device again, with its objects
    ZORUD_CTL_RESET = 2,
};

// Doorbells. Bits 0 to 23 hold the handle.
enum ZORUDDoorbell : uint32_t {
    ZORUD_DOORBELL_QP = 0,
    ZORUD_DOORBELL_CQ = 4,
    ZORUD_DOORBELL_HANDLE = 0xFFFFFF,
    ZORUD_DOORBELL_SOLICITED = 1u << 29,
    ZORUD_DOORBELL_SEND = 1u << 30,
    ZORUD_DOORBELL_RECEIVE = 1u << 31,
};

inline constexpr uint32_t kZORUDError = UINT32_MAX;
inline constexpr uint32_t kZORUDVectors = 3;
enum ZORUDVector : uint32_t { ZORUD_VECTOR_COMMAND, ZORUD_VECTOR_EVENT, ZORUD_VECTOR_COMPLETION };

// ---- The shared region -------------------------------------------------------------------------

struct ZORUDDeviceCaps {
    uint8_t passed0[24];  // these go from the creator to the driver, and mean nothing to the device
    uint64_t maxMRSize;
    uint8_t passed32[44];
    uint32_t maxQPs;
    uint32_t maxWRs;  // of a queue pair
    uint32_t passed84;
    uint32_t maxSGEs;
    uint32_t maxReadSGEs;
    uint32_t maxCQs;
    uint32_t maxCQEs;
    uint32_t maxMRs;
    uint32_t maxPDs;
    uint32_t maxReads;  // outstanding, of a queue pair
    uint8_t passed116[60];
    uint32_t maxSRQs;
    uint32_t maxSRQWRs;
    uint32_t maxSRQSGEs;
    uint32_t maxUserContexts;
    uint32_t passed192;
    uint16_t pkeyTableLength;
    uint8_t passed198;
    uint8_t numPorts;
    uint8_t mode;
    uint8_t passed201[2];
    uint8_t gidTypes;
    uint32_t maxFastRegisterPages;
};
static_assert(sizeof(ZORUDDeviceCaps) == 208 && offsetof(ZORUDDeviceCaps, maxSRQs) == 176);

struct ZORUDRingDescriptor {
    uint32_t numPages;  // the first holds the indices
    uint32_t reserved;
    uint64_t directory;
};

struct ZORUDSharedRegion {
    uint32_t driverVersion;
    uint32_t padding;
    uint64_t guestOS;
    uint64_t commandSlot;
    uint64_t responseSlot;
    ZORUDRingDescriptor events;
    ZORUDRingDescriptor completions;
    uint64_t doorbellPage;
    ZORUDDeviceCaps caps;  // the device's answer
};
static_assert(sizeof(ZORUDSharedRegion) == 280);

// In the first page of a ring. Both count modulo twice the number of slots, so that a full ring
// differs from an empty one.
struct ZORUDRingIndices {
    uint32_t tail;  // the producer's
    uint32_t head;  // the consumer's
};

// ---- Commands ----------------------------------------------------------------------------------

struct ZORUDRequestHeader {
    uint64_t cookie;
    uint32_t command;
    uint32_t reserved;
};
inline constexpr size_t kZORUDRequestSize = 184;

struct ZORUDResponse {
    uint64_t cookie;
    uint32_t acknowledgement;  // the command | kZORUDAcknowledged
    uint8_t error;
    uint8_t reserved[3];
    uint32_t words[40];  // by command; often a handle
};
static_assert(sizeof(ZORUDResponse) == 176);
inline constexpr uint32_t kZORUDAcknowledged = 0x80000000;

enum ZORUDCommand : uint32_t {
    ZORUD_CMD_QUERY_PORT,
    ZORUD_CMD_QUERY_PKEY,
    ZORUD_CMD_CREATE_PD,
    ZORUD_CMD_DESTROY_PD,
    ZORUD_CMD_CREATE_MR,
    ZORUD_CMD_DESTROY_MR,
    ZORUD_CMD_CREATE_CQ,
    ZORUD_CMD_RESIZE_CQ,
    ZORUD_CMD_DESTROY_CQ,
    ZORUD_CMD_CREATE_QP,
    ZORUD_CMD_MODIFY_QP,
    ZORUD_CMD_QUERY_QP,
    ZORUD_CMD_DESTROY_QP,
    ZORUD_CMD_CREATE_UC,
    ZORUD_CMD_DESTROY_UC,
    ZORUD_CMD_CREATE_BIND,
    ZORUD_CMD_DESTROY_BIND,
    ZORUD_CMD_CREATE_SRQ,
    ZORUD_CMD_MODIFY_SRQ,
    ZORUD_CMD_QUERY_SRQ,
    ZORUD_CMD_DESTROY_SRQ,
};

struct ZORUDHandleRequest {  // what needs no more than a handle, or a port and an index
    ZORUDRequestHeader header;
    union {
        uint32_t handle;
        struct {
            uint8_t port;
            uint8_t index;
        };
    };
    uint32_t reserved;
};
static_assert(sizeof(ZORUDHandleRequest) == 24);

enum ZORUDMRKind : uint32_t { ZORUD_MR_MEMORY = 0, ZORUD_MR_DMA = 1, ZORUD_MR_FAST = 2 };
enum ZORUDAccess : uint32_t {  // verbs
    ZORUD_ACCESS_LOCAL_WRITE = 0x1,
    ZORUD_ACCESS_REMOTE_WRITE = 0x2,
    ZORUD_ACCESS_REMOTE_READ = 0x4,
    ZORUD_ACCESS_WINDOW = 0x10,  // refused
};

struct ZORUDCreateMR {
    ZORUDRequestHeader header;
    uint64_t start;
    uint64_t length;
    uint64_t directory;
    uint32_t pd;
    uint32_t access;
    uint32_t kind;
    uint32_t numPages;
};
static_assert(sizeof(ZORUDCreateMR) == 56);

struct ZORUDCreateCQ {
    ZORUDRequestHeader header;
    uint64_t directory;
    uint32_t userContext;
    uint32_t numCQEs;
    uint32_t numPages;
    uint32_t reserved;
};
static_assert(sizeof(ZORUDCreateCQ) == 40);

struct ZORUDCreateBind {
    ZORUDRequestHeader header;
    uint32_t mtu;
    uint32_t vlan;
    uint32_t index;
    uint8_t gid[16];
    uint8_t gidType;
    uint8_t reserved[3];
};
static_assert(sizeof(ZORUDCreateBind) == 48);

struct ZORUDDestroyBind {
    ZORUDRequestHeader header;
    uint32_t index;
    uint8_t gid[16];
    uint32_t reserved;
};
static_assert(sizeof(ZORUDDestroyBind) == 40);

struct ZORUDPortAttributes {  // verbs
    uint32_t state;
    uint32_t maxMTU;
    uint32_t activeMTU;
    uint32_t gidTableLength;
    uint32_t capabilities;
    uint32_t maxMessageSize;
    uint32_t counters[2];
    uint16_t pkeyTableLength;
    uint8_t reserved50[5];
    uint8_t maxVLs;
    uint8_t reserved56[3];
    uint8_t activeWidth;
    uint8_t activeSpeed;
    uint8_t physicalState;
    uint8_t reserved62[2];
};
static_assert(sizeof(ZORUDPortAttributes) == 48 && offsetof(ZORUDPortAttributes, maxVLs) == 39);

struct ZORUDSRQAttributes {
    uint32_t maxWRs;
    uint32_t maxSGEs;
    uint32_t limit;
    uint32_t reserved;
};

struct ZORUDCreateSRQ {
    ZORUDRequestHeader header;
    uint64_t directory;
    uint32_t pd;
    uint32_t numPages;
    ZORUDSRQAttributes attributes;
    uint8_t type;
    uint8_t reserved[7];
};
static_assert(sizeof(ZORUDCreateSRQ) == 56);

enum ZORUDSRQMask : uint32_t { ZORUD_SRQ_RESIZE = 0x1, ZORUD_SRQ_LIMIT = 0x2 };
struct ZORUDModifySRQ {
    ZORUDRequestHeader header;
    uint32_t srq;
    uint32_t mask;
    ZORUDSRQAttributes attributes;
    uint64_t reserved;
};
static_assert(sizeof(ZORUDModifySRQ) == 48);

// ---- Queue pairs -------------------------------------------------------------------------------

enum ZORUDQPType : uint8_t { ZORUD_QP_GSI = 1, ZORUD_QP_RC = 2, ZORUD_QP_UD = 4 };  // verbs
enum ZORUDQPState : uint32_t {                                                      // verbs
    ZORUD_QPS_RESET,
    ZORUD_QPS_INIT,
    ZORUD_QPS_RTR,
    ZORUD_QPS_RTS,
    ZORUD_QPS_SQD,
    ZORUD_QPS_SQE,
    ZORUD_QPS_ERR,
};

struct ZORUDQPCaps {
    uint32_t maxSendWRs;
    uint32_t maxRecvWRs;
    uint32_t maxSendSGEs;
    uint32_t maxRecvSGEs;
    uint32_t maxInlineData;
};

struct ZORUDCreateQP {
    ZORUDRequestHeader header;
    uint64_t directory;
    uint32_t pd;
    uint32_t sendCQ;
    uint32_t recvCQ;
    uint32_t srq;
    ZORUDQPCaps caps;
    uint32_t reserved60[2];
    uint16_t numPages;      // with the first, which holds the indices
    uint16_t numSendPages;  // they follow the first
    uint16_t maxAtomicArgument;
    uint8_t signalAll;
    uint8_t type;
    uint8_t usesSRQ;
    uint8_t reserved77[3];
};
static_assert(sizeof(ZORUDCreateQP) == 80);

struct ZORUDAddress {
    uint8_t gid[16];
    uint32_t flowLabel;
    uint8_t sourceGIDIndex;
    uint8_t hopLimit;
    uint8_t trafficClass;
    uint8_t reserved23[3];
    uint16_t vlan;
    uint8_t serviceLevel;
    uint8_t sourcePathBits;
    uint8_t staticRate;
    uint8_t flags;
    uint8_t port;
    uint8_t mac[6];
    uint8_t reserved39;
};
static_assert(sizeof(ZORUDAddress) == 40);

enum ZORUDQPMask : uint32_t {  // verbs
    ZORUD_QPM_STATE = 0x1,
    ZORUD_QPM_CURRENT_STATE = 0x2,
    ZORUD_QPM_ACCESS = 0x8,
    ZORUD_QPM_PKEY_INDEX = 0x10,
    ZORUD_QPM_PORT = 0x20,
    ZORUD_QPM_QKEY = 0x40,
    ZORUD_QPM_ADDRESS = 0x80,
    ZORUD_QPM_PATH_MTU = 0x100,
    ZORUD_QPM_TIMEOUT = 0x200,
    ZORUD_QPM_RETRY_COUNT = 0x400,
    ZORUD_QPM_RNR_RETRY = 0x800,
    ZORUD_QPM_RQ_PSN = 0x1000,
    ZORUD_QPM_MAX_READS = 0x2000,
    ZORUD_QPM_MIN_RNR_TIMER = 0x8000,
    ZORUD_QPM_SQ_PSN = 0x10000,
    ZORUD_QPM_MAX_RESPONDER_READS = 0x20000,
    ZORUD_QPM_DESTINATION = 0x100000,
    ZORUD_QPM_ALL = 0x1FFFFF,
};

struct ZORUDQPAttributes {
    uint32_t state;
    uint32_t currentState;
    uint32_t pathMTU;  // 1 to 5: 256 to 4096 bytes
    uint32_t reserved12;
    uint32_t qkey;
    uint32_t rqPSN;
    uint32_t sqPSN;
    uint32_t destination;
    uint32_t access;
    uint16_t pkeyIndex;
    uint8_t reserved38[4];
    uint8_t maxReads;
    uint8_t maxResponderReads;
    uint8_t minRNRTimer;
    uint8_t port;
    uint8_t timeout;
    uint8_t retryCount;
    uint8_t rnrRetry;
    uint8_t reserved49[7];
    ZORUDQPCaps caps;
    uint32_t reserved76;
    ZORUDAddress address;
    uint8_t reserved120[40];
};
static_assert(sizeof(ZORUDQPAttributes) == 160 && offsetof(ZORUDQPAttributes, address) == 80);

struct ZORUDModifyQP {  // and QUERY_QP, which ends before the attributes
    ZORUDRequestHeader header;
    uint32_t qp;
    uint32_t mask;
    ZORUDQPAttributes attributes;
};
static_assert(sizeof(ZORUDModifyQP) == kZORUDRequestSize);

// ---- Work requests -----------------------------------------------------------------------------

struct ZORUDSGE {
    uint64_t address;
    uint32_t length;  // 0: kZORUDLongestSGE
    uint32_t key;
};
inline constexpr uint32_t kZORUDLongestSGE = INT32_MAX;

enum ZORUDOpcode : uint32_t {  // verbs
    ZORUD_WR_WRITE,
    ZORUD_WR_WRITE_IMMEDIATE,
    ZORUD_WR_SEND,
    ZORUD_WR_SEND_IMMEDIATE,
    ZORUD_WR_READ,
    ZORUD_WR_SEND_INVALIDATE = 8,
    ZORUD_WR_LOCAL_INVALIDATE = 10,
    ZORUD_WR_FAST_REGISTER = 11,
};
enum ZORUDSendFlag : uint32_t {
    ZORUD_SEND_FENCED = 0x1,  // waits for all reads before it
    ZORUD_SEND_SIGNALED = 0x2,
    ZORUD_SEND_SOLICITED = 0x4,
};

struct ZORUDSendWR {  // the SGEs follow, behind room for arguments of atomic operations
    uint64_t id;
    uint32_t numSGEs;
    uint32_t length;
    uint32_t opcode;
    uint32_t flags;
    uint32_t immediateOrKey;
    uint32_t reserved28;
    uint32_t remoteQP;  // this and the rest: of a datagram
    uint32_t remoteQKey;
    uint32_t reserved40;
    uint32_t classAndFlow;  // traffic class << 20 | flow label
    uint8_t gid[16];
    uint8_t reserved64;
    uint8_t sourceGIDIndex;
    uint8_t reserved66;
    uint8_t hopLimit;
    uint8_t mac[6];
    uint8_t reserved74[6];
};
static_assert(sizeof(ZORUDSendWR) == 80);

struct ZORUDRemoteWR {  // the same bytes of a write or a read
    uint8_t common[32];
    uint64_t address;
    uint32_t key;
    uint8_t reserved44[36];
};
static_assert(sizeof(ZORUDRemoteWR) == sizeof(ZORUDSendWR));

struct ZORUDFastRegisterWR {  // and of a fast register
    uint8_t common[32];
    uint64_t start;
    uint64_t directory;
    uint32_t reserved48;
    uint32_t numPages;
    uint32_t length;
    uint32_t access;
    uint32_t key;
    uint8_t reserved68[12];
};
static_assert(sizeof(ZORUDFastRegisterWR) == sizeof(ZORUDSendWR));

struct ZORUDRecvWR {  // the SGEs follow
    uint64_t id;
    uint32_t numSGEs;
    uint32_t length;
};

enum ZORUDStatus : uint32_t {  // verbs
    ZORUD_STATUS_OK = 0,
    ZORUD_STATUS_LENGTH = 1,
    ZORUD_STATUS_OPERATION = 2,
    ZORUD_STATUS_PROTECTION = 4,
    ZORUD_STATUS_FLUSHED = 5,
    ZORUD_STATUS_BIND_ERROR = 6,
    ZORUD_STATUS_BAD_RESPONSE = 7,
    ZORUD_STATUS_INVALID_REQUEST = 9,
    ZORUD_STATUS_REMOTE_ACCESS = 10,
    ZORUD_STATUS_REMOTE_OPERATION = 11,
    ZORUD_STATUS_RETRY_EXCEEDED = 12,
    ZORUD_STATUS_NO_RECEIVE = 13,
    ZORUD_STATUS_TIMEOUT = 20,
    ZORUD_STATUS_GENERAL = 21,
};
inline constexpr uint32_t kZORUDCompletedReceive = 128;  // opcodes of completions
inline constexpr uint32_t kZORUDCompletedWrite = 129;    // a peer's write with immediate data

enum ZORUDCompletionFlag : uint32_t {
    ZORUD_COMPLETION_SOURCE = 0x1,
    ZORUD_COMPLETION_IMMEDIATE = 0x2,
    ZORUD_COMPLETION_INVALIDATED = 0x4,
};

struct ZORUDCompletion {
    uint64_t id;
    uint64_t qp;
    uint32_t opcode;
    uint32_t status;
    uint32_t length;
    uint32_t immediateOrKey;
    uint32_t sourceQP;
    uint32_t flags;
    uint32_t reserved[6];
};
static_assert(sizeof(ZORUDCompletion) == 64);

enum ZORUDEvent : uint32_t {  // verbs
    ZORUD_EVENT_REQUEST_ERROR = 2,
    ZORUD_EVENT_ACCESS_ERROR = 3,
    ZORUD_EVENT_ESTABLISHED = 4,
    ZORUD_EVENT_PORT_ACTIVE = 9,
    ZORUD_EVENT_PORT_ERROR = 10,
    ZORUD_EVENT_LAST_WQE = 16,
};
