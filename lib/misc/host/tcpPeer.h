// Who is at the other end of a TCP connection.
//
// A port of the loopback interface is open to every user of the host, and so is any other port by
// way of the host's own addresses. The kernel tells whose process has connected, so that a service
// without a password can be its user's alone.
#pragma once

enum class TcpPeer {
    Remote,    // the connection has come over a network
    Own,       // a process on this host, of the user who runs this one, or of root
    Stranger,  // a process on this host, of another user or of one who can't be told
};

// Of an accepted connection. Take it before anything that the peer has sent is acted on. Any
// thread; however many sockets the host has, it doesn't wait.
//
// In a user namespace, where ./run starts qev for an ordinary user, all other users look the same,
// so there root would be a stranger, too. But the kernel tells users as whoever has opened the
// socket for its answers knows them: ./run opens one outside, and names its descriptor in the
// environment as TCP_PEER_INQUIRIES.
//
// Whoever has closed the connection already is a stranger: its bytes may still be there to read,
// but nobody knows their sender any more.
inline constexpr char TCP_PEER_INQUIRIES[] = "ZORVAN_TCP_INQUIRIES";
TcpPeer TcpPeer_Find(int socketFd);
