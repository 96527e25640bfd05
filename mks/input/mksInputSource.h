// Where input comes from: the host's keyboard and mouse, remote consoles, clients, the grab.
//
// Each source knows what it holds down. What reaches the guest is the sum of all sources, so a
// source that goes away releases its keys:
//
//     MKSInputSource* keys = MKSInputSource_Create(MKSInputSlot::AnyKeyboard);
//     MKSInputSource_SendKey(keys, usage, true, MKSAddRightAlt::No, MKS_INPUT_REMOTE);
//     ...
//     MKSInputSource_Destroy(keys);
//
// Any thread may call; calls for one source come one at a time, under a lock of its owner where
// several threads use it. Events are dropped while the MKS isn't powered on.
#pragma once

#include <cstdint>

#include "mks/input/mksInputState.h"

struct MKSInputSource {
    int32_t slot;
    MKSInputEvent pending;  // the state that the owner is building
};

enum class MKSInputSlot : int32_t {
    HostKeyboard = 0,
    HostMouse = 1,
    AutomationKeyboard = 2,
    AutomationPointer = 3,
    SingleKey = 4,  // a key with its modifiers
    GrabClick = 5,
    ClientPointer = 6,
    AnyKeyboard = 7,  // of 40 for remote consoles
    AnyPointer = 47,  // of 40 more
};

// Null when all places for remote consoles are taken. The slot decides between keys and pointer.
MKSInputSource* MKSInputSource_Create(MKSInputSlot slot);
// Releases what it holds down. Ignores null.
void MKSInputSource_Destroy(MKSInputSource* source);

// Sends the pending state, together with what other sources of the kind hold.
void MKSInputSource_Commit(MKSInputSource* source);

// Presses or releases a key. A press of a key that is held is its repetition. With a right Alt the
// key is pressed under AltGr, whatever the source holds.
enum class MKSAddRightAlt : bool { No, Yes };
void MKSInputSource_SendKey(MKSInputSource* source, uint32_t usage, bool down,
                            MKSAddRightAlt addRightAlt, uint32_t flags);

// Lets go of a key or button without an event: the guest learns it from the next event of any
// source of the same kind.
void MKSInputSource_Forget(MKSInputSource* source, uint32_t usage);

// What a mouse, tablet or pen reports.
struct MKSMouseReport {
    bool absolute = false;  // x and y are a position, else a movement
    int32_t x = 0;
    int32_t y = 0;
    uint16_t buttons = 0;  // that are held: bit 0 left, 1 right, 2 middle
    int8_t wheel = 0;      // positive away from the user
    int8_t pan = 0;
    int32_t pressure = 0;  // of a pen
    bool inRange = false;
    bool invert = false;
};
// A position is one of the guest's desktop with MKS_INPUT_DESKTOP, else of the host's window.
void MKSInputSource_SendPointer(MKSInputSource* source, const MKSMouseReport& report,
                                uint32_t flags);
