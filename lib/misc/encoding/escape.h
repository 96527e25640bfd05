// Putting arbitrary bytes into text, and getting them back.
//
// Texts may hold NULs. Pure functions of their arguments.
#pragma once

#include <array>
#include <cstddef>
#include <string>
#include <string_view>

// By byte value: whether the byte is to be escaped. Flag the escape byte itself, or decoding can't
// tell.
using EscapeTable = std::array<bool, 256>;

// Every flagged byte becomes the escape byte and two upper-case hexadecimal digits ("|0A").
std::string Escape_Encode(char escape, const EscapeTable& table, std::string_view bytes);
// The same with a text before the digits ("\x0A"): for people, not for decoding.
std::string Escape_EncodeStr(std::string_view escape, const EscapeTable& table,
                             std::string_view bytes);
// The reverse. An escape byte without two digits (of either case) stays as it is.
std::string Escape_Decode(char escape, std::string_view text);
// The same into a buffer, with a NUL. False, with the buffer as it was, when it doesn't fit.
bool Escape_DecodeToBuffer(char escape, std::string_view text, char* buffer, size_t size);

// One word for a POSIX shell, whatever it holds.
std::string Escape_ShellSingleQuote(std::string_view text);
// A basic regular expression that matches exactly this text.
std::string Escape_BRE(std::string_view text);
// Backslashes before commas and backslashes: an element of a comma-separated list.
std::string Escape_Comma(std::string_view text);

std::string Escape_CRLFToLF(std::string_view text);

// Where the first `wanted` stands that isn't escaped, or npos. An escaped escape byte doesn't
// escape the next one.
size_t Escape_FindUnescaped(char escape, std::string_view text, char wanted);
// Removes the escape bytes and keeps the byte after each.
std::string Escape_Strip(char escape, std::string_view text);
// "\n", "\\" and backslashes with three octal digits ("\040", as mount tables have them) become the
// byte they stand for. Other backslashes stay.
void Escape_UnescapeInPlace(std::string* text);
