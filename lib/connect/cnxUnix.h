// How processes of this host find a virtual machine's process and pass connections to it.
//
//     /var/run/zorvan/                   root's, 0755
//         1000/                          the user's, 0700
//             123456789_4711/            host uptime at the start in microseconds, process id
//                 qev-vmdb-fd            a listener's socket, by service name
//                 configFile             link to the configuration file
//         0123...cdef                    link to the process directory; named after the MD5 of the
//         0123...cdef.1                  configuration file's path
//
// A process that starts while another one still serves the same configuration uses the second link
// (variant 1) and moves over to the first later.
//
// Who connects to a listener first gets the 4 bytes of its process id, then sends one byte with the
// descriptor to pass, and then six strings with a NUL each, to the end of the stream: user,
// address, "SSL" or "", "PROXY" or "", an auxiliary and an extra text.
//
// The program runs set-uid root: what lies below a user's directory is reached by descriptors of
// the directories, never by a path that the user could redirect.
//
// Failures are logged. Any thread may call.
#pragma once

#include <memory>
#include <string>

#include "lib/file/fileLock.h"

// The process directory exists while it has users. Each successful Init needs an Exit.
[[nodiscard]] bool CnxUnix_InitSocketDir();
bool CnxUnix_ExitSocketDir();

enum class CnxConfigFile { Claim, Release };
// Makes this process the one that serves the configuration, or gives that up. False when another
// live process that listens on `service` is.
[[nodiscard]] bool CnxUnix_UseConfigFile(const std::string& configPath, CnxConfigFile use,
                                         const std::string& service, int variant);
// Renames the link if one of the two is this process's.
[[nodiscard]] bool Cnx_SwitchLink(const std::string& configPath, int fromVariant, int toVariant);
// Makes or removes "configFile" in the directory of the process that serves the configuration.
bool CnxUnix_SetConfigFileLink(const std::string& configPath, bool create);

// The link's path; empty on failure.
std::string CnxUnix_HashCfg(const std::string& configPath, int variant);

// The lock that keeps daemons which start a machine apart. Null when the time ran out.
[[nodiscard]] std::unique_ptr<FileLockToken> CnxUnix_LockConfig(const std::string& configPath,
                                                                unsigned timeoutSeconds);
bool CnxUnix_UnlockConfig(const std::string& configPath, std::unique_ptr<FileLockToken> token);

// Connects to a listener of the process that serves the configuration; `socketName` is that of the
// file, as "mks-fd". The descriptor doesn't block and is the caller's; -1 when nobody is there, -2
// for other failures.
int CnxUnix_ConnectSocket(const std::string& configPath, const std::string& socketName,
                          int variant = 0);
// The same, and waits until the process is ready for a descriptor. -2 on failure.
int CnxUnix_ConnectToPath(const std::string& configPath, const std::string& socketName, int variant,
                          int timeoutSeconds);

// What is told about a passed descriptor. The user is this process's own.
struct CnxPeerInfo {
    std::string address = "local";
    bool isSSL = false;
    bool isProxy = false;
    std::string aux;
    std::string extra;
};
// Passes a descriptor over a connected socket, which the caller then closes: that ends the
// information. The caller keeps its own copy of the descriptor. Blocks while the receiver is busy,
// for 40 seconds at most.
[[nodiscard]] bool CnxUnix_PassFD(int socketFd, int fd, const CnxPeerInfo& info);

// Two connected stream sockets that don't block. False, and -1 for both, on failure.
[[nodiscard]] bool CnxUnix_SocketPair(int* first, int* second);
