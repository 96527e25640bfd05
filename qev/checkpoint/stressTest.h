// Two tests that the configuration switches on, and that exercise the driver on a running machine.
//
// "checkpoint.stunTortureTest" stuns and unstuns it at intervals of its own time.
// "checkpoint.runSuspendTest" makes a suspend resume at once, and suspends again at random moments.
//
// Main thread.
#pragma once

// While the suspend test is armed, the next suspend is one of its own.
void Checkpoint_ArmSuspendTest();
bool Checkpoint_IsSuspendTestArmed();

// For the modules "Checkpoint" and, in between, "CheckpointLate".
void CheckpointStressTest_PowerOn();
void CheckpointStressTest_StartStuns();
void CheckpointStressTest_PowerOff();
