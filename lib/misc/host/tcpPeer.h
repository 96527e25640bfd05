// Who is at the other end of a TCP connection.
//
// A port of the loopback interface is open to every user of the host. The host's table of sockets
// tells whose process has connected, so that a service without a password can be its user's alone.
#pragma once

enum class TcpPeer {
    Remote,    // the connection has come over a network
    Own,       // a process on this host, of the user who runs this one, or of root
    Stranger,  // a process on this host, of another user or of one who can't be told
};

// Of an accepted connection. Take it before anything that the peer has sent is acted on.
//
// In a user namespace, where ./run starts qev for an ordinary user, all other users look the same,
// so there root is a stranger, too. Whoever has closed the connection already is one as well: its
// bytes may still be there to read, but nobody knows their sender any more.
TcpPeer TcpPeer_Find(int socketFd);
