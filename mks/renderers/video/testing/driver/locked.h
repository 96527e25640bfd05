// Video libraries pass calls on to their drivers from any thread, several at once. The functions of
// the test drivers share records, so all of them take the same lock.
#pragma once

#include <mutex>

inline std::mutex driverLock;

template <auto kFunction>
struct Locked;

template <typename Result, typename... Args, Result (*kFunction)(Args...)>
struct Locked<kFunction> {
    static Result Call(Args... args) {
        const std::scoped_lock lock(driverLock);
        return kFunction(args...);
    }
};

// What a driver's table names in place of the function.
template <auto kFunction>
constexpr auto* kLocked = Locked<kFunction>::Call;
