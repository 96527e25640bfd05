/*
 * Runs shader tests written as rows of words: reads them into cases, draws each case in software
 * and compares chosen pixels with the expected colours. Reader keeps the current settings, which
 * rows change step by step, and each draw takes a copy of them. ShaderCases_Check asks the caller
 * for a draw's programs, and Renderer runs them in the interpreter: vertices first, then a
 * geometry program if there is one, then pixels in blocks of two by two. Colours and depths stay
 * in the Renderer from draw to draw. ShaderCases_MakeVertices lists a draw's vertices as plain
 * values instead.
 */
#include "mks/lib/vmgi/testing/shaderCases.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <fstream>
#include <sstream>

#include "mks/lib/vmgi/vmgiEmit.h"

namespace {

// ---- Reading ----

uint32_t Hex(const std::string& word) {
    return static_cast<uint32_t>(std::stoul(word, nullptr, 16));
}

float Channel(uint32_t word, unsigned low) {
    return static_cast<float>(word >> low & 0xFF) / 255.0f;
}

float Signed8(uint32_t word, unsigned low) {
    // The cast to int8_t drops the higher bits and gives the byte its sign. Both -127 and -128
    // become -1: the latter would otherwise be about -1.008.
    return std::max(static_cast<float>(static_cast<int8_t>(word >> low)) / 127.0f, -1.0f);
}

// A format as a texture row names it. `read` turns the words of one texel into four channels, red
// first: bit patterns of floats, or plain numbers where `integers` is set.
struct TexelFormat {
    const char* name;
    size_t words;  // 32-bit words a texel
    bool integers;
    VMGIWords (*read)(const uint32_t* words);
};
constexpr TexelFormat texelFormats[] = {
    {"r8g8b8a8_unorm", 1, false,
     [](const uint32_t* w) {
         return VMGI_Words({Channel(*w, 0), Channel(*w, 8), Channel(*w, 16), Channel(*w, 24)});
     }},
    {"a8r8g8b8", 1, false,
     [](const uint32_t* w) {
         // Red is in bits 16 to 23 and blue in the lowest byte: 0xFF800000 is half red, and
         // opaque.
         return VMGI_Words({Channel(*w, 16), Channel(*w, 8), Channel(*w, 0), Channel(*w, 24)});
     }},
    {"v8u8", 1, false,
     [](const uint32_t* w) {
         return VMGI_Words({Signed8(*w, 0), Signed8(*w, 8), 1, 1});
     }},
    {"x8l8v8u8", 1, false,
     [](const uint32_t* w) {
         return VMGI_Words({Signed8(*w, 0), Signed8(*w, 8), Channel(*w, 16), 1});
     }},
    {"d32_float", 1, false,
     [](const uint32_t* w) {
         return VMGIWords{*w, *w, *w, *w};
     }},
    {"r32_sint", 1, true,
     [](const uint32_t* w) {
         return VMGIWords{*w, 0, 0, 1};
     }},
    {"r8g8b8a8_uint", 1, true,
     [](const uint32_t* w) {
         return VMGIWords{*w & 0xFF, *w >> 8 & 0xFF, *w >> 16 & 0xFF, *w >> 24};
     }},
    {"r32g32b32a32_float", 4, false,
     [](const uint32_t* w) {
         return VMGIWords{w[0], w[1], w[2], w[3]};
     }},
    {"a32b32g32r32f", 4, false,
     [](const uint32_t* w) {
         return VMGIWords{w[0], w[1], w[2], w[3]};
     }},
};

// Builds the cases one row at a time. `settings_` runs along with the rows, and a draw copies what
// it holds at that point. Rows about results, targets or inputs go to the newest case or its last
// draw instead.
class Reader {
  public:
    void Row(const ShaderCaseRow& row);
    std::vector<ShaderCase> Take() { return std::move(cases_); }

  private:
    static float Number(const std::string& word) { return std::stof(word); }
    static VMGIFloats Floats(const ShaderCaseRow& row, size_t from) {
        // Numbers that the row leaves out keep these defaults: a lone 0.5 gives 0.5, 0, 0, 1.
        VMGIFloats values{0, 0, 0, 1};
        for (size_t i = 0; i < 4 && from + i < row.size(); i++) {
            values[i] = Number(row[from + i]);
        }
        return values;
    }
    ShaderCaseStage& Stage(const std::string& kind) {
        return kind == "vertex"     ? settings_.vertex
               : kind == "geometry" ? settings_.geometry
                                    : settings_.pixel;
    }
    // A unit's number is behind the name of its stage, if it has one.
    VMGITestState& Unit(const std::string& word, uint32_t* unit) {
        // "vertex1" is unit 1 of the vertex stage and "3" is unit 3 of the pixel stage. A word
        // without a digit makes substr throw.
        const size_t digits = word.find_first_of("0123456789");
        *unit = static_cast<uint32_t>(std::stoul(word.substr(digits)));
        return Stage(digits == 0 ? "pixel" : word.substr(0, digits)).state;
    }

    void Case(const ShaderCaseRow& row);
    void Clear(const ShaderCaseRow& row);
    void Constant(const ShaderCaseRow& row);
    void Buffer(const ShaderCaseRow& row);
    void Texture(const ShaderCaseRow& row);
    void Texels(const ShaderCaseRow& row);
    void Sampler(const ShaderCaseRow& row);
    void Draw(const ShaderCaseRow& row);
    void Result(const ShaderCaseRow& row);

    std::vector<ShaderCase> cases_;
    ShaderCaseSettings settings_;
    // By the address of the texture in `settings_`, not in a draw's copy. The entries are good for
    // the current case only, so Case clears them together with the settings.
    std::map<const VMGITestTexture*, const TexelFormat*> formats_;
};

void Reader::Case(const ShaderCaseRow& row) {
    cases_.emplace_back().name = row[1];
    settings_ = {};
    formats_.clear();
}

void Reader::Clear(const ShaderCaseRow& row) {
    ShaderCase& test = cases_.back();
    // There are two forms: four floats and a depth, or one hexadecimal colour with alpha in the
    // top byte and a depth. "clear ff0000ff 1" is opaque blue at depth 1.
    if (row.size() > 4) {
        test.clearColor = Floats(row, 1);
        test.clearDepth = Number(row[5]);
        return;
    }
    const uint32_t color = Hex(row[1]);
    test.clearColor = {Channel(color, 16), Channel(color, 8), Channel(color, 0),
                       Channel(color, 24)};
    test.clearDepth = Number(row[2]);
}

void Reader::Constant(const ShaderCaseRow& row) {
    VMGITestState& state = Stage(row[1]).state;
    auto& file = row[0] == "constant"  ? state.floatConsts
                 : row[0] == "integer" ? state.intConsts
                                       : state.boolConsts;
    const size_t reg = std::stoul(row[2]);
    // The file only grows, so registers set earlier survive. Components that the row leaves out
    // keep what the register held.
    file.resize(std::max(file.size(), reg + 1));
    for (size_t i = 0; i < 4 && 3 + i < row.size(); i++) {
        // Registers hold raw words: a float is stored as its bits, and an integer is read as
        // signed, so that -1 becomes 0xFFFFFFFF.
        file[reg][i] = row[0] == "constant" ? std::bit_cast<uint32_t>(Number(row[3 + i]))
                                            : static_cast<uint32_t>(std::stol(row[3 + i]));
    }
    if (row[0] == "boolean") {
        // A boolean has one value in its row and reads the same from any component.
        file[reg].fill(file[reg][0]);
    }
}

void Reader::Buffer(const ShaderCaseRow& row) {
    auto& buffer = Stage(row[1]).state.constantBuffers[std::stoul(row[2])];
    // Three words come before the values, and the division rounds up: five values take (8 - 3 + 3)
    // / 4 = 2 registers, of which the last three components stay 0.
    buffer.assign((row.size() - 3 + 3) / 4, {});
    for (size_t i = 3; i < row.size(); i++) {
        // The spelling decides the type: "1" is stored as the integer 1, but "1.0" as the bits
        // 0x3F800000. A float that happens to be whole has to be written with its point.
        const bool integer = row[i].find_first_of(".e") == std::string::npos;
        buffer[(i - 3) / 4][(i - 3) % 4] = integer ? static_cast<uint32_t>(std::stoll(row[i]))
                                                   : std::bit_cast<uint32_t>(Number(row[i]));
    }
}

void Reader::Texture(const ShaderCaseRow& row) {
    static const std::map<std::string, VMGIResourceDimension> dimensions = {
        {"2d", VMGI_RESOURCE_2D},
        {"cube", VMGI_RESOURCE_CUBE},
        {"volume", VMGI_RESOURCE_3D},
        {"2darray", VMGI_RESOURCE_2D_ARRAY},
        {"buffer", VMGI_RESOURCE_BUFFER}};
    uint32_t unit;
    VMGITestState& state = Unit(row[1], &unit);
    VMGITestTexture texture;
    texture.dimension = dimensions.at(row[2]);
    for (uint32_t level = 0; level < std::stoul(row[6]); level++) {
        const auto size = [level](const std::string& word) {
            // Each level halves the size, but not below 1: a width of 5 gives 5, 2, 1, 1.
            return std::max(static_cast<uint32_t>(std::stoul(word)) >> level, 1u);
        };
        VMGITestLevel image{size(row[3]), size(row[4]), size(row[5]), {}};
        if (texture.dimension == VMGI_RESOURCE_CUBE) {
            image.layers = 6;
        } else if (texture.dimension == VMGI_RESOURCE_2D_ARRAY) {
            // The layers of an array don't shrink with the level, while the depth of a volume, set
            // above, does.
            image.layers = static_cast<uint32_t>(std::stoul(row[5]));
        }
        image.texels.resize(size_t{image.width} * image.height * image.layers);
        texture.levels.push_back(std::move(image));
    }
    const auto format = std::find_if(std::begin(texelFormats), std::end(texelFormats),
                                     [&row](const TexelFormat& f) { return f.name == row[7]; });
    ASSERT_NE(format, std::end(texelFormats)) << row[7];
    texture.integers = format->integers;
    // The assignment returns the stored texture, whose address Texels looks up later; that of the
    // local one would be of no use.
    formats_[&(state.textures[unit] = std::move(texture))] = format;
}

void Reader::Texels(const ShaderCaseRow& row) {
    uint32_t unit;
    VMGITestState& state = Unit(row[1], &unit);
    VMGITestTexture& texture = state.textures[unit];
    const TexelFormat& format = *formats_.at(&texture);
    VMGITestLevel& level = texture.levels.at(std::stoul(row[3]));
    std::vector<uint32_t> words;
    std::transform(row.begin() + 4, row.end(), std::back_inserter(words), Hex);
    // row[2] counts whole layers, faces or slices: layer 2 of a level of 4 by 4 starts at texel
    // 32. The data may run on into the next layers, up to the end of the level.
    const size_t first = std::stoul(row[2]) * level.width * level.height;
    ASSERT_LE(first + words.size() / format.words, level.texels.size());
    for (size_t i = 0; i < words.size() / format.words; i++) {
        level.texels[first + i] = format.read(&words[i * format.words]);
    }
}

void Reader::Sampler(const ShaderCaseRow& row) {
    uint32_t unit;
    // The object is evaluated before its subscript, so Unit has set `unit` by the time it is read.
    VMGITestSampler& sampler = Unit(row[1], &unit).samplers[unit];
    // Goes on word by word rather than pair by pair, as a border has four numbers and the other
    // settings one word. Values are looked at as names too and match none, except for the one
    // skipped below.
    for (size_t i = 2; i + 1 < row.size(); i++) {
        const std::string& name = row[i];
        const std::string& value = row[i + 1];
        if (name == "filter" || name == "minfilter" || name == "magfilter") {
            sampler.linear = value == "linear";
        } else if (name == "mipfilter") {
            sampler.useLevels = value != "none";
        } else if (name.starts_with("address")) {
            sampler.address = value == "clamp"    ? VMGIAddressMode::Clamp
                              : value == "mirror" ? VMGIAddressMode::Mirror
                              : value == "border" ? VMGIAddressMode::Border
                                                  : VMGIAddressMode::Wrap;
            // Skips the value, since the mode "border" would otherwise be taken for the name of
            // the border colour.
            i++;
        } else if (name == "border") {
            sampler.border = Floats(row, i + 1);
        }
    }
}

void Reader::Draw(const ShaderCaseRow& row) {
    ShaderCaseDraw& draw = cases_.back().draws.emplace_back();
    draw.settings = std::make_shared<ShaderCaseSettings>(settings_);
    draw.point = row[0] == "point";
    draw.mesh = row[0] == "draw";
    for (size_t i = 1; i < row.size(); i++) {
        // A point has x, y and z in clip space; a quad has x0, y0, x1 and y1 in pixels and then z.
        // There is room for five numbers.
        draw.place[i - 1] = Number(row[i]);
    }
}

void Reader::Result(const ShaderCaseRow& row) {
    const uint32_t target =
        std::isdigit(row[0].back()) ? static_cast<uint32_t>(row[0].back() - '0') : 0;
    cases_.back().results.push_back({target, static_cast<uint32_t>(std::stoul(row[1])),
                                     static_cast<uint32_t>(std::stoul(row[2])),
                                     row[0].starts_with("pixel"), Floats(row, 3)});
}

void Reader::Row(const ShaderCaseRow& row) {
    const std::string& verb = row[0];
    if (verb == "case") {
        return Case(row);
    }
    // A case row has to come first: back() of an empty vector is undefined.
    ShaderCase& test = cases_.back();
    if (verb == "target") {
        test.width = static_cast<uint32_t>(std::stoul(row[1]));
        test.height = static_cast<uint32_t>(std::stoul(row[2]));
        test.targets = row.size() > 3 ? static_cast<uint32_t>(std::stoul(row[3])) : 1;
    } else if (verb == "tolerance") {
        test.tolerance = std::stoi(row[1]);
    } else if (verb == "clear") {
        Clear(row);
    } else if (verb == "tokens") {
        auto& tokens = Stage(row[1]).tokens;
        tokens.clear();
        std::transform(row.begin() + 2, row.end(), std::back_inserter(tokens), Hex);
    } else if (verb == "signature") {
        Stage(row[1]).signature.push_back(
            {row[2] == "input", static_cast<uint32_t>(std::stoul(row[3])), row[5]});
    } else if (verb == "constant" || verb == "integer" || verb == "boolean") {
        Constant(row);
    } else if (verb == "buffer") {
        Buffer(row);
    } else if (verb == "texture") {
        Texture(row);
    } else if (verb == "texels") {
        Texels(row);
    } else if (verb == "sampler") {
        Sampler(row);
        settings_.others.push_back(row);
    } else if (verb == "quad" || verb == "point" || verb == "draw") {
        Draw(row);
    } else if (verb == "in") {
        test.draws.back().inputs[row[1]].value = Floats(row, 2);
    } else if (verb == "slope") {
        ShaderCaseInput& input = test.draws.back().inputs[row[1]];
        input.perX = Floats(row, 2);
        input.perY = Floats(row, 6);
    } else if (verb.starts_with("pixel") || verb.starts_with("value")) {
        Result(row);
    } else if (verb == "state" && (row[1] == "depth" || row[1] == "zenable")) {
        settings_.depthTest = row[2] != "0";
        settings_.others.push_back(row);
    } else if (verb == "state" && row[1] == "zfunc") {
        // The renderer has one depth test, less-than: "always" switches it off and any other
        // function counts as less. The later of this row and the enabling row decides.
        settings_.depthTest = row[2] != "always";  // of a test that is on
        settings_.others.push_back(row);
    } else if (verb != "end" && verb != "about" && verb != "source" && verb != "evaluated") {
        settings_.others.push_back(row);
    }
}

// ---- Drawing ----

struct Vertex {
    VMGIFloats position;  // in clip space
    VMGIRegisters outputs;
};

// The register that holds a semantic, or -1.
int FindRegister(const VMGIInterpreter& program, VMGIRegFile file, VMGISemantic semantic,
                 uint32_t index) {
    for (const VMGIDeclaration& declaration : program.Declarations()) {
        if (declaration.file == file && declaration.hasSemantic &&
            declaration.semantic == semantic && declaration.semanticIndex == index) {
            return declaration.first;
        }
    }
    return -1;
}

// The names have to match those of the "in" and "slope" rows, as RunVertex looks inputs up by
// them. Semantics without a name of their own count as texture coordinates.
std::string SemanticName(const VMGIDeclaration& declaration) {
    const std::string index = std::to_string(declaration.semanticIndex);
    switch (declaration.semantic) {
        case VMGI_SEMANTIC_POSITION:
            return "position";
        case VMGI_SEMANTIC_COLOR:
            return "color" + index;
        case VMGI_SEMANTIC_NORMAL:
            return "normal";
        case VMGI_SEMANTIC_POINT_SIZE:
            return "psize";
        case VMGI_SEMANTIC_BLEND_WEIGHT:
            return "blendweight";
        case VMGI_SEMANTIC_BLEND_INDICES:
            return "blendindices";
        default:
            return "texcoord" + index;
    }
}

// Draws into float colours, one array for each target, and a common depth array. Draw sets `draw_`
// and `programs_` for the private methods, which therefore need a running Draw. The case is held
// by reference and has to outlive the renderer.
class Renderer {
  public:
    explicit Renderer(const ShaderCase& test)
        : test_(test),
          colors_(test.targets, std::vector<VMGIFloats>(test.width * test.height, test.clearColor)),
          depths_(test.width * test.height, test.clearDepth) {}

    void Draw(const ShaderCaseDraw& draw, ShaderCasePrograms* programs);
    const VMGIFloats& Color(uint32_t target, uint32_t x, uint32_t y) const {
        return colors_.at(target).at(y * test_.width + x);
    }

  private:
    Vertex RunVertex(const std::array<float, 3>& place, float x, float y, uint32_t id);
    void Geometry(std::span<const Vertex> vertices);
    void Triangle(const std::array<const Vertex*, 3>& corners);
    void Point(const Vertex& vertex);
    std::array<float, 3> ToWindow(const Vertex& vertex) const;
    VMGIRegisters PixelInputs(const std::array<const Vertex*, 3>& corners,
                              const std::array<float, 3>& weights, float x, float y, bool front);
    bool IsCulled(const std::array<const Vertex*, 3>& corners) const;
    void Pixels(const std::function<VMGIRegisters(float, float)>& inputs, uint32_t x, uint32_t y,
                uint32_t covered, const std::array<float, 4>& depths);

    const ShaderCase& test_;
    std::vector<std::vector<VMGIFloats>> colors_;
    std::vector<float> depths_;
    const ShaderCaseDraw* draw_ = nullptr;
    ShaderCasePrograms* programs_ = nullptr;
    std::vector<bool> drawn_;  // by this draw: pixels on a common edge are drawn once
};

Vertex Renderer::RunVertex(const std::array<float, 3>& place, float x, float y, uint32_t id) {
    VMGIInterpreter& program = *programs_->vertex;
    VMGILane lane;
    for (const VMGIDeclaration& declaration : program.Declarations()) {
        if (declaration.file != VMGI_FILE_INPUT) {
            continue;
        }
        const auto named = programs_->inputNames.find(declaration.first);
        const std::string name =
            named != programs_->inputNames.end() ? named->second : SemanticName(declaration);
        VMGIFloats value{0, 0, 0, 1};
        // Tested first, so a position comes from the place of the draw even if an input row names
        // it.
        if (name.starts_with("position")) {
            value = {place[0], place[1], place[2], 1};
        } else if (const auto input = draw_->inputs.find(name); input != draw_->inputs.end()) {
            // `x` and `y` are distances from the first corner: a value of 0.2 that grows by 0.1 a
            // pixel is 0.6 at 4 pixels.
            for (size_t i = 0; i < 4; i++) {
                value[i] =
                    input->second.value[i] + input->second.perX[i] * x + input->second.perY[i] * y;
            }
        } else if (name == "color0") {
            value = {1, 1, 1, 1};
        }
        lane.inputs[declaration.first] = VMGI_Words(value);
        if (declaration.semantic == VMGI_SEMANTIC_VERTEX_ID) {
            // Replaces the value from above, as an id is an integer and not the bits of a float.
            lane.inputs[declaration.first] = {id, id, id, id};
        }
    }
    EXPECT_TRUE(program.Run(programs_->vertexState, {&lane, 1})) << program.Error();
    const int position = FindRegister(program, VMGI_FILE_OUTPUT, VMGI_SEMANTIC_POSITION, 0);
    return {position < 0 ? VMGIFloats{} : VMGI_Floats(lane.outputs[static_cast<size_t>(position)]),
            lane.outputs};
}

void Renderer::Draw(const ShaderCaseDraw& draw, ShaderCasePrograms* programs) {
    draw_ = &draw;
    programs_ = programs;
    drawn_.assign(depths_.size(), false);
    if (draw.point) {
        const Vertex vertex = RunVertex({draw.place[0], draw.place[1], draw.place[2]}, 0, 0, 0);
        if (programs->geometry != nullptr) {
            Geometry({&vertex, 1});
        } else {
            Point(vertex);
        }
        return;
    }

    const auto [x0, y0, x1, y1, z] = draw.place;
    // Where pixel centres are whole numbers, the corner moves half a pixel here and ToWindow moves
    // it back. With a width of 8, x = 2 becomes -0.625 instead of -0.5, and then 1.5 + 0.5 = 2
    // again.
    const float shift = programs->wholeCenters ? 0.5f : 0.0f;
    std::array<Vertex, 4> vertices;
    for (uint32_t i = 0; i < 4; i++) {
        // Bit 0 picks x1 and bit 1 picks y1, so corners 0 to 3 are (x0, y0), (x1, y0), (x0, y1)
        // and (x1, y1).
        const float x = (i & 1) != 0 ? x1 : x0;
        const float y = (i & 2) != 0 ? y1 : y0;
        vertices[i] = RunVertex({2 * (x - shift) / static_cast<float>(test_.width) - 1,
                                 1 - 2 * (y - shift) / static_cast<float>(test_.height), z},
                                x - x0, y - y0, i);
    }
    // Both triangles turn the same way, so that the two halves of a quad agree on which side is
    // the front.
    for (const std::array<size_t, 3>& corners : {std::array<size_t, 3>{0, 1, 2}, {1, 3, 2}}) {
        const auto [a, b, c] = corners;
        if (programs->geometry != nullptr) {
            Geometry(std::array{vertices[a], vertices[b], vertices[c]});
        } else {
            Triangle({&vertices[a], &vertices[b], &vertices[c]});
        }
    }
}

void Renderer::Geometry(std::span<const Vertex> vertices) {
    VMGIInterpreter& program = *programs_->geometry;
    VMGILane lane;
    for (const Vertex& vertex : vertices) {
        // Outputs and inputs meet by their semantics.
        VMGIRegisters& inputs = lane.vertices.emplace_back();
        for (const VMGIDeclaration& declaration : program.Declarations()) {
            const int from = declaration.file == VMGI_FILE_INPUT
                                 ? FindRegister(*programs_->vertex, VMGI_FILE_OUTPUT,
                                                declaration.semantic, declaration.semanticIndex)
                                 : -1;
            if (from >= 0) {
                inputs[declaration.first] = vertex.outputs[static_cast<size_t>(from)];
            }
        }
    }
    ASSERT_TRUE(program.Run(programs_->geometryState, {&lane, 1})) << program.Error();

    const int position = FindRegister(program, VMGI_FILE_OUTPUT, VMGI_SEMANTIC_POSITION, 0);
    ASSERT_GE(position, 0);
    programs_->vertex = programs_->geometry;  // whose outputs the pixels take
    std::vector<Vertex> strip;
    for (const VMGIEmittedVertex& emitted : lane.emitted) {
        strip.push_back(
            {VMGI_Floats(emitted.outputs[static_cast<size_t>(position)]), emitted.outputs});
        if (strip.size() >= 3) {
            const size_t n = strip.size();
            // Every second triangle of a strip turns the other way, so its last two corners change
            // places: the fourth vertex gives 1, 3, 2. The first corner stays, as inputs without
            // interpolation come from it.
            const bool odd = n % 2 == 0;
            Triangle({&strip[n - 3], &strip[odd ? n - 1 : n - 2], &strip[odd ? n - 2 : n - 1]});
        }
        if (emitted.endsStrip) {
            strip.clear();
        }
    }
}

std::array<float, 3> Renderer::ToWindow(const Vertex& vertex) const {
    const auto [x, y, z, w] = vertex.position;
    const float shift = programs_->wholeCenters ? 0.5f : 0.0f;
    // Division by w, then from the range -1 to 1 to pixels, with y turned downwards: in a width of
    // 8, x = 0 lands on 4. Nothing is clipped, so w has to be positive at each corner.
    return {(x / w + 1) / 2 * static_cast<float>(test_.width) + shift,
            (1 - y / w) / 2 * static_cast<float>(test_.height) + shift, z / w};
}

// A triangle goes whole when a cull distance is negative at all its corners.
bool Renderer::IsCulled(const std::array<const Vertex*, 3>& corners) const {
    for (const VMGIDeclaration& declaration : programs_->vertex->Declarations()) {
        if (declaration.file == VMGI_FILE_OUTPUT &&
            declaration.semantic == VMGI_SEMANTIC_CULL_DISTANCE &&
            std::all_of(corners.begin(), corners.end(), [&declaration](const Vertex* corner) {
                return VMGI_Floats(corner->outputs[declaration.first])[0] < 0;
            })) {
            return true;
        }
    }
    return false;
}

VMGIRegisters Renderer::PixelInputs(const std::array<const Vertex*, 3>& corners,
                                    const std::array<float, 3>& weights, float x, float y,
                                    bool front) {
    float w = 0;
    float z = 0;
    for (size_t i = 0; i < 3; i++) {
        // `w` becomes the interpolated reciprocal of w, and `z` the depth, which is linear on the
        // screen once divided.
        w += weights[i] / corners[i]->position[3];
        z += weights[i] * corners[i]->position[2] / corners[i]->position[3];
    }
    VMGIRegisters inputs{};
    for (const VMGIDeclaration& declaration : programs_->pixel->Declarations()) {
        if (declaration.file != VMGI_FILE_INPUT) {
            continue;
        }
        VMGIWords& input = inputs[declaration.first];
        if (declaration.semantic == VMGI_SEMANTIC_POSITION) {
            // A pixel's place is its centre.
            const float shift = programs_->wholeCenters ? 0.5f : 0.0f;
            // As `w` holds a reciprocal, 1 / w is the w of clip space at this pixel.
            input = VMGI_Words({x - shift, y - shift, z, 1 / w});
            continue;
        }
        if (declaration.semantic == VMGI_SEMANTIC_FACE) {
            const float face = front ? 1.0f : -1.0f;
            input = VMGI_Words({face, face, face, face});
            continue;
        }
        const int from = FindRegister(*programs_->vertex, VMGI_FILE_OUTPUT, declaration.semantic,
                                      declaration.semanticIndex);
        if (from < 0) {
            continue;
        }
        const auto at = [&](size_t corner) {
            return corners[corner]->outputs[static_cast<size_t>(from)];
        };
        if (declaration.interpolation == VMGI_INTERPOLATION_CONSTANT) {
            input = at(0);
            continue;
        }
        const bool perspective =
            declaration.interpolation != VMGI_INTERPOLATION_NO_PERSPECTIVE &&
            declaration.interpolation != VMGI_INTERPOLATION_NO_PERSPECTIVE_CENTROID;
        VMGIFloats sum{};
        for (size_t corner = 0; corner < 3; corner++) {
            const VMGIFloats value = VMGI_Floats(at(corner));
            // Values are linear in space, not on the screen, so each weight is divided by its
            // corner's w and then by the sum of those. Halfway between corners with w 1 and 3 and
            // values 0 and 1, that gives (0.5 / 3) / (0.5 + 0.5 / 3) = 0.25, not 0.5.
            const float weight =
                perspective ? weights[corner] / corners[corner]->position[3] / w : weights[corner];
            for (size_t i = 0; i < 4; i++) {
                sum[i] += weight * value[i];
            }
        }
        input = VMGI_Words(sum);
    }
    return inputs;
}

// Runs the four pixels from (x, y) on and writes those that are covered.
void Renderer::Pixels(const std::function<VMGIRegisters(float, float)>& inputs, uint32_t x,
                      uint32_t y, uint32_t covered, const std::array<float, 4>& depths) {
    VMGIInterpreter& program = *programs_->pixel;
    std::array<VMGILane, 4> quad;
    // Lane 1 is to the right of lane 0, and lanes 2 and 3 are in the row below. Uncovered pixels
    // run too, as the neighbours from which derivatives are taken.
    for (uint32_t i = 0; i < 4; i++) {
        quad[i].inputs =
            inputs(static_cast<float>(x + (i & 1)) + 0.5f, static_cast<float>(y + (i >> 1)) + 0.5f);
        quad[i].depth = depths[i];
    }
    ASSERT_TRUE(program.Run(programs_->pixelState, quad)) << program.Error();
    for (uint32_t i = 0; i < 4; i++) {
        const uint32_t px = x + (i & 1);
        const uint32_t py = y + (i >> 1);
        // With an odd width or height a block reaches past the edge, so the bounds are checked
        // before `at` is used.
        if ((covered >> i & 1) == 0 || px >= test_.width || py >= test_.height ||
            quad[i].discarded) {
            continue;
        }
        const size_t at = py * test_.width + px;
        if (draw_->settings->depthTest && quad[i].depth >= depths_[at]) {
            continue;
        }
        // Stored with the test off too, so later draws with a test compare against it.
        depths_[at] = quad[i].depth;
        for (uint32_t target = 0; target < test_.targets; target++) {
            for (const VMGIDeclaration& output : program.Declarations()) {
                // An output replaces the colour, without blending. A target that no output names
                // keeps its colour.
                if (output.file == VMGI_FILE_OUTPUT && output.semantic == VMGI_SEMANTIC_COLOR &&
                    output.semanticIndex == target) {
                    colors_[target][at] = VMGI_Floats(quad[i].outputs[output.first]);
                }
            }
        }
    }
}

// A square, of the size that the program gives.
void Renderer::Point(const Vertex& vertex) {
    const std::array<float, 3> at = ToWindow(vertex);
    // One vertex is all three corners, and the weights 1, 0, 0 take its values unchanged.
    const std::array<const Vertex*, 3> corners = {&vertex, &vertex, &vertex};
    const int output =
        FindRegister(*programs_->vertex, VMGI_FILE_OUTPUT, VMGI_SEMANTIC_POINT_SIZE, 0);
    const float size =
        output < 0 ? 1.0f : VMGI_Floats(vertex.outputs[static_cast<size_t>(output)])[0];
    // A pixel belongs to the point if its centre is within the square, with the left and upper
    // edges included and the right and lower ones not: centre 4 and size 3 cover 2.5 to 5.5, which
    // is pixels 2 to 4.
    const auto first = [size](float center) {
        return static_cast<uint32_t>(std::max(std::ceil(center - size / 2 - 0.5f), 0.0f));
    };
    const auto end = [size](float center, uint32_t limit) {
        return std::min(static_cast<uint32_t>(std::ceil(center + size / 2 - 0.5f)), limit);
    };
    for (uint32_t y = first(at[1]); y < end(at[1], test_.height); y++) {
        for (uint32_t x = first(at[0]); x < end(at[0], test_.width); x++) {
            // Each pixel runs in its own block of four with an even origin, and one bit says which
            // lane counts: for (5, 2) the block is at (4, 2) and the bit is 1 << 1.
            Pixels(
                [&](float px, float py) {
                    return PixelInputs(corners, {1, 0, 0}, px, py, true);
                },
                x & ~1u, y & ~1u, 1u << ((x & 1) + 2 * (y & 1)), {at[2], at[2], at[2], at[2]});
        }
    }
}

void Renderer::Triangle(const std::array<const Vertex*, 3>& corners) {
    if (IsCulled(corners)) {
        return;
    }
    std::array<std::array<float, 3>, 3> at;
    std::transform(corners.begin(), corners.end(), at.begin(),
                   [this](const Vertex* corner) { return ToWindow(*corner); });
    const auto area = [](const std::array<float, 3>& a, const std::array<float, 3>& b, float x,
                         float y) {
        // Twice the signed area of a, b and the point: positive when they turn clockwise on the
        // screen.
        return (b[0] - a[0]) * (y - a[1]) - (b[1] - a[1]) * (x - a[0]);
    };
    const float whole = area(at[0], at[1], at[2][0], at[2][1]);
    // A triangle without area has no pixels to draw, and the weights would divide by zero.
    if (whole == 0) {
        return;
    }
    const auto weights = [&](float x, float y) {
        // Each weight belongs to the corner opposite its edge, and the three add up to 1. Dividing
        // by the signed area makes them positive inside for either direction, so triangles that
        // face away are drawn too.
        return std::array<float, 3>{area(at[1], at[2], x, y) / whole,
                                    area(at[2], at[0], x, y) / whole,
                                    area(at[0], at[1], x, y) / whole};
    };
    const bool front = whole > 0;  // clockwise, as y grows downwards
    for (uint32_t y = 0; y < test_.height; y += 2) {
        for (uint32_t x = 0; x < test_.width; x += 2) {
            uint32_t covered = 0;
            std::array<float, 4> depths{};
            for (uint32_t i = 0; i < 4; i++) {
                const uint32_t px = x + (i & 1);
                const uint32_t py = y + (i >> 1);
                const auto share =
                    weights(static_cast<float>(px) + 0.5f, static_cast<float>(py) + 0.5f);
                const size_t pixel = py * test_.width + px;
                // The bounds come before `drawn_`, whose index would otherwise belong to another
                // row or to none. The small negative limit lets both triangles claim a pixel on
                // their common edge, and `drawn_` gives it to the first. It also means that within
                // a draw a later triangle can't cover an earlier one.
                if (px < test_.width && py < test_.height && !drawn_[pixel] &&
                    std::all_of(share.begin(), share.end(), [](float s) { return s >= -1e-6f; })) {
                    covered |= 1u << i;
                    drawn_[pixel] = true;
                }
                depths[i] = share[0] * at[0][2] + share[1] * at[1][2] + share[2] * at[2][2];
            }
            if (covered != 0) {
                Pixels(
                    [&](float px, float py) {
                        return PixelInputs(corners, weights(px, py), px, py, front);
                    },
                    x, y, covered, depths);
            }
        }
    }
}

// How far a value may be off: it follows its size.
float ValueTolerance(const ShaderCase& test, float expected) {
    // A share of the size plus a fixed part, so an expected 0 has a margin too: 2 may be off by
    // 0.003, or by 0.03 if the case's tolerance is above 1.
    const float factor = test.tolerance > 1 ? 10.0f : 1.0f;
    return factor * (0.001f * std::fabs(expected) + 0.001f);
}

}  // namespace

std::vector<ShaderCase> ShaderCases_Read(const std::string& path) {
    std::ifstream file(path);
    // Not fatal: without the file the loop reads nothing and the result is empty.
    EXPECT_TRUE(file.good()) << path;
    Reader reader;
    for (std::string line; std::getline(file, line);) {
        std::istringstream words(line);
        const ShaderCaseRow row{std::istream_iterator<std::string>(words), {}};
        if (!row.empty() && row[0][0] != '|') {
            reader.Row(row);
        }
    }
    return reader.Take();
}

void ShaderCases_Check(const ShaderCase& test, const ShaderCaseTranslate& translate) {
    SCOPED_TRACE(test.name);
    // One renderer serves the whole case, so a draw sees the colours and depths that earlier ones
    // left.
    Renderer renderer(test);
    for (const ShaderCaseDraw& draw : test.draws) {
        // These are this draw's own, as Geometry puts the geometry program in the place of the
        // vertex program.
        ShaderCasePrograms programs = translate(draw);
        if (programs.vertex == nullptr || programs.pixel == nullptr) {
            ADD_FAILURE() << "a draw has no programs";
            return;
        }
        renderer.Draw(draw, &programs);
    }
    ShaderCases_CompareResults(test, [&](uint32_t target, uint32_t x, uint32_t y) {
        return renderer.Color(target, x, y);
    });
}

void ShaderCases_CompareResults(const ShaderCase& test, const ShaderCaseReadPixel& read) {
    for (const ShaderCaseResult& result : test.results) {
        const VMGIFloats color = read(result.target, result.x, result.y);
        for (size_t i = 0; i < 4; i++) {
            const float expected = result.color[i];
            const float drawn = result.bytes ? std::clamp(color[i], 0.0f, 1.0f) * 255.0f : color[i];
            // The extra half makes up for rounding to whole bytes: with a tolerance of 1, an
            // expected 128 accepts 126.5 to 129.5.
            const float tolerance = result.bytes ? static_cast<float>(test.tolerance) + 0.5f
                                                 : ValueTolerance(test, expected);
            EXPECT_NEAR(drawn, expected, tolerance)
                << (result.bytes ? "pixel" : "value") << result.target << " " << result.x << " "
                << result.y << ", channel " << i;
        }
    }
}

ShaderCaseVertices ShaderCases_MakeVertices(const ShaderCase& test, const ShaderCaseDraw& draw) {
    ShaderCaseVertices result = {.inputs = {}, .values = {}, .count = draw.point ? 1u : 4u};
    std::vector<std::string> names;
    for (const ShaderCaseSignature& row : draw.settings->vertex.signature) {
        if (row.input && !row.name.starts_with("sv_vertexid")) {
            result.inputs.push_back(row.reg);
            names.push_back(row.name);
        }
    }
    // Corners have the same order as in Renderer::Draw, so the two agree on the triangles.
    for (uint32_t i = 0; i < result.count; i++) {
        const float x = draw.place[(i & 1) != 0 ? 2 : 0];
        const float y = draw.place[(i & 2) != 0 ? 3 : 1];
        for (const std::string& name : names) {
            VMGIFloats value{0, 0, 0, 1};
            if (name.starts_with("position") && draw.point) {
                value = {draw.place[0], draw.place[1], draw.place[2], 1};
            } else if (name.starts_with("position")) {
                // No shift for whole pixel centres is applied here, unlike in Renderer::Draw.
                value = {2 * x / static_cast<float>(test.width) - 1,
                         1 - 2 * y / static_cast<float>(test.height), draw.place[4], 1};
            } else if (const auto input = draw.inputs.find(name); input != draw.inputs.end()) {
                // The same sums and defaults as in RunVertex; the two have to change together.
                for (size_t c = 0; c < 4; c++) {
                    value[c] = input->second.value[c] +
                               input->second.perX[c] * (x - draw.place[0]) +
                               input->second.perY[c] * (y - draw.place[1]);
                }
            } else if (name == "color0") {
                value = {1, 1, 1, 1};
            }
            // Values lie vertex after vertex: input k of vertex v is at v * inputs.size() + k.
            result.values.push_back(value);
        }
    }
    return result;
}

std::shared_ptr<VMGIInterpreter> ShaderCases_PlainVertexProgram() {
    static constexpr struct {
        VMGISemantic semantic;
        uint32_t index;
    } attributes[] = {{VMGI_SEMANTIC_POSITION, 0}, {VMGI_SEMANTIC_COLOR, 0},
                      {VMGI_SEMANTIC_COLOR, 1},    {VMGI_SEMANTIC_GENERIC, 0},
                      {VMGI_SEMANTIC_GENERIC, 1},  {VMGI_SEMANTIC_GENERIC, 2},
                      {VMGI_SEMANTIC_GENERIC, 3}};
    const VMGIProgramPtr program = VMGIProgram_Create(VMGI_PROGRAM_VERTEX);
    for (const auto& [semantic, index] : attributes) {
        // Each output gets the input of the same semantic unchanged, so positions have to arrive
        // in clip space. Without names from the caller, RunVertex feeds the GENERIC ones from
        // texcoord0 to texcoord3.
        VMGIEmit_Instruction(program.get(), VMGI_OP_MOV,
                             {VMGIEmit_DeclareOutput(program.get(), semantic, index)},
                             {VMGIEmit_DeclareInput(program.get(), semantic, index)});
    }
    VMGIProgramResult result;
    EXPECT_TRUE(VMGIProgram_Finalize(program.get(), &result));
    return std::make_shared<VMGIInterpreter>(result.tokens);
}
