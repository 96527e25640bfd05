// The texts of a change tracker's results.
#include <cstring>
#include <iterator>

#include "lib/disklib/tracking/changeTracker.h"

namespace {

// By ChangeTrackerError.
constexpr const char* kMessages[] = {
    "@&!*@*@(msg.changetracker.OK)Change tracking encountered no errors",
    "@&!*@*@(msg.changetracker.ALREADYTRACKING)Change tracking is already active for this disk",
    "@&!*@*@(msg.changetracker.NOTRACKING)Change tracking is not active for this disk",
    "@&!*@*@(msg.changetracker.NOMEM)Not enough memory for change tracking",
    "@&!*@*@(msg.changetracker.MAPTOOBIG)The size of the track map exceeds the maximum limit",
    "@&!*@*@(msg.changetracker.INVALIDUUID)Nonmatching change UUID",
    "@&!*@*@(msg.changetracker.INVALIDEPOCH)Unknown change epoch",
    "@&!*@*@(msg.changetracker.PASTEND)Attempted to map past end of disk",
    "@&!*@*@(msg.changetracker.NOTOPEN)Could not open or create change tracking file",
    "@&!*@*@(msg.changetracker.IO)I/O error accessing change tracking file",
    "@&!*@*@(msg.changetracker.CTKUNLINK)Could not delete change tracking file",
    "@&!*@*@(msg.changetracker.INVALIDRANGE)Invalid change tracking range ",
    "@&!*@*@(msg.changetracker.INVSIGNATURE)Invalid signature in change tracking file",
    "@&!*@*@(msg.changetracker.UNKNOWNVERSION)Unknown change tracking version",
    "@&!*@*@(msg.changetracker.NEEDREINIT)Change tracking invalid or disk in use",
    "@&!*@*@(msg.changetracker.FILEEXISTS)Change tracking target file already exists",
    "@&!*@*@(msg.changetracker.RENAME)Could not rename change tracking file",
    "@&!*@*@(msg.changetracker.NOATTACH)Attach is not permitted",
    "@&!*@*@(msg.changetracker.NEEDRESIZE)Change tracking size mismatch on read only disk",
    "@&!*@*@(msg.changetracker.NOFILTER)ZULi tracking filter not available",
    "@&!*@*@(msg.changetracker.ERRFILTER)ZULi tracking filter failed",
    "@&!*@*@(msg.changetracker.LEGACYDISK)Change tracking not supported on this disk type",
    "@&!*@*@(msg.changetracker.INVALIDSIZE)Nonmatching disk size",
};

}  // namespace

// The enum's value is the index, so the table needs one entry for each code, in the enum's order.
// It ends at 22, CHANGETRACK_INVALIDSIZE; CHANGETRACK_INVALID, which is 23, and numbers above it
// get the fallback text.
const char* ChangeTracker_Err2MsgString(ChangeTrackerError error) {
    return error < std::size(kMessages) ? kMessages[error] : "Invalid change tracker error code";
}

const char* ChangeTracker_Err2String(ChangeTrackerError error) {
    const char* const message = ChangeTracker_Err2MsgString(error);
    // The key in front ends at the first closing parenthesis, and the English text starts one
    // character after it: code 5 gives "Nonmatching change UUID". The fallback text has no
    // parenthesis, so strchr would return null for it. The range check keeps it away from there,
    // and must stay the same as the one in ChangeTracker_Err2MsgString.
    return error < std::size(kMessages) ? strchr(message, ')') + 1 : message;
}
