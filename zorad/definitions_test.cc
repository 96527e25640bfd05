// What clients know of the management modules, so that no change of a definition breaks them
// unseen.
#include <algorithm>
#include <cstdlib>
#include <fstream>
#include <iterator>
#include <map>
#include <regex>
#include <span>
#include <sstream>
#include <string>
#include <vector>

#include "gmock/gmock.h"
#include "zorad/definition.h"

namespace {

// Clients know the members of a message, and the values of an enumeration, by their numbers, which
// are their places in the definition. Lists of them, as "Serial.SerialInfo" with "string label" and
// so on.
struct List {
    std::string name;
    std::vector<std::string> members;
};

std::string Read(const std::string& path) {
    std::ifstream file(QEV_SOURCE_DIR "/zorad/" + path);
    EXPECT_TRUE(file) << path;
    return {std::istreambuf_iterator<char>(file), {}};
}

// Without the words behind a member's name, which clients don't see: "string password secret".
std::vector<std::string> Members(const std::string& text) {
    static const std::regex kMember("\\s*(\\w+(\\s+\\w+(\\[\\])?)?)[^,;]*[,;]?\\s*");
    std::vector<std::string> members;
    for (std::sregex_iterator at(text.begin(), text.end(), kMember), end; at != end; ++at) {
        members.push_back(std::regex_replace((*at)[1].str(), std::regex("\\s+"), " "));
    }
    return members;
}

std::vector<List> ReadDefinition(const std::string& module) {
    static const std::regex kStatement(
        "(enum|record|union|op)\\s+(\\w+)\\s*[{(]([^})]*)[})]|field\\s+([^;]*);");
    const std::string text =
        std::regex_replace(Read("modules/" + module + ".zorad"), std::regex("//[^\n]*"), "");
    List fields = {module, {}};
    std::vector<List> lists;
    for (std::sregex_iterator at(text.begin(), text.end(), kStatement), end; at != end; ++at) {
        if ((*at)[4].matched) {
            fields.members.push_back(Members((*at)[4]).at(0));
        } else {
            const std::string separator =
                (*at)[1] == "op" ? "_" : ".";  // as the messages are named
            lists.push_back({module + separator + (*at)[2].str(), Members((*at)[3])});
            if ((*at)[1] == "union") {
                lists.back().members.push_back("bool unionUnset");  // zoradGen appends it
            }
        }
    }
    lists.push_back(fields);
    return lists;
}

std::string Line(const List& list) {
    std::string line = list.name + ":";
    for (const std::string& member : list.members) {
        line += (line.back() == ':' ? " " : ", ") + member;
    }
    return line;
}

// What was published once: clients that were built with it go on working.
TEST(ZoradDefinitions, KeepWhatClientsKnow) {
    std::map<std::string, std::vector<std::string>> lists;
    std::string published;
    for (const ZoradModule* const module : Zorad_GetModules()) {
        for (const List& list : ReadDefinition(module->name)) {
            lists[list.name] = list.members;
            published += Line(list) + "\n";
        }
    }
    std::istringstream known(Read("published.txt"));
    for (std::string line; std::getline(known, line);) {
        const size_t colon = line.find(':');
        const std::vector<std::string> members = Members(line.substr(colon + 1));
        std::vector<std::string> now = lists[line.substr(0, colon)];
        now.resize(std::min(now.size(), members.size()));
        EXPECT_EQ(now, members) << line.substr(0, colon)
                                << ": clients know these by their places. New ones go last.";
    }
    if (HasFailure()) {
        return;
    }
    if (getenv("QEV_UPDATE_DEFINITIONS") != nullptr) {
        std::ofstream(QEV_SOURCE_DIR "/zorad/published.txt") << published;
    }
    EXPECT_TRUE(Read("published.txt") == published)
        << "zorad/published.txt lacks new names: run this with QEV_UPDATE_DEFINITIONS=1.";
}

// A secret hides all that is below it.
void ExpectSecrets(const std::string& place, std::span<const ZoradMember> members) {
    static const std::regex kSecret("passw|token|authBlob|FileKey|vncKey$|^salt$",
                                    std::regex::icase);
    for (const ZoradMember& member : members) {
        if (!member.secret) {
            const bool text = member.type == ZoradType::String || member.type == ZoradType::Bytes;
            EXPECT_FALSE(text && std::regex_search(member.name, kSecret))
                << place << ": " << member.name;
            ExpectSecrets(place, member.members);
        }
    }
}

TEST(ZoradDefinitions, MarkSecrets) {
    for (const ZoradModule* const module : Zorad_GetModules()) {
        ExpectSecrets(module->name, module->fields);
        for (const ZoradOperation& operation : module->operations) {
            ExpectSecrets(std::string(module->name) + "." + operation.name, operation.arguments);
        }
    }
}

}  // namespace
