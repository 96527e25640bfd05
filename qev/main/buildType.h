// The monitor's level of debugging information, "qev.buildType".
#pragma once

using BuildTypeDoneFn = void (*)(void* data, int error);

// The answer to a client that asks for another level: -3, with a pending message.
void BuildType_RefuseLevelChange(BuildTypeDoneFn done, void* data);
