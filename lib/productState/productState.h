// Which product this process belongs to: kind, name, version and build, for messages, version
// lines and installation paths.
//
// Every field has a built-in default. The whole record can be set once, normally from the
// command-line option "-#", which carries the serialised form. Any thread may call. Returned texts
// stay valid for the life of the process.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

// Kinds are bits of a mask. Other numbers are other products, known to their own code only.
enum ProductKind : uint32_t {
    PRODUCT_DESKTOP = 1,
};

// The fields that a serialised state held.
enum ProductStateFound : uint32_t {
    PRODUCT_STATE_PRODUCT = 0x1,
    PRODUCT_STATE_NAME = 0x2,
    PRODUCT_STATE_VERSION = 0x4,
    PRODUCT_STATE_BUILD_NUMBER = 0x8,
    PRODUCT_STATE_CAPABILITIES = 0x10,
    PRODUCT_STATE_BUNDLE_IDENTIFIER = 0x80,
};

// Ignored with a warning when the state is set already.
void ProductState_Set(uint32_t product, const std::string& name, const std::string& version,
                      uint32_t buildNumber, uint64_t capabilities,
                      const std::string& bundleIdentifier);

// Sets the state from "key=value;" pairs: product, name, version, buildnumber, capabilities,
// bundleidentifier. Texts escape "#" and ";" as "#23" and "#3B". What is missing, empty or
// unreadable keeps its default. Returns the ProductStateFound bits of what was read, also when the
// state was set already and stays as it is.
uint32_t ProductState_Deserialize(std::string_view text);

uint32_t ProductState_GetProduct();
bool ProductState_IsProduct(uint32_t mask);  // one of the kinds in the mask
const char* ProductState_GetName();          // "Zorvan Calvex"
const char* ProductState_GetVersion();       // dotted numbers
uint32_t ProductState_GetBuildNumber();
uint32_t ProductState_GetProgramBuildNumber();    // this program's own, whatever was set
const char* ProductState_GetBuildNumberString();  // "build-00001"
const char* ProductState_GetVersionWithBuild();   // version and build text
const char* ProductState_GetBuildType();          // "Release"
