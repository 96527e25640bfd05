// The user interface behind the message layer: management clients that are connected.
//
// The process has no windows of its own. Messages become dialogs that every client sees and any
// client may answer; whoever asks waits for the answer while the poll loop keeps serving the
// clients. News, which need no decision, are waited for only while a client is connected that is a
// user interface. Where nobody is connected, messages go to the log and questions take their
// default answer. "gui.shellMsg" leaves messages to the terminal instead, and with it clients see
// and may answer only what somebody waits for.
//
// Any thread may call, unless a call says otherwise.
#pragma once

#include <functional>
#include <optional>
#include <string>

#include "qev/main/device/lockPause.h"

// Nobody is there to see a message or, with `dialog`, to answer one.
bool VUINoConnection(bool dialog);

enum class VUIReplySource {
    Client,   // a client of the control server, which has noted the answer itself
    Process,  // anything else: the control server is told
};
// Answers a dialog: whoever waits for it gets the index of a button. The clients are told even when
// nobody waits; false then.
bool VUIDialogReply(int id, int answer, VUIReplySource source);

// Questions give way to what would have to wait for their answers: a power-off, for which they take
// the answer that cancels, and a suspend or a reset, for which they take the default one, since the
// guest goes on later. News stay to be read, but hold nobody up.
enum class VUIEnd { PowerOff, Suspend };
// Ends those that are open. A power-off that the machine has begun ends later ones, too.
void VUI_EndQuestions(VUIEnd end);
// Such a request on its way to the main loop, which questions could keep from it. Ends those that
// are open, and later ones while it lives.
class VUIUrgentRequest {
  public:
    explicit VUIUrgentRequest(VUIEnd end);
    ~VUIUrgentRequest();
    VUIUrgentRequest(const VUIUrgentRequest&) = delete;
    VUIUrgentRequest& operator=(const VUIUrgentRequest&) = delete;

  private:
    const VUIEnd end_;
};
// Questions are being cancelled for a power-off: nobody has chosen that answer.
bool VUI_IsEndingForPowerOff();

// While one lives, the thread carries out what a client has asked for, or something else that may
// be over before the user answers. Its questions on the terminal are withdrawn with their default
// answer when `isThere` says that the client has left, or that nobody needs an answer any more.
// Until then they wait also where nobody is at the terminal, as in the background: a client may
// answer them. All others take their default answer there.
class VUIClientRequest {
  public:
    explicit VUIClientRequest(std::function<bool()> isThere);
    ~VUIClientRequest();
    VUIClientRequest(const VUIClientRequest&) = delete;
    VUIClientRequest& operator=(const VUIClientRequest&) = delete;

    // Of the thread's innermost one; both are false without one.
    static bool IsClientThere();
    static bool HasClientLeft();

  private:
    const std::function<bool()> isThere_;
    const VUIClientRequest* const outer_;
};
// For requests through the tree database, which don't tell their client.
bool VUI_HasTreeClient();

// For a question that the machine needn't wait for. While one lives, the thread has given up the VM
// lock and the default device lock. On the main thread, its next question or hint leaves the guest
// running, with its network and disks; other clients' requests wait all the same. Another thread's
// question pauses the guest, but the main thread goes on. Only for whoever has given up the locks
// of single devices, and looks again afterwards what the guest has done meanwhile.
class VUIGuestGoesOn {
  public:
    VUIGuestGoesOn();
    ~VUIGuestGoesOn();
    VUIGuestGoesOn(const VUIGuestGoesOn&) = delete;
    VUIGuestGoesOn& operator=(const VUIGuestGoesOn&) = delete;

  private:
    std::optional<DeviceLockPause> deviceLock_, vmLock_;  // the last is taken again first
};

// --- Status messages: lines that clients show as long as something lasts. Main thread. ---

// `message` is a message string (lib/user/msg.h). Returns the number for the other two calls,
// which is never 0. Only 20 can be replaced and removed; further ones stay with the clients.
int VUI_AddStatusMessage(const char* message, ...) __attribute__((format(printf, 1, 2)));
void VUI_ReplaceStatusMessage(int id, const char* message, ...)
    __attribute__((format(printf, 2, 3)));
void VUI_RemoveStatusMessage(int id);

// --- What clients see and ask ---

// Connects or disconnects a device of the running machine. Main thread.
void VUIConnectDevice(const std::string& name, bool connect);
// Publishes the machine's configuration again.
void VUIPublishConfig();
// Publishes whether the guest's tools are current (a version status of the tools module) and
// whether they can be installed, unless "tools.statusMsgs.disable" is set.
void QEV_PublishToolsVersionStatus(bool installable, int status);
