// Questions to the memory-overhead model.
//
// The model is the Scheme program overheadModel.scm, carried in the executable's section
// "vmmovhds". The power-on module "VMOvhd" loads it and collects what it may ask about the host;
// "VMOvhdLate" releases it when the machine has powered on. In between questions may be asked, on
// the main thread.
#pragma once

#include <cstdint>
#include <string>

#include "lib/scheme/scheme.h"

struct VMOvhdAnswer {
    SchemeInterpPtr interp;  // owns the value
    SchemeValue value;       // empty after an error, and when there is no model

    bool IsInt() const { return value && Scheme_IsInt(value); }
};

// What becomes of messages for the user that the model has appended.
enum class VMOvhdMessages { Drop, Post };

VMOvhdAnswer VMOvhd_Eval(const std::string& expression, VMOvhdMessages messages);
// The same for a guest memory of `guestPages` (0: the machine's own).
VMOvhdAnswer VMOvhd_EvalEx(const std::string& expression, VMOvhdMessages messages,
                           uint32_t guestPages);
