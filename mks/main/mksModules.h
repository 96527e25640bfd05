// The modules of the MKS. Each claims its row in its own source:
//
//     MKS_MODULE_ROW(12, "MKSRenderOps", .powerOn = MKSRenderOps_PowerOn,
//                    .powerOff = MKSRenderOps_PowerOff);
//
// Row and name are checked against mksModules.def, which has the modules in the order of their
// power-on. Rows that nobody claims are skipped.
#pragma once

#include <string_view>

// A power-on that can fail answers whether it has worked; others answer nothing.
class MKSModulePowerOn {
  public:
    constexpr MKSModulePowerOn() = default;
    constexpr MKSModulePowerOn(bool (*fallible)()) : fallible_(fallible) {}
    constexpr MKSModulePowerOn(void (*infallible)()) : infallible_(infallible) {}

    bool operator()() const {
        if (infallible_ != nullptr) {
            infallible_();
        }
        return fallible_ == nullptr || fallible_();
    }

  private:
    bool (*fallible_)() = nullptr;
    void (*infallible_)() = nullptr;
};

// All functions may be left out. They run with the GL lock and the MKS lock held, but those of the
// row "RenderMain" with the GL lock only.
struct MKSModule {
    const char* name = nullptr;
    // With the process, on the main thread.
    void (*init)() = nullptr;
    void (*exit)() = nullptr;
    // With the machine, on the MKS thread. When one fails, all modules are powered off, also those
    // that haven't been powered on.
    MKSModulePowerOn powerOn;
    void (*powerOff)() = nullptr;
};

namespace mksModules {

struct Row {
    int row;
    std::string_view name;
};
inline constexpr Row kRows[] = {
#define MKS_MODULE(row, name) {row, name},
#include "mks/main/mksModules.def"
#undef MKS_MODULE
};

constexpr bool Matches(int row, std::string_view name) {
    for (const Row& entry : kRows) {
        if (entry.row == row) {
            return entry.name == name;
        }
    }
    return false;
}

}  // namespace mksModules

#define MKS_MODULE_ROW(row, moduleName, ...)                                              \
    static_assert(mksModules::Matches(row, moduleName), "no such row in mksModules.def"); \
    extern "C" {                                                                          \
    extern const MKSModule mksModuleRow##row;                                             \
    [[gnu::used]] const MKSModule mksModuleRow##row = {.name = moduleName, __VA_ARGS__};  \
    }                                                                                     \
    static_assert(sizeof ::mksModuleRow##row != 0)
