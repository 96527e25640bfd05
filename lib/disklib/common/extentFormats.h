// The tables of all formats, for the choice by kind.
#pragma once

#include "lib/disklib/extent.h"

extern const DiskExtentInterface sparseExtentInterface;
extern const DiskExtentInterface flatExtentInterface;
extern const DiskExtentInterface klfsExtentInterface;
extern const DiskExtentInterface zeroExtentInterface;
extern const DiskExtentInterface vpcSparseExtentInterface;
extern const DiskExtentInterface vpcFlatExtentInterface;
extern const DiskExtentInterface vhdxExtentInterface;
extern const DiskExtentInterface nbdExtentInterface;
extern const DiskExtentInterface backupExtentInterface;
extern const DiskExtentInterface clusterExtentInterface;  // for all that only a cluster has
