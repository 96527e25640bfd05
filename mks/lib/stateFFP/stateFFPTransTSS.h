// Texture stages of the fixed pipeline as instructions.
//
// A stage has an operation for the colour and one for the alpha, with up to three arguments each. A
// table of recipes says what an operation becomes. The pixel program (stateFFPTransPS.cc) goes
// through the stages; a temporary, the current colour, is handed from one to the next.
#pragma once

#include <array>
#include <cstdint>

#include "mks/lib/stateFFP/stateFFPKeys.h"
#include "mks/lib/vmgi/vmgiEmit.h"

enum class StateFFPCombinerKind : uint8_t {
    None,
    Instruction,
    BumpOffset,     // offsets the next stage's coordinates
    BumpLuminance,  // and scales its texel
};

// Where a recipe's argument comes from: the stage's own arguments, or a fixed source.
enum class StateFFPArgSource : uint8_t {
    None,
    Arg0,
    Arg1,
    Arg2,
    Diffuse,
    Texture,
    Factor,
    Previous,
};

// Applied in this order.
struct StateFFPRecipeArg {
    StateFFPArgSource source = StateFFPArgSource::None;
    bool alphaReplicate = false;
    bool complement = false;  // 1 - x
    bool bias = false;        // x - 0.5
    bool negate = false;
};

struct StateFFPCombinerRecipe {
    StateFFPCombinerKind kind = StateFFPCombinerKind::None;
    VMGIOpcode opcode = VMGI_OP_MOV;
    std::array<StateFFPRecipeArg, 3> args{};
    float scale = 1;
    bool premodulate = false;  // the next stage's texel is multiplied by this stage's result
    bool writesAlpha = false;  // a colour operation that gives all four components
};

struct StateFFPStageRecipes {
    StateFFPCombinerRecipe color;
    StateFFPCombinerRecipe alpha;  // unless the colour operation writes alpha
    bool usesTexture;
    uint8_t premodulateMask;  // components that this stage premodulates for the next one
};

// The first stage that isn't active ends the chain.
bool StateFFP_IsStageActive(const StateFFPPixelKey& key, uint32_t stage);
StateFFPStageRecipes StateFFP_AnalyzeStage(const StateFFPPixelKey& key, uint32_t stage);
// The stages whose coordinates the pixel program reads; `count` gets the number of active ones.
uint8_t StateFFP_AnalyzeTextureStages(const StateFFPPixelKey& key, uint32_t* count);

// Temporaries; of VMGI_FILE_NULL where there is none.
struct StateFFPPixelContext {
    VMGIProgram* program;
    VMGIEmitOperand texel;         // of the current stage
    VMGIEmitOperand premodulated;  // the texel multiplied by the previous result
    VMGIEmitOperand bumpOffset;    // for the next stage
    VMGIEmitOperand luminance;     // for the next stage, in x
    VMGIEmitOperand current;       // the colour as it is so far
    uint8_t writtenMask;           // components of `current` that are written
    uint8_t pendingMask;           // and those that the operation in progress writes
};

// `current`, to write these components.
VMGIEmitOperand StateFFP_CurrentDest(StateFFPPixelContext* context, uint8_t mask);
// What the argument "previous" is for these components; the diffuse colour before they are written.
VMGIEmitOperand StateFFP_PreviousSource(const StateFFPPixelContext& context, uint8_t mask,
                                        uint8_t premodulateMask);
void StateFFP_FinishWrites(StateFFPPixelContext* context);
void StateFFP_ReleaseTemp(StateFFPPixelContext* context, VMGIEmitOperand* slot);

enum class StateFFPPass { Color, Alpha };
// False if the stage has an argument that doesn't exist. `premodulateMask` is the previous stage's.
[[nodiscard]] bool StateFFP_EmitCombiner(StateFFPPixelContext* context,
                                         const StateFFPCombinerRecipe& recipe,
                                         const StateFFPPixelKey& key, uint32_t stage,
                                         StateFFPPass pass, uint8_t premodulateMask);
