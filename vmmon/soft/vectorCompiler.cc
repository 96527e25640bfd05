#include "vmmon/soft/compilerInt.h"

namespace soft {
bool BlockCompiler::PlanVector(const Instruction&, const Shape&, Plan*) const { return false; }
void BlockCompiler::WriteVector(const Instruction&, const Plan&) {}
}  // namespace soft
