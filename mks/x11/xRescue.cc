#include "mks/x11/xRescue.h"

#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <ctime>

#include "mks/x11/xConnection.h"

namespace {

// As the X protocol numbers them. Each request begins with its number, a byte of its own, and its
// length in units of 4 bytes.
enum Request : uint8_t {
    CHANGE_KEYBOARD_CONTROL = 102,
    CHANGE_POINTER_CONTROL = 105,
    SET_MODIFIER_MAPPING = 118,
};
constexpr size_t kAnswerBytes = 32;  // of a reply, an event and an error alike
constexpr size_t kMaxBytes = 4 + 8 * 255;

// Written by one thread while it isn't ready; read when the process dies.
struct Prepared {
    std::atomic<bool> isReady = false;
    int socket = -1;
    size_t length = 0;
    std::array<uint8_t, kMaxBytes> bytes;

    void Append(const void* data, size_t size) {
        memcpy(&bytes[length], data, size);
        length += size;
    }
    template <typename Value>
    void Append(Value value) {
        Append(&value, sizeof value);
    }
    void AppendHeader(Request request, uint8_t detail, size_t size) {
        Append(static_cast<uint8_t>(request));
        Append(detail);
        Append(static_cast<uint16_t>(size / 4));
    }
};
Prepared controls[2];  // of the keyboard and the pointer
Prepared& repetition = controls[0];
Prepared& speed = controls[1];
Prepared modifierMap;  // the only request that is answered

// What the server tells all its clients waits here, and nobody reads it.
int GetQuietSocket() {
    const int socket = XConnection_GetSpareSocket();
    std::array<uint8_t, 1024> dropped;
    while (socket >= 0 && recv(socket, dropped.data(), dropped.size(), MSG_DONTWAIT) > 0) {
    }
    return socket;
}

int64_t GetMilliseconds() {
    timespec now;
    clock_gettime(CLOCK_MONOTONIC, &now);
    return now.tv_sec * 1000 + now.tv_nsec / 1'000'000;
}

bool Wait(int socket, short events, int64_t end) {
    pollfd poller = {.fd = socket, .events = events, .revents = 0};
    const int64_t left = end - GetMilliseconds();
    return left > 0 && poll(&poller, 1, static_cast<int>(left)) > 0;
}

bool Send(const Prepared& request, int64_t end) {
    return Wait(request.socket, POLLOUT, end) &&
           send(request.socket, request.bytes.data(), request.length,
                MSG_NOSIGNAL | MSG_DONTWAIT) == static_cast<ssize_t>(request.length);
}

// Whether the server asks to try again later.
bool IsRefused(int socket, int64_t end) {
    enum AnswerType : uint8_t { ERROR = 0, REPLY = 1 };
    std::array<uint8_t, kAnswerBytes> answer;
    do {
        for (size_t length = 0; length < answer.size();) {
            const ssize_t size =
                Wait(socket, POLLIN, end)
                    ? recv(socket, &answer[length], answer.size() - length, MSG_DONTWAIT)
                    : 0;
            if (size <= 0) {
                return false;
            }
            length += static_cast<size_t>(size);
        }
    } while (answer[0] != REPLY && answer[0] != ERROR);
    return answer[0] == REPLY && answer[1] == MappingBusy;
}

}  // namespace

void XRescue_PrepareKeyboard(const XModifierKeymap* modifiers, bool repeatsKeys) {
    XRescue_ForgetKeyboard();
    const int socket = GetQuietSocket();
    if (socket < 0) {
        return;
    }
    if (repeatsKeys) {
        repetition.socket = socket;
        repetition.length = 0;
        repetition.AppendHeader(CHANGE_KEYBOARD_CONTROL, 0, 12);
        repetition.Append(uint32_t{KBAutoRepeatMode});
        repetition.Append(uint32_t{AutoRepeatModeOn});
        repetition.isReady = true;
    }
    if (modifiers != nullptr) {
        const auto perModifier = static_cast<uint8_t>(modifiers->max_keypermod);
        const size_t size = size_t{8} * perModifier;
        modifierMap.socket = socket;
        modifierMap.length = 0;
        modifierMap.AppendHeader(SET_MODIFIER_MAPPING, perModifier, 4 + size);
        modifierMap.Append(modifiers->modifiermap, size);
        modifierMap.isReady = true;
    }
}

void XRescue_ForgetKeyboard() { repetition.isReady = modifierMap.isReady = false; }

void XRescue_PreparePointer(const std::optional<XPointerSpeed>& wanted) {
    speed.isReady = false;
    speed.socket = wanted ? GetQuietSocket() : -1;
    if (speed.socket >= 0) {
        speed.length = 0;
        speed.AppendHeader(CHANGE_POINTER_CONTROL, 0, 12);
        speed.Append(static_cast<int16_t>(wanted->numerator));
        speed.Append(static_cast<int16_t>(wanted->denominator));
        speed.Append(static_cast<int16_t>(wanted->threshold));
        speed.Append(std::array<uint8_t, 2>{1, 1});  // both count
        speed.isReady = true;
    }
}

void XRescue_Run() {
    constexpr int64_t kPatienceMs = 2000;
    constexpr useconds_t kPauseUs = 20'000;
    const int64_t end = GetMilliseconds() + kPatienceMs;
    for (Prepared& control : controls) {
        if (control.isReady.exchange(false)) {
            (void)Send(control, end);
        }
    }
    if (modifierMap.isReady.exchange(false)) {
        while (Send(modifierMap, end) && IsRefused(modifierMap.socket, end)) {
            usleep(kPauseUs);
        }
    }
}
