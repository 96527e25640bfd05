// What the files of the MKS in the tree database share. Relative paths start at "mks/" of the
// machine's state. On the MKS thread under the MKS lock, unless said otherwise.
#pragma once

#include <memory>
#include <span>
#include <string>
#include <vector>

#include "lib/vmdb/vmdb.h"
#include "mks/input/mksInputSource.h"

// A new context at "mks/". Null on failure, which is logged. Any thread.
std::unique_ptr<VmdbCtx> MKSVmdb_AllocCtx();

// Has the callback run on the MKS thread, without a lock, until the machine is powered off.
VmdbError MKSVmdb_Watch(const char* path, uint32_t flags, VmdbCallbackFn callback);
void MKSVmdb_Unwatch(const char* path, VmdbCallbackFn callback);
// The usual callback: `handle` gets a new context, with the MKS lock held, and its failure is
// logged.
void MKSVmdb_Handle(const char* name, VmdbError (*handle)(VmdbCtx*));

// The elements of the array at `path`, which ends in "#", in the order of their names.
std::vector<std::string> MKSVmdb_ListElements(VmdbCtx* context, const std::string& path);

// Without a user interface's wish for it, its own grab isn't for the guest.
bool MKSVmdb_IsUnityGrabWanted();
// The pointer of the guest's windows on the host's desktop; null while they haven't got the grab.
MKSInputSource* MKSVmdb_GetUnityMouse();

// mksVmdbCmd.cc: carries out the commands at "cmd/##/op".
void MKSVmdbCbCmd(void*, std::span<const VmdbUpdate> updates);
void MKSVmdbCmd_RunWaiting();  // those that were there before the machine was powered on

// mksKeyBindingMgr.cc: the user's hotkey or preferences have changed.
void MKSKeyBindingMgrRebuild();
void MKSKeyBindingMgrUpdateDelayableMods();

// swbvmdb.cc and swbvmdbLegacy.cc.
VmdbError SWBVmdb_PowerOn();
void SWBVmdb_PowerOff();
void SWBVmdb_NotifyUINotPresent();
VmdbError SWBVmdbLegacy_PowerOn();
void SWBVmdbLegacy_PowerOff();
// The context is at the command's element. Takes the GL lock: the MKS lock isn't held.
VmdbError SWBVmdbLegacy_CmdSetScale(VmdbCtx* context);
