// What the guest waits for, and the machine must not: the host's files can lie on a server that
// doesn't answer any more.
//
// A handler that serves the guest with the VM lock and the default device lock posts the work. The
// virtual CPU that has called it does that before its guest code goes on, so that for the guest the
// work is a part of its access. Resets and power-off wait for it a few seconds, checkpoints up to
// twenty, since the guest goes on after them and loses what fails. Other pauses wait for its end.
#pragma once

#include <functional>

void GuestWork_PowerOn();

// With the default device lock, with which the work runs too, as well as with the VM lock. Virtual
// CPU 0 does what other threads post.
void GuestWork_Post(std::function<void()> work);
// For the work: does this part without the two locks, on another thread. Whatever they guard can
// have changed when it returns. False when the machine is to pause and the part takes too long: it
// then goes on by itself, so all that it uses must be its own.
[[nodiscard]] bool GuestWork_WithoutLocks(std::function<void()> part);
