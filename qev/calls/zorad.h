// Calls into the management classes, for the layers below, which can't include the owner's own
// headers.
#pragma once

// Forgets what the adapter was to do after a migration. Any thread.
void QEVZoradClassEthernet_SetMigrateConnect(int adapter, int value);
