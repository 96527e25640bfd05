/*
 * Maps error codes to constant texts through a table in the order of the enum's values. The plain
 * English text is the tail of the message string, so both functions return pointers into the same
 * literals and nothing is to be freed.
 */
#include "lib/http/httpError.h"

#include <cstddef>
#include <cstring>
#include <iterator>

#include "lib/log/log.h"

const char* Http_Err2MsgString(HttpError error) {
    static constexpr const char* kTexts[] = {
        "@&!*@*@(msg.http.success)Success",
        "@&!*@*@(msg.http.notinited)HTTP library not initialized",
        "@&!*@*@(msg.http.connect)HTTP connection error",
        "@&!*@*@(msg.http.fileNotFound)HTTP file not found error",
        "@&!*@*@(msg.http.inval)Invalid parameters",
        "@&!*@*@(msg.http.io)HTTP I/O failure after all retry attempts",
        "@&!*@*@(msg.http.asock)HTTP socket error",
        "@&!*@*@(msg.http.corruptData)Corrupt server response on connection",
        "@&!*@*@(msg.http.errorResponse)Server sent error response",
        "@&!*@*@(msg.http.ioTimeOut)HTTP I/O timed out",
        "@&!*@*@(msg.http.disconnected)HTTP connection disconnected",
        "@&!*@*@(msg.http.generic)HTTP error",
    };
    // A negative code becomes a huge index here, so the one comparison below catches it too.
    const auto index = static_cast<size_t>(error);
    if (index < std::size(kTexts)) {
        return kTexts[index];
    }
    Warning("%s: unknown error code: %d\n", __func__, int{error});
    return "@&!*@*@(msg.http.unknown)Unknown error";
}

// Every text, the one for unknown codes included, needs a ')' after its id, or strchr would return
// null.
const char* Http_Err2String(HttpError error) { return strchr(Http_Err2MsgString(error), ')') + 1; }
