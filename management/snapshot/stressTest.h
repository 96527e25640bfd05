// A test that the configuration switches on with "snapshot.sanityTest": it takes, deletes and
// consolidates snapshots of the running machine, again and again. A failure ends the process. Main
// thread.
#pragma once

void SnapshotStressTest_PowerOn();
void SnapshotStressTest_PowerOff();
