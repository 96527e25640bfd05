// The conversation with the machine's user interface, which shows the host's windows, over a socket
// of its own (mksControlSocket.h). Under the MKS lock. Messages are dropped while none is
// connected.
#pragma once

#include <cstdint>
#include <span>

struct MKSScreenLimits;

void MKSControlMgr_SendGrabState();
void MKSControlMgr_SendMsg(uint32_t channel, uint32_t value, uint32_t value2,
                           std::span<const uint8_t> data);
void MKSControlMgr_SendData(uint32_t type, std::span<const uint8_t> data);
void MKSControlMgr_NotifySVGALimits(const MKSScreenLimits& limits);
// Remote consoles come and go, by their ids (mksRemoteMgr.h).
void MKSControlMgr_NotifyVNCConnectionAdded(uint64_t consoleId);
void MKSControlMgr_NotifyVNCConnectionRemoved(uint64_t consoleId);
