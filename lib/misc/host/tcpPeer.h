// Who is at the other end of a TCP connection.
//
// A port of the loopback interface is open to every user of the host, and so is any other port by
// way of the host's own addresses. The kernel tells whose process has connected, so that a service
// without a password can be its user's alone.
//
// Only a connection to a loopback address can be the user's own. To the host's other addresses, his
// processes also connect on behalf of others: the router of a NAT network does so for its guests.
// On the other hand, a host may be set up to forward its loopback addresses for its neighbours
// (route_localnet).
#pragma once

#include <sys/socket.h>

enum class TcpPeer {
    Remote,    // it has come over a network, or might have
    Own,       // at a loopback address, a process of the user who runs this one, or of root
    Stranger,  // a process on this host, of another user or of one who can't be told; or at a
               // loopback address anybody else
};

// Whether the address of a family of IP is one of the loopback interface's.
bool TcpPeer_IsLoopback(const sockaddr& address);

// Whether a process of this host listens there. Of all interfaces' address, whether one does so for
// the loopback interface.
bool TcpPeer_IsAwaited(const sockaddr& address);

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
