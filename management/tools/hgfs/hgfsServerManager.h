// The file server of the running machine, which the guest reaches over two channels.
//
//     hgfsServerManager.cc   power, and switching the server on and off
//     sharePolicy.h          which folders there are
//     shareSettings.h        changing them
//     hgfsChannel.h          the guest's requests: guest RPC, and datagrams with guest memory
//     lib/hgfsServer         the server itself
//
// Settings of the machine's file, besides the folders (shareSettings.h):
//
//     isolation.tools.hgfs.disable            TRUE unless the guest may have shared folders
//     isolation.tools.hgfs.channel.backdoor   and .vmci: FALSE closes a channel
//     isolation.tools.hgfs.shareAllHostDrives.enable   a folder without a path is the whole host
//     hgfs.alwaysUseHostTime                  the guest's own file times don't count
//     hgfs.fdCache.maxNodes                   descriptors that are kept open for the guest (30)
//     tools.hgfs.volumeInfoType               "min" or "max": which volume stands for all
#pragma once

// Switches the server on or off. False when that fails, without a machine, and when the
// installation's global settings don't allow it. Main thread.
bool HgfsServerManager_ChangeState(bool enable);
