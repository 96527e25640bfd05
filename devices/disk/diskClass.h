// Between the two halves of the management module "Disk": diskClass.cc has its fields and settings,
// diskClassJobs.cc the operations that take time. Main thread.
#pragma once

#include <optional>
#include <string>

#include "devices/disk/diskInt.h"
#include "lib/user/msgList.h"
#include "qev/zorad/zoradRequest.h"
#include "zorad/modules/Disk.h"

using DiskClassText = const std::optional<std::string>&;  // an operation's argument

enum class DiskClassKind { Disk, CDROM, Passthrough, Absent };
// Empty, with a message, for a name that no device can have.
std::optional<DiskClassKind> DiskClassFind(DiskClassText label, MsgList* messages);
// False, with a message, for anything but a hard disk that the machine has.
bool DiskClassFindDisk(DiskClassText label, MsgList* messages);
// Writes the machine's file and publishes what has changed.
void DiskClassSaveSettings();

// Operations.
void DiskClassSetSharing(Device*, const ZoradRequest&, DiskClassText label, DiskFields::Sharing);
void DiskClassSetPolicy(Device*, const ZoradRequest&, DiskClassText label, DiskClassText policy);
void DiskClassExtend(Device*, const ZoradRequest&, DiskClassText label, int64_t newSectors);
void DiskClassSetMetadata(Device*, const ZoradRequest&, DiskClassText label, DiskClassText key,
                          DiskClassText value);
void DiskClassPromote(Device*, const ZoradRequest&, DiskClassText label, int32_t offset,
                      int32_t numLinks);
bool DiskClassPromoteCancel(Device*);
void DiskClassBranch(Device*, const ZoradRequest&, DiskClassText label);
bool DiskClassBranchCancel(Device*);
void DiskClassWipe(Device*, const ZoradRequest&, int64_t timeoutS);
void DiskClassWipeCancel(Device*, const ZoradRequest&);
void DiskClassShrink(Device*, const ZoradRequest&);
void DiskClassShrinkDisk(Device*, const ZoradRequest&, DiskClassText label);
void DiskClassShrinkCancel(Device*, const ZoradRequest&);
