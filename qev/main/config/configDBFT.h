// The configuration of a fault-tolerant pair: the primary sends its own, the secondary takes it
// over but for what must stay its own.
#pragma once

// The configuration has changed since it was last sent. Any thread.
void ConfigDBFT_MarkStale();
