// A client sees the machine's screen, and types and points there.
#include "lib/config/configDB.h"
#include "lib/log/log.h"
#include "management/automation/guestCommands.h"
#include "mks/input/mksInputState.h"
#include "mks/input/mksKeyboard.h"
#include "mks/input/mksMouse.h"
#include "mks/main/mks.h"
#include "mks/main/mksLocks.h"
#include "mks/main/mksScreenShotMgr.h"

namespace {

bool MayUseConsole() { return ConfigDB_GetBool(false, "qev.allowMKSCommands"); }

// ---- The screen --------------------------------------------------------------------------------

constexpr size_t kCaptureSize = 63;

// The size of what is in front of the picture, and the picture; both are 0 without one.
void VMAutomationCaptureScreenReply(VMAutomationCommand* command, JolError error,
                                    std::span<const uint8_t> picture) {
    constexpr int32_t kPictureOffset = kJolHeaderSize + 8;
    std::vector<uint8_t> body;
    JolMsg_Append<int32_t>(&body, picture.empty() ? 0 : 1);
    JolMsg_Append<int32_t>(&body, picture.empty() ? 0 : kPictureOffset);
    body.insert(body.end(), picture.begin(), picture.end());
    VMAutomation_SendResponse(command, error, body);
}

struct CaptureRequest {
    int32_t format;
    int32_t maxSize;  // -1: any
};
JolError ParseCapture(const VMAutomationCommand& command, CaptureRequest* request) {
    constexpr int32_t kFirstFormat = 1;
    constexpr int32_t kLastFormat = 2;
    JolCursor body;
    if (const JolError error = JolMsg_ParseRequest(command.message, kCaptureSize, &body);
        error != JOL_OK) {
        return error;
    }
    request->format = JolMsg_Read<int32_t>(&body);
    request->maxSize = JolMsg_Read<int32_t>(&body);
    return request->format < kFirstFormat || request->format > kLastFormat
               ? JOL_E_SCREEN_CAPTURE_BAD_FORMAT
               : JOL_OK;
}

void VMAutomationCaptureProcess(uint64_t id, const std::vector<uint8_t>& picture) {
    VMAutomationCommand* const command = VMAutomationFindCommand(id);
    CaptureRequest request;
    if (command == nullptr || ParseCapture(*command, &request) != JOL_OK) {
        return;
    }
    if (picture.empty()) {
        VMAutomationCaptureScreenReply(command, JOL_E_SCREEN_CAPTURE_ERROR, {});
    } else if (request.maxSize >= 0 && picture.size() > static_cast<size_t>(request.maxSize)) {
        VMAutomationCaptureScreenReply(command, JOL_E_SCREEN_CAPTURE_LARGE_DATA, {});
    } else {
        VMAutomationCaptureScreenReply(command, JOL_OK, picture);
    }
}

// On the thread that makes frames.
void VMAutomationCaptureScreenCallback(void* data, const std::vector<MKSScreenShot>& shots) {
    VMAutomation_QueueOnMainThread(
        [id = VMAutomation_FromData(data),
         picture = shots.empty() ? std::vector<uint8_t>() : shots.front().png] {
            VMAutomationCaptureProcess(id, picture);
        });
}

// Without the right to the console the guest's tools must know the client's user.
JolError CaptureScreen(VMAutomationCommand* command, JolCursor*) {
    if (!MayUseConsole()) {
        return VMAutomation_ForwardWithLogin(command);
    }
    VMAutomation_CaptureScreen(command);
    return JOL_OK;
}

// What a client presses can stay down from one command to the next, but not without the client.
void NoteInput(const VMAutomationCommand& command) {
    if (command.connection != nullptr) {
        command.connection->hasSentInput = true;
    }
}

// ---- Keys --------------------------------------------------------------------------------------

constexpr size_t kKeysSize = 75;

void SendKey(uint32_t scancode, bool down) {
    const MKSLockScope lock;
    MKSInput_InjectKey(scancode, down, MKS_INPUT_AUTOMATION);
}

void TypeKey(uint32_t flags, uint32_t scancode) {
    enum KeyFlag : uint32_t { PRESS = 0x01, RELEASE = 0x02 };
    constexpr std::pair<uint32_t, uint32_t> kModifiers[] = {{0x04, 29}, {0x08, 42}, {0x10, 56}};
    const auto holdModifiers = [&](bool down) {
        for (const auto& [flag, modifier] : kModifiers) {
            if ((flags & flag) != 0) {
                SendKey(modifier, down);
            }
        }
    };
    holdModifiers(true);
    if (scancode != 0 && (flags & PRESS) != 0) {
        SendKey(scancode, true);
    }
    if (scancode != 0 && (flags & RELEASE) != 0) {
        SendKey(scancode, false);
    }
    holdModifiers(false);
}

JolError VMAutomation_SendKeyEvents(VMAutomationCommand* command, JolCursor* body) {
    constexpr int32_t kScancodes = 1;
    constexpr size_t kEventSize = 20;
    if (!MayUseConsole()) {
        Log("%s() disallowing command %d; qev.allowMKSCommands isn't set\n", __func__,
            command->request.command);
        return JOL_E_HOST_USER_PERMISSIONS;
    }
    const auto format = JolMsg_Read<int32_t>(body);
    JolMsg_ReadBytes(body, 12);
    const auto count = JolMsg_Read<int32_t>(body);
    JolMsg_ReadBytes(body, JolMsg_Read<uint32_t>(body));
    if (body->error != JOL_OK) {
        return body->error;
    }
    if (format != kScancodes) {
        return JOL_E_NOT_SUPPORTED;
    }
    if (count < 0) {
        return JOL_E_INVALID_ARG;
    }
    JolCursor events = {.rest = JolMsg_ReadBytes(body, static_cast<size_t>(count) * kEventSize)};
    if (body->error != JOL_OK) {
        return body->error;
    }
    NoteInput(*command);
    for (int32_t i = 0; i < count; ++i) {
        const auto flags = JolMsg_Read<uint32_t>(&events);
        const auto scancode = JolMsg_Read<uint32_t>(&events);
        JolMsg_ReadBytes(&events, kEventSize - 8);
        TypeKey(flags, scancode);
    }
    return JOL_OK;
}

// ---- The pointer -------------------------------------------------------------------------------

constexpr size_t kMouseSize = 61;

JolError VMAutomation_SendMouseEvents(VMAutomationCommand* command, JolCursor* body) {
    enum Button : uint16_t { FIRST = 0x01, SECOND = 0x02, THIRD = 0x04, WHEEL = 0x08, BACK = 0x10 };
    constexpr int32_t kRelative = 0x2;
    const auto x = JolMsg_Read<int16_t>(body);
    const auto y = JolMsg_Read<int16_t>(body);
    const auto buttons = JolMsg_Read<uint16_t>(body);
    const auto options = JolMsg_Read<int32_t>(body);
    if (VMAutomation_QEVIsShuttingDown()) {
        return JOL_E_VM_NOT_RUNNING;
    }
    MKSMouseReport report = {.absolute = (options & kRelative) == 0, .x = x, .y = y};
    report.buttons =
        static_cast<uint16_t>(((buttons & FIRST) != 0 ? 1 : 0) | ((buttons & SECOND) != 0 ? 4 : 0) |
                              ((buttons & THIRD) != 0 ? 2 : 0));
    report.wheel = (buttons & WHEEL) != 0 ? 1 : (buttons & BACK) != 0 ? -1 : 0;
    NoteInput(*command);
    const MKSLockScope lock;
    MKSInput_InjectPointer(report, MKSPointerUnits::Pixels);
    return JOL_OK;
}

constexpr VMAutomationHandler kHandlers[] = {
    {JOL_COMMAND_CAPTURE_SCREEN, kJolHeaderSize, CaptureScreen},
    {JOL_COMMAND_KEYSTROKES, kKeysSize, VMAutomation_SendKeyEvents,
     VMAutomationAnswer::ByDispatcher},
    {JOL_COMMAND_MOUSE_EVENTS, kMouseSize, VMAutomation_SendMouseEvents,
     VMAutomationAnswer::ByDispatcher},
};

}  // namespace

const VMAutomationHandlers vmAutomationConsoleHandlers = kHandlers;

void VMAutomation_ReleaseInput() {
    if (mks.poweredOn) {
        const MKSLockScope lock;
        MKSInput_ReleaseInjected();
    }
}

void VMAutomation_CaptureScreen(VMAutomationCommand* command) {
    CaptureRequest request;
    JolError error = ParseCapture(*command, &request);
    if (error == JOL_OK &&
        !MKSScreenShotMgr_Queue(MKSScreenShotOf::Desktop, VMAutomationCaptureScreenCallback,
                                VMAutomation_ToData(command->id))) {
        error = JOL_E_SCREEN_CAPTURE_ERROR;
    }
    if (error != JOL_OK) {
        VMAutomationCaptureScreenReply(command, error, {});
    }
}
