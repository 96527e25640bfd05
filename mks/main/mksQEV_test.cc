#include "mks/main/mksQEV.h"

#include <gmock/gmock.h>

#include "lib/log/testing/logTest.h"

namespace {

using testing::EndsWith;
using Displays = std::optional<std::vector<MKSDisplayRect>>;

class Topology : public LogTest {};

TEST_F(Topology, TextsOfClients) {
    const struct {
        std::string text;
        Displays displays;
        std::string logged;
    } kCases[] = {
        {"1 0 0 800 600  ", {{{0, 0, 800, 600}}}, ""},
        {"2,-800,+0,0,600,0,0,1024,768,.", {{{-800, 0, 0, 600}, {0, 0, 1024, 768}}}, ""},
        {"1 0 0 800 600", {}, "Unexpected end of buffer"},
        {"1 0 0 800 600 ", {}, "Unexpected end of buffer"},
        {"2 0 0 800 600  ", {}, "Error parsing ' '"},
        {"1 0 x 800 600  ", {}, "Error parsing 'x 800 600  '"},
        {std::string("1 0 0 8 \0 600  ", 15), {}, "Error parsing ''"},
        {"999999999 0 0 800 600  ", {}, "Error parsing ' '"},
        {"0 ", Displays(std::in_place), "Empty DisplayTopology binary blob."},
        {"", Displays(std::in_place), "Empty DisplayTopology binary blob."},
        {"1 \xFF", {}, ""},
    };
    StartFile();
    size_t lines = 0;
    for (const auto& c : kCases) {
        const std::span bytes(reinterpret_cast<const uint8_t*>(c.text.data()), c.text.size());
        EXPECT_EQ(MKSQEV_DeserializeDisplayTopology(bytes), c.displays) << c.text;
        const std::vector<std::string> log = Lines();
        EXPECT_EQ(log.size() - lines, c.logged.empty() ? 0u : 1u) << c.text;
        if (log.size() > lines) {
            EXPECT_THAT(log.back(), EndsWith(c.logged)) << c.text;
        }
        lines = log.size();
    }
}

}  // namespace
