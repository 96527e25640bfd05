/*
 * Looks the first word of the text up in a table and calls that entry's function, which returns
 * its whole answer as a string. The functions read a virtual CPU's saved context and change
 * nothing in it. Helpers cut words out of string views without copying, so the views hold only as
 * long as the caller's text.
 */
#include <algorithm>
#include <charconv>

#include "lib/string/str.h"
#include "vmcore/debugStub/debugStubInt.h"

namespace {

struct Command {
    std::string_view name;
    std::string_view help;
    std::string (*run)(std::string_view arguments, const VCPUContext& context);
};

// Declared ahead because the table below points to them, while Help itself walks the table.
std::string Help(std::string_view arguments, const VCPUContext& context);
std::string ShowRegister(std::string_view name, const VCPUContext& context);

constexpr Command kCommands[] = {
    {"help", "Use \"monitor help <command>\" to get detailed help.", Help},
    {"r",
     "Dump hidden register.  Usage: r <register name>\n"
     "supported registers include:\n"
     "   cr0 \n   cr2 \n   cr3 \n   cr4 \n   cs  \n   ss  \n   ds  \n   es  \n   fs  \n   gs  \n"
     "   gdtr\n   idtr \n   ldtr \n",
     ShowRegister},
};

std::string_view SkipBlanks(std::string_view text) {
    // Text that is empty or all blanks gives npos, which substr would answer with an exception;
    // the minimum turns it into the size and so into an empty view.
    return text.substr(std::min(text.find_first_not_of(" \t"), text.size()));
}

std::string_view FirstWord(std::string_view text) {
    return text.substr(0, text.find_first_of(" \t"));
}

// The name must match as a whole, so "rx" doesn't find "r". Blanks in front would make the first
// word empty, so callers skip them beforehand.
const Command* FindCommand(std::string_view text) {
    const auto* const found = std::ranges::find(kCommands, FirstWord(text), &Command::name);
    return found != std::end(kCommands) ? found : nullptr;
}

std::string Help(std::string_view arguments, const VCPUContext&) {
    if (const Command* const command = FindCommand(arguments)) {
        return std::string(command->help) + "\n";
    }
    // An unknown command ends up here just like an empty argument.
    std::string text = "Supported monitor commands:\n";
    for (const Command& command : kCommands) {
        text += "   " + std::string(command.name) + "\n";
    }
    return text + "Please use \"monitor help <command>\" to get details.\n";
}

std::string ShowControlRegister(std::string_view digits, const VCPUContext& context) {
    int number = 0;
    std::from_chars(digits.data(), digits.data() + digits.size(), number);
    const uint64_t value = number == 0   ? context.cr0
                           : number == 2 ? context.cr2
                           : number == 3 ? context.cr3
                           : number == 4 ? context.cr4
                                         : context.cr8;
    return Str_AsprintfOrPanic("cr%d=0x%lx\n", number, value);
}

// The processor's own copy of the descriptor, which the tables may no longer have.
std::string ShowSegment(const std::string& name, int number, const VCPUContext& context) {
    constexpr uint32_t kProtectedMode = 1;
    if ((context.cr0 & kProtectedMode) == 0) {
        return "Sorry, dumping " + name + " is not supported in real mode.\n";
    }
    const VCPUSegmentCache& cache = context.segments[number];
    // The shift binds tighter than the mask. Rights of 0xc0f3 give type 3, s 1, dpl 3, p 1 and db
    // 1.
    const auto bits = [&](int first, int mask) { return cache.rights >> first & mask; };
    return Str_AsprintfOrPanic(
        "%s 0x%x base 0x%08lx limit 0x%08x type 0x%01x s %d dpl %d p %d db %d\n",
        number == VCPU_LDTR ? "ldtr sel" : name.c_str(), context.selectors[number], cache.base,
        cache.limit, bits(0, 15), bits(4, 1), bits(5, 3), bits(7, 1), bits(14, 1));
}

std::string ShowRegister(std::string_view arguments, const VCPUContext& context) {
    const std::string name(FirstWord(arguments));
    if (name == "gdtr") {
        return Str_AsprintfOrPanic("gdtr base=0x%lx limit=0x%x\n", uint64_t{context.gdtr.base},
                                   context.gdtr.limit);
    }
    if (name == "idtr") {
        return Str_AsprintfOrPanic("idtr base=0x%lx limit=0x%x\n", uint64_t{context.idtr.base},
                                   context.idtr.limit);
    }
    if (name.starts_with("cr")) {
        return ShowControlRegister(std::string_view(name).substr(2), context);
    }
    // The position in this list is the index into the context's segments and selectors, so its
    // order has to follow theirs: "ss" gives 2.
    constexpr std::string_view kSegments[] = {"es", "cs", "ss", "ds", "fs", "gs", "ldtr"};
    const auto* const segment = std::ranges::find(kSegments, name);
    return segment != std::end(kSegments)
               ? ShowSegment(name, static_cast<int>(segment - kSegments), context)
               : "";
}

}  // namespace

// For "  r  cr3" the leading blanks go first, "r" is found, and its function gets "cr3". Cutting
// off the name's length stays within the text, since the first word equals the name.
std::string DebugStubRunCommand(std::string_view text, const VCPUContext& context) {
    text = SkipBlanks(text);
    const Command* const command = FindCommand(text);
    return command != nullptr ? command->run(SkipBlanks(text.substr(command->name.size())), context)
                              : "This command is unimplemented. Please try \"monitor help\".\n";
}
