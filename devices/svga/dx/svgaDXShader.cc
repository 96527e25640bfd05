// Shaders of DX contexts, which are Direct3D's token streams in guest memory, and stream outputs,
// which say what of a shader's results goes into buffers.
#include <algorithm>

#include "devices/svga/dx/svgaDXKind.h"
#include "mks/lib/shaders/shaderParseSM4.h"

namespace {

// Sizes from 1 byte up to and including this many pass CheckShader.
constexpr uint32_t kMaxShaderBytes = 0x80000;

// ---- Shaders -----------------------------------------------------------------------------------

bool CheckShader(uint32_t, const SVGADXShaderEntry& entry) {
    // Both tests subtract 1 first, so a zero wraps round to the largest unsigned value and fails
    // along with values that are too large. Types 1 to kSVGADXShaderTypes pass.
    return entry.type - 1 < kSVGADXShaderTypes && entry.sizeInBytes - 1 < kMaxShaderBytes;
}

// Runs after CheckShader has bounded the size. The tokens are copied out of guest memory first and
// validated in the copy, so what was validated is also what DefineShader hands on, even if the
// guest writes to its memory meanwhile.
bool LoadShader(SVGADXObject* object) {
    const auto entry = object->As<SVGADXShaderEntry>();
    if (entry.sizeInBytes % sizeof object->bytecode[0] != 0) {
        return false;
    }
    {
        const SVGAMobMapping mapping =
            SVGAMob_MapRange(entry.mobid, SVGA_MOB_READ, entry.offsetInBytes, entry.sizeInBytes);
        if (!mapping) {
            return false;
        }
        // The remainder test above makes this division exact, so the copy below fills the vector
        // to its last byte.
        object->bytecode.resize(entry.sizeInBytes / sizeof object->bytecode[0]);
        memcpy(object->bytecode.data(), mapping.Data(), entry.sizeInBytes);
    }
    // Shader types count from SVGA3D_SHADERTYPE_VS, program kinds from 0. DefineShader shifts the
    // type in the same way.
    return ShaderParseSM4_Validate(static_cast<VMGIProgramKind>(entry.type - SVGA3D_SHADERTYPE_VS),
                                   object->bytecode.data(), entry.sizeInBytes);
}

uint32_t DefineShader(const SVGADXObject& object, uint32_t) {
    return mksRenderOps.active.DXDefineShader(
        object.As<SVGADXShaderEntry>().type - SVGA3D_SHADERTYPE_VS,
        {reinterpret_cast<const uint8_t*>(object.bytecode.data()),
         object.bytecode.size() * sizeof object.bytecode[0]});
}

uint32_t& ShaderOf(SVGADXContextState* state, uint32_t stage, uint32_t) {
    return state->stages[stage].shaderId;
}
// The stage borrows the object's bytecode rather than copying it, so the pointer holds only while
// that vector is neither resized nor freed. A null object clears both pointer and size.
void ShaderChanged(SVGADXContext* context, uint32_t stage, uint32_t, const SVGADXObject* object) {
    SVGADXStage& bound = context->state.stages[stage];
    bound.shaderBytecode = object == nullptr ? nullptr : object->bytecode.data();
    bound.shaderByteSize = object == nullptr ? 0 : object->As<SVGADXShaderEntry>().sizeInBytes;
    context->dirty.groups |= SVGADX_DIRTY_SHADERS;
    // One bit for each stage: stage 2 sets 4.
    context->dirty.stages |= 1 << stage;
}

// ---- Stream outputs ----------------------------------------------------------------------------

bool CheckStreamOutput(uint32_t, const SVGADXStreamOutputEntry& entry) {
    constexpr uint32_t kAllChannels = 15;
    // Zero declarations wrap round and fail here, which leaves numDecls 0 free to mark an empty
    // record.
    if (entry.numDecls - 1 >= kSVGADXMaxStreamOutputDecls) {
        return false;
    }
    // Declarations are sorted by their buffers.
    uint32_t slot = 0;
    // Slots may repeat but not go down: 0, 0, 2 passes, while 0, 2, 1 fails at the 1. A register
    // mask must name at least one channel, so 1 to 15 pass.
    for (uint32_t i = 0; i < entry.numDecls; i++) {
        const SVGADXStreamOutputDecl& decl = entry.decls[i];
        if (decl.outputSlot >= kSVGADXStreamOutTargets || decl.outputSlot < slot ||
            decl.registerMask - 1u >= kAllChannels) {
            return false;
        }
        slot = decl.outputSlot;
    }
    // As the slots are sorted, slot now holds the highest one. If it is 0, all declarations go to
    // buffer 0, which then needs a stride.
    return slot != 0 || entry.strides[0] != 0;
}

uint32_t DefineStreamOutput(const SVGADXObject& object, uint32_t) {
    const auto entry = object.As<SVGADXStreamOutputEntry>();
    std::array<MKSRenderStreamOutputEntry, kSVGADXMaxStreamOutputDecls> entries;
    // Converts the whole array, including what lies beyond numDecls; the span below passes on only
    // the first numDecls.
    std::ranges::transform(entry.decls, entries.begin(), [](const SVGADXStreamOutputDecl& decl) {
        return MKSRenderStreamOutputEntry{decl.outputSlot, decl.registerIndex, decl.registerMask,
                                          decl.stream};
    });
    return mksRenderOps.active.DXDefineStreamOutput({entries.data(), entry.numDecls},
                                                    entry.strides[0]);
}

}  // namespace

const SVGADXKind svgaDXShaderKind = {
    .maxRecords = 16384,
    .memoryCategory = OvhdUser_SvgaDXShaderTable,
    .prepared = SVGADX_PREPARED_SHADERS,
    .stages = kSVGADXShaderTypes,
    .slots = 1,
    .binding = ShaderOf,
    .changed = ShaderChanged,
    .isDefined = svgaDXKind::IsNotZero<SVGADXShaderEntry, &SVGADXShaderEntry::type>,
    .check = svgaDXKind::Check<SVGADXShaderEntry, CheckShader>,
    .load = LoadShader,
    .define = DefineShader,
    .destroy = &MKSRenderOpsTable::DXDestroyShader,
};

// There is nothing to load, since the record itself holds all that DefineStreamOutput reads.
const SVGADXKind svgaDXStreamOutputKind = {
    .maxRecords = 256,
    .memoryCategory = OvhdUser_SvgaDXStreamOutTable,
    .prepared = SVGADX_PREPARED_STREAMOUTPUT,
    .stages = 1,
    .slots = 1,
    .binding = svgaDXKind::Only<&SVGADXContextState::streamOutputId>,
    .changed = svgaDXKind::MarkGroup<SVGADX_DIRTY_STREAM_OUTPUT>,
    .isDefined = svgaDXKind::IsNotZero<SVGADXStreamOutputEntry, &SVGADXStreamOutputEntry::numDecls>,
    .check = svgaDXKind::Check<SVGADXStreamOutputEntry, CheckStreamOutput>,
    .load = nullptr,
    .define = DefineStreamOutput,
    .destroy = &MKSRenderOpsTable::DXDestroyStreamOutput,
};
