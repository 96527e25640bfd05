// Dictionaries until they are built: nothing can be loaded, so nothing is found.
#include "lib/dict/dictionary.h"

#include "qev/pending/pending.h"

PENDING DictionaryPtr Dictionary_Create() { return nullptr; }
PENDING void Dictionary_Free(Dictionary*) {}
PENDING DictionaryValue Dictionary_Get(Dictionary*, const DictionaryValue& defaultValue,
                                       const std::string&) {
    return defaultValue;
}
PENDING bool Dictionary_LoadMsgs(Dictionary*, const char*, MsgList*) {
    LOG_PENDING_ONCE();
    return false;
}
PENDING bool Dictionary_LoadUTF8(Dictionary*, const char*, MsgList*) {
    LOG_PENDING_ONCE();
    return false;
}
PENDING bool Dictionary_Append(Dictionary*, const char*, MsgList*) {
    LOG_PENDING_ONCE();
    return false;
}
