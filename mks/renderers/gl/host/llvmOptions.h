// The compiler of Mesa's software GL: LLVM, which Mesa has loaded into the process.
#pragma once

// Keeps LLVM from rewriting the addresses that loops compute. It looks at each loop through all
// that come before it, since Mesa counts their turns in one variable: twice as long for each of
// them, and hours for a shader with twenty. What it could gain is little in Mesa's code.
//
// Once the renderer's context exists, while nobody compiles. False where LLVM can't be reached, as
// when it is a part of Mesa's own library.
[[nodiscard]] bool LLVMOptions_SkipLoopReduction();
