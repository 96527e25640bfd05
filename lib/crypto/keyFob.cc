// Key fobs, which this host doesn't have.
#include "lib/crypto/keyFob.h"

#include "lib/user/msgList.h"

std::unique_ptr<KeyFob> KeyFob_Lookup(std::string_view, MsgList* messages) {
    MsgList_Append(messages,
                   "@&!*@*@(msg.keyfob.notOnThisPlatform)Not available on this platform.");
    return nullptr;
}
