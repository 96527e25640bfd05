// Whether the host's own pointer shows the guest's image: it moves without delay. Else the image is
// drawn into the windows.
#pragma once

// The user interface may keep its own pointer. Under the MKS lock.
void MKSHostCursor_SetEnabled(bool isEnabled);
// The scale of the image while the guest's windows are on the host's desktop.
void MKSHostCursor_SetRemoteScale(double scale);
