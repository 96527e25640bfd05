// Questions to the user, and who may answer them.
//
// Whoever asks (MsgQuestion and Msg_Hint in lib/user/msg.h) waits for the answer, while the poll
// loop keeps serving the management clients. The first answer counts:
//
//     any button              from the terminal with "gui.shellMsg", or from any management client
//     that of the start       when the machine only restarts, as for a hot plug, and asks again
//     "Cancel" or the default for a power-off, which can't wait for the user (VUIEnd)
//     the default one         for a suspend or a reset; when the client has left that has caused the
//                             question (VUIClientRequest); when nobody is there to answer it; when
//                             clients take too long ("vui.timeout")
//
// News, which need no decision, are waited for only where the machine doesn't start or dies, and a
// client is connected that is a user interface. All others go to the log, and stay for clients to
// read. On the terminal, nobody waits for news.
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

    bool IsThere() const { return isThere_(); }

  private:
    const std::function<bool()> isThere_;
    const VUIClientRequest* const outer_;
};
// For requests through the tree database, which don't tell their client.
bool VUI_HasTreeClient();

// For a question that the machine needn't wait for. While one lives, the thread has given up the VM
// lock and the default device lock. On the main thread, its questions and hints leave the guest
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

// Publishes the machine's configuration again.
void VUIPublishConfig();
