// The calls that the monitor makes into the process: user calls 301 to 389.
//
// A module serves a call by claiming its name (userCalls.def), in its own source at global scope:
//
//     USER_CALL(USERCALL_REGISTER_CHANNEL, UserCallVMLock::Held, RegisterChannel);
//
// A second claim of a call fails the link. Calls that nobody claims are logged once and answered
// with an untouched block.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <type_traits>

#include "vmcore/sharedArea.h"

// A virtual CPU's shared variable "userRpcBlock": the arguments of its call, and the results.
struct UserCallBlock {
    uint64_t reserved;  // the dispatcher's
    uint8_t arguments[4224];

    // A record of the call's own, which starts at offset 8.
    template <typename Arguments>
    Arguments* As() {
        static_assert(std::is_trivially_copyable_v<Arguments> && alignof(Arguments) <= 8 &&
                      sizeof(Arguments) <= sizeof arguments);
        return reinterpret_cast<Arguments*>(arguments);
    }
};
static_assert(offsetof(UserCallBlock, arguments) == 8 && sizeof(UserCallBlock) == 4232);
inline constexpr SharedPerVCPU<UserCallBlock> kSharedUserCallBlock{"userRpcBlock"};

// Runs on the thread of the virtual CPU that calls, which stays out of the guest meanwhile.
using UserCallHandler = void (*)(UserCallBlock* block);

enum class UserCallVMLock : int { Free = 0, Held = 1 };  // while the handler runs

struct UserCallEntry {
    UserCallHandler handler;
    UserCallVMLock vmLock;
};

inline constexpr int kFirstUserCall = 301;
inline constexpr int kLastUserCall = 389;

enum UserCallNumber : int {
#define USER_CALL_ROW(number, name) name = number,
#include "vmcore/userCalls.def"
#undef USER_CALL_ROW
};

// The claim of a call; null when there is none.
const UserCallEntry* UserCall_GetEntry(int number);

#define USER_CALL(name, vmLock, handler)                                 \
    static_assert(UserCallNumber::name >= kFirstUserCall);               \
    extern "C" {                                                         \
    extern const UserCallEntry claimOf##name;                            \
    [[gnu::used]] const UserCallEntry claimOf##name = {handler, vmLock}; \
    }                                                                    \
    static_assert(sizeof ::claimOf##name != 0)
