// Tells a web browser's requests from what other programs and people say first on a connection.
//
// A web page can have its reader's browser send requests to any port of his host. The browser is
// his own process, so tcpPeer.h lets it in. The page chooses the path, and the method too once its
// own name leads to this host: any word of letters, digits and !#$%&'*+-.^_`|~, which can be a
// command for a shell or a packet for a debugger. It can also have the browser call another one by
// WebRTC, whose first message has a word of the page's choice, and goes to any port, too. So a port
// at which text is acted on looks at it first.
#pragma once

#include <cstddef>
#include <string_view>

enum class WebRequest {
    Yes,
    Possible,  // the start of one, or of something else
    No,
};

// A request that doesn't fit into one segment of TCP comes in pieces of at least this size. Others
// seldom say so much in a form that a request has, too. "echo /9j/4AAQ… | base64 -d" does, until
// the second blank, so look at all that has come.
inline constexpr size_t kMostOfPossibleWebRequest = 1024;

// `start` is all that has come on the connection. Beyond that size it doesn't stay "Possible".
// "Yes" comes with the end of the first line, or before a call's first word, so whoever has passed
// the start on has passed on nothing that a shell would carry out.
WebRequest WebRequest_Judge(std::string_view start);
