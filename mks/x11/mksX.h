// The X server's side of the MKS: its events, the host's selection and pointer. Without a
// connection to an X server the calls do nothing.
#pragma once

// Lets waiting events be handled soon on the MKS thread. Any thread, with any lock held.
enum class MKSXFlush : bool { No, Yes };  // sends what is queued for the server first
void MKSX_ScheduleEvents(MKSXFlush flush);
// Handles them now. With "mksHostEventsLock" and the MKS lock held.
void MKSX_ProcessEvents();

// Under the MKS lock.
void MKSX_FakeUserActivity();   // keeps the host's screen saver away while input is grabbed
void MKSX_RequestSelection();   // the text arrives with MKSRole_HostTextArrived
void MKSX_SetSelectionOwner();  // offers the guest's text, MKS_GetGuestSelection
