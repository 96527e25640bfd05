// The handlers of the callback sets: what happens when a client writes a certain node.
//
// Each is served from the poll loop on the main thread, for the updates of one commit. Those of the
// request context wait while a request is being carried out (qev/vmdb/busyOp.h).
#pragma once

#include <span>

#include "lib/vmdb/vmdb.h"

// ---- For the life of the process ---------------------------------------------------------------

void QEVVmdbCbExecStateOvertakes(void*, std::span<const VmdbUpdate> updates);
void QEVVmdbCbVmQevExecState(void*, std::span<const VmdbUpdate> updates);
void QEVVmdbCbVmQevUpgradeJob(void*, std::span<const VmdbUpdate> updates);
void QEVVmdbCbVmQevRawCfgState(void*, std::span<const VmdbUpdate> updates);
void QEVVmdbCbVmQevCfgState(void*, std::span<const VmdbUpdate> updates);

// ---- While a machine is powered on -------------------------------------------------------------

// The machine goes before it could change its hardware: the next power-on does.
void QEVVmdbSettleHotPlug();

void QEVVmdbCbHotPlugCmd(void*, std::span<const VmdbUpdate> updates);
// A new machine runs, whatever a client asked of the last one.
void QEVVmdbForgetStun();
void QEVVmdbSnapshotCmd(void*, std::span<const VmdbUpdate> updates);
void QEVVmdbCbRollingTiers(void*, std::span<const VmdbUpdate> updates);
void QEVVmdbTestOnlyCmd(void*, std::span<const VmdbUpdate> updates);
void QEVVmdbCbGuestCmd(void*, std::span<const VmdbUpdate> updates);
void QEVVmdbCbUsbCmd(void*, std::span<const VmdbUpdate> updates);
void QEVVmdbCbVmQevRemDevConnectState(void*, std::span<const VmdbUpdate> updates);
void QEVVmdbCbVmQevGuestToolsInstallState(void*, std::span<const VmdbUpdate> updates);
void QEVVmdbCbSensorModeChanged(void*, std::span<const VmdbUpdate> updates);
void QEVVmdbCbOptMemTrimRate(void*, std::span<const VmdbUpdate> updates);
void QEVVmdbCbOptLogVmSample(void*, std::span<const VmdbUpdate> updates);
void QEVVmdbCbOptDisableAcceleration(void*, std::span<const VmdbUpdate> updates);
void QEVVmdbCbMessageBusTunnel(void*, std::span<const VmdbUpdate> updates);
void QEVVmdbCbLinkRootShare(void*, std::span<const VmdbUpdate> updates);
void QEVVmdbCbMapRootShare(void*, std::span<const VmdbUpdate> updates);
void QEVVmdbCbRedirectShellFolder(void*, std::span<const VmdbUpdate> updates);
void QEVVmdbCbUnityCmd(void*, std::span<const VmdbUpdate> updates);
void QEVVmdbCbShowUnityTaskbar(void*, std::span<const VmdbUpdate> updates);
void QEVVmdbCbGHIntegrationCmd(void*, std::span<const VmdbUpdate> updates);
