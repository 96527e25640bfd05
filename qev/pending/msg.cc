// User messages: they go to the log.
#include "lib/user/msg.h"
#include "qev/pending/pending.h"

PENDING void Msg_AppendMsgList(const MsgList& list) { MsgList_Log(list); }
