// What happens to input before it reaches the guest: the filters, in the order in which they run.
//
// A filter gets one event, may change it, and may add events to follow it
// (MKSInputState_AppendFollowUp). It answers whether the event is kept. On the MKS thread, with
// "mksInputLock" held, which guards the filters' own state.
#pragma once

#include "mks/input/mksInputState.h"

bool MKSGamingMouse_SanitizerFilter(MKSInputEvent* event, MKSInputFollowUps* followUps);
bool MKSCursorPosition_Filter(MKSInputEvent* event, MKSInputFollowUps* followUps);
bool MKSGamingMouse_Filter(MKSInputEvent* event, MKSInputFollowUps* followUps);
bool MKSQuote_Filter(MKSInputEvent* event, MKSInputFollowUps* followUps);
bool MKSHardUngrab_Filter(MKSInputEvent* event, MKSInputFollowUps* followUps);
bool MKSRemapper_Filter(MKSInputEvent* event, MKSInputFollowUps* followUps);
bool MKSKeyDelayer_DelayerFilter(MKSInputEvent* event, MKSInputFollowUps* followUps);
bool MKSOneToOneMapper_Filter(MKSInputEvent* event, MKSInputFollowUps* followUps);
bool MKSKeyDelayer_EaterFilter(MKSInputEvent* event, MKSInputFollowUps* followUps);
bool MKSHostCursor_Filter(MKSInputEvent* event, MKSInputFollowUps* followUps);
bool MKSCoordinateConverter_Filter(MKSInputEvent* event, MKSInputFollowUps* followUps);
bool MKSKeyDelayer_TimeDelayerFilter(MKSInputEvent* event, MKSInputFollowUps* followUps);
