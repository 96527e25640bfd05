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
// so there root would be a stranger, too. But the host's tables tell users as whoever has opened
// them knows them: ./run opens them outside, and names their descriptors, first that for IPv4, in
// the environment as TCP_PEER_TABLES.
//
// Whoever has closed the connection already is a stranger: its bytes may still be there to read,
// but nobody knows their sender any more.
inline constexpr char TCP_PEER_TABLES[] = "ZORVAN_TCP_TABLES";
TcpPeer TcpPeer_Find(int socketFd);
