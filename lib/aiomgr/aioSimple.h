// The manager "Simple": every request is done when the call that makes it returns.
#pragma once

struct AIOMgrInterface;

extern const AIOMgrInterface gSimpleAIOMgrInterface;
