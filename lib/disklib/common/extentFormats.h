// The tables of all formats, for the choice by kind.
#pragma once

#include "lib/disklib/extent.h"

extern const DiskExtentInterface sparseExtentInterface;
extern const DiskExtentInterface flatExtentInterface;
extern const DiskExtentInterface klfsExtentInterface;
extern const DiskExtentInterface zeroExtentInterface;
