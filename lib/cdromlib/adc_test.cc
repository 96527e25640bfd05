/*
 * Feeds short code sequences to the decoder and checks the result, the bytes written up to a
 * failure, and that success uses up the input.
 */
#include "lib/cdromlib/adc.h"

#include <gtest/gtest.h>

#include <string>
#include <string_view>

using namespace std::string_view_literals;

namespace {

TEST(Adc, Decompresses) {
    // Tag 3C repeats (3C >> 2) + 3 = 18 bytes, so one literal and this run fill 19. With room for
    // 17 and nothing to refer to, ADC_CUT_SHORT wins, as the room is checked first. Literals are
    // split where a letter would extend the hex escape.
    const struct {
        std::string_view in;
        size_t room;
        ADCResult result;
        std::string out;
    } cases[] = {
        {"", 0, ADC_DONE, ""},
        {"\x82"
         "abc",
         8, ADC_DONE, "abc"},
        {"\x80x\x3C\x00"sv, 19, ADC_DONE, std::string(19, 'x')},
        {"\x81"
         "ab\x40\x00\x01"sv,
         6, ADC_DONE, "ababab"},
        {"\x81"
         "ab\x40\x00\x02"sv,
         6, ADC_BAD_REFERENCE, "ab"},
        {"\x3C\x00"sv, 18, ADC_BAD_REFERENCE, ""},
        {"\x3C\x00"sv, 17, ADC_CUT_SHORT, ""},
        {"\x80x\x10", 8, ADC_CUT_SHORT, "x"},
        {"\x80x\x50\x00"sv, 8, ADC_CUT_SHORT, "x"},
        {"\x83"
         "abc",
         8, ADC_CUT_SHORT, ""},
        {"\x82"
         "abc",
         2, ADC_CUT_SHORT, ""},
    };
    for (size_t i = 0; i < std::size(cases); i++) {
        SCOPED_TRACE(i);
        // "earlier" lies before the window: nothing may be repeated from it.
        std::string out = "earlier" + std::string(cases[i].room, '-');
        ADCStream stream = {reinterpret_cast<const uint8_t*>(cases[i].in.data()),
                            cases[i].in.size(), reinterpret_cast<uint8_t*>(&out[7]), cases[i].room};
        EXPECT_EQ(ADC_Decompress(&stream), cases[i].result);
        // The room used up is the amount written, after failures too.
        EXPECT_EQ(out.substr(7, cases[i].room - stream.outLeft), cases[i].out);
        if (cases[i].result == ADC_DONE) {
            EXPECT_EQ(stream.inLeft, 0u);
        }
    }
}

}  // namespace
