// The state is a record that never changes once it is published, so that readers need no lock and
// texts stay valid. It is published once, in place of the built-in one.
#include "lib/productState/productState.h"

#include "lib/log/log.h"
#include "lib/misc/encoding/escape.h"
#include "lib/string/str.h"
#include "lib/string/strUtil.h"

#include <atomic>
#include <memory>

// Release builds set these.
#ifndef QEV_VERSION
#define QEV_VERSION "1.0.0"
#endif
#ifndef QEV_BUILD_NUMBER
#define QEV_BUILD_NUMBER 1
#endif

namespace {

// The member initialisers are the built-in defaults, and Complete() takes its fallbacks from a
// fresh State(), so a default is changed in one place. ProductState_Set fills the members by
// position, so their order matters.
struct State {
    uint32_t product = PRODUCT_DESKTOP;
    std::string name = "Zorvan Calvex";
    std::string version = QEV_VERSION;
    uint32_t buildNumber = QEV_BUILD_NUMBER;
    uint64_t capabilities = 0;
    std::string bundleIdentifier;

    // Both texts are derived by Complete() and kept in the record, so that getters can hand out
    // pointers into it.
    std::string buildText;
    std::string versionWithBuild;

    // Fills what is empty and what follows from the rest.
    void Complete() {
        // Zero shares no bit with a mask, so ProductState_IsProduct would answer false whatever it
        // was asked.
        if (product == 0) {
            product = PRODUCT_DESKTOP;
        }
        if (name.empty()) {
            name = State().name;
        }
        if (version.empty()) {
            version = State().version;
        }
        // At least five digits: 16 gives "build-00016" and 123456 gives "build-123456". This comes
        // after the fallbacks, since the second text contains the version.
        buildText = Str_AsprintfOrPanic("build-%05u", buildNumber);
        versionWithBuild = Str_AsprintfOrPanic("%s %s", version.c_str(), buildText.c_str());
    }
};

const State& BuiltIn() {
    static const State& state = *[] {
        auto* builtIn = new State;  // outlives the statics of those who read it
        builtIn->Complete();
        return builtIn;
    }();
    return state;
}

// Null until the first Publish() succeeds, and unchanged after that. The record it points to is
// not freed.
std::atomic<const State*> published;

const State& Current() {
    // The acquire pairs with the exchange in Publish(), so a reader that sees the pointer also
    // sees the finished record behind it.
    const State* state = published.load(std::memory_order_acquire);
    return state != nullptr ? *state : BuiltIn();
}

void Publish(State state) {
    // Must come before the exchange: from then on other threads may be reading the record.
    state.Complete();
    auto record = std::make_unique<const State>(std::move(state));
    const State* unset = nullptr;
    // Succeeds for the caller that still finds null, so of two threads that set the state at once
    // one wins. The loser's record is freed by its unique_ptr.
    if (published.compare_exchange_strong(unset, record.get())) {
        record.release();
    } else {
        Warning("Ignoring subsequent product state set\n");
    }
}

}  // namespace

void ProductState_Set(uint32_t product, const std::string& name, const std::string& version,
                      uint32_t buildNumber, uint64_t capabilities,
                      const std::string& bundleIdentifier) {
    Publish({product, name, version, buildNumber, capabilities, bundleIdentifier, {}, {}});
}

uint32_t ProductState_Deserialize(std::string_view text) {
    State state = Current();
    uint32_t found = 0;
    size_t index = 0;
    // The text is cut at ";" before values are decoded, so an escaped "#3B" can't end a pair.
    // Where a key comes twice, the later value stands.
    while (const std::optional<std::string> token = StrUtil_NextToken(&index, text, ";")) {
        const size_t equals = token->find('=');
        // Skips a token without "=", and one with nothing after it, such as "version=", whose bit
        // then stays unset.
        if (equals == std::string::npos || equals + 1 == token->size()) {
            continue;
        }
        const std::string_view key = std::string_view(*token).substr(0, equals);
        std::string value = Escape_Decode('#', std::string_view(*token).substr(equals + 1));
        uint32_t number;
        uint64_t longNumber;
        // Parsing is part of the condition: "capabilities=12z" fails it, matches no later key and
        // sets neither field nor bit.
        if (key == "product" && StrUtil_ParseUint32(&number, value)) {
            state.product = number;
            found |= PRODUCT_STATE_PRODUCT;
        } else if (key == "name") {
            state.name = std::move(value);
            found |= PRODUCT_STATE_NAME;
        } else if (key == "version") {
            state.version = std::move(value);
            found |= PRODUCT_STATE_VERSION;
        } else if (key == "buildnumber" && StrUtil_ParseUint32(&number, value)) {
            state.buildNumber = number;
            found |= PRODUCT_STATE_BUILD_NUMBER;
        } else if (key == "capabilities" && StrUtil_ParseUint64(&longNumber, value)) {
            state.capabilities = longNumber;
            found |= PRODUCT_STATE_CAPABILITIES;
        } else if (key == "bundleidentifier") {
            state.bundleIdentifier = std::move(value);
            found |= PRODUCT_STATE_BUNDLE_IDENTIFIER;
        }
    }
    // Publishes even when nothing was found, which fixes the state with its defaults; a later set
    // is then ignored.
    Publish(std::move(state));
    return found;
}

uint32_t ProductState_GetProduct() { return Current().product; }

bool ProductState_IsProduct(uint32_t mask) { return (ProductState_GetProduct() & mask) != 0; }

const char* ProductState_GetName() { return Current().name.c_str(); }

const char* ProductState_GetVersion() { return Current().version.c_str(); }

uint32_t ProductState_GetBuildNumber() { return Current().buildNumber; }
uint32_t ProductState_GetProgramBuildNumber() { return QEV_BUILD_NUMBER; }

const char* ProductState_GetBuildNumberString() { return Current().buildText.c_str(); }

const char* ProductState_GetVersionWithBuild() { return Current().versionWithBuild.c_str(); }

const char* ProductState_GetBuildType() { return "Release"; }
