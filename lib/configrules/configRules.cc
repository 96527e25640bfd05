#include "lib/configrules/configRules.h"

#include <regex.h>
#include <strings.h>

#include <atomic>
#include <cerrno>
#include <cstdio>
#include <list>
#include <string_view>
#include <utility>
#include <vector>

#include "lib/dict/dictionary.h"
#include "lib/log/log.h"
#include "lib/misc/posix.h"
#include "lib/misc/util.h"
#include "lib/string/strUtil.h"
#include "lib/user/msg.h"

namespace {

enum class Operator { Prefix, Suffix, Regex, Match };

struct RegexDeleter {
    void operator()(regex_t* regex) const {
        regfree(regex);
        delete regex;
    }
};
using RegexPtr = std::unique_ptr<regex_t, RegexDeleter>;

struct Test {
    Operator op = Operator::Match;
    bool exactCase = false;
    bool negate = false;
};

struct Expression {
    Test test;
    std::string pattern;
    RegexPtr regex;  // Operator::Regex only
    unsigned line = 0;
};

struct Rule {
    int id;
    std::string name;
    std::vector<Expression> vms;
    std::vector<Expression> keys;
    std::vector<Expression> accepted;
    std::vector<Expression> rejected;
};

bool IsEqual(std::string_view a, std::string_view b, bool exactCase) {
    return exactCase ? a == b : a.size() == b.size() && StrUtil_StartsWithNoCase(a, b);
}

bool Holds(const Expression& expression, const char* text) {
    const std::string_view value = text;
    const std::string_view pattern = expression.pattern;
    const bool exactCase = expression.test.exactCase;
    bool holds = false;
    switch (expression.test.op) {
        case Operator::Prefix:
            holds = IsEqual(value.substr(0, pattern.size()), pattern, exactCase);
            break;
        case Operator::Suffix:
            holds = value.size() >= pattern.size() &&
                    IsEqual(value.substr(value.size() - pattern.size()), pattern, exactCase);
            break;
        case Operator::Regex:
            holds = regexec(expression.regex.get(), text, 0, nullptr, 0) == 0;
            break;
        case Operator::Match:
            holds = IsEqual(value, pattern, exactCase);
            break;
    }
    return holds != expression.test.negate;
}

const Expression* FirstThatHolds(const std::vector<Expression>& expressions, const char* text) {
    for (const Expression& expression : expressions) {
        if (Holds(expression, text)) {
            return &expression;
        }
    }
    return nullptr;
}

bool Applies(const Rule& rule, const char* vmName, const char* key) {
    return (vmName == nullptr || FirstThatHolds(rule.vms, vmName) != nullptr) &&
           (key == nullptr || FirstThatHolds(rule.keys, key) != nullptr);
}

// --- Reading a file ---

struct Token {
    std::string text;
    bool isString = false;  // it stood in double quotes
};

// False when the line is malformed.
bool Split(std::string_view line, std::vector<Token>* tokens) {
    constexpr std::string_view kSpace = " \t\v\f\r";
    size_t at = 0;
    while ((at = line.find_first_not_of(kSpace, at)) != std::string_view::npos && line[at] != '#') {
        Token token;
        if (line[at] == '{' || line[at] == '}') {
            token.text = line[at++];
        } else if (line[at] == '"') {
            token.isString = true;
            for (at++;; at++) {
                if (at == line.size()) {
                    return false;
                }
                if (line[at] == '"' && (++at == line.size() || line[at] != '"')) {
                    break;
                }
                token.text += line[at];
            }
            if (at < line.size() && line[at] != '#' && kSpace.find(line[at]) == kSpace.npos) {
                return false;
            }
        } else {
            while (at < line.size() && line[at] != '#' && kSpace.find(line[at]) == kSpace.npos) {
                if (line[at] == '"' || line[at] == '{' || line[at] == '}') {
                    return false;
                }
                token.text += line[at++];
            }
        }
        tokens->push_back(std::move(token));
    }
    return true;
}

bool ParseOperator(const Token& token, Test* test) {
    constexpr struct {
        const char* name;
        Operator op;
        bool exactCase;
    } kOperators[] = {
        {"prefix", Operator::Prefix, false}, {"prefix_case", Operator::Prefix, true},
        {"suffix", Operator::Suffix, false}, {"suffix_case", Operator::Suffix, true},
        {"regex", Operator::Regex, false},   {"regex_case", Operator::Regex, true},
        {"match", Operator::Match, false},   {"match_case", Operator::Match, true},
    };
    std::string_view name = token.text;
    const bool negate = name.starts_with('!');
    name.remove_prefix(negate ? 1 : 0);
    for (const auto& row : kOperators) {
        if (!token.isString && name == row.name) {
            *test = {row.op, row.exactCase, negate};
            return true;
        }
    }
    return false;
}

// Empty on success, else why the pattern isn't a regular expression.
std::string Compile(Expression* expression) {
    if (expression->test.op != Operator::Regex) {
        return {};
    }
    auto regex = std::make_unique<regex_t>();
    const int error =
        regcomp(regex.get(), expression->pattern.c_str(),
                REG_EXTENDED | REG_NOSUB | (expression->test.exactCase ? 0 : REG_ICASE));
    if (error != 0) {
        char text[256];
        regerror(error, regex.get(), text, sizeof text);
        return text;
    }
    expression->regex.reset(regex.release());
    return {};
}

enum class State { Declaration, BlockStart, Body };

// Reads a rules file line by line. Every complaint is a warning with the line's number.
class Parser {
  public:
    explicit Parser(std::list<Rule>* rules) : rules_(rules) {}

    // False when the line is wrong.
    bool TakeLine(std::string_view text) {
        line_++;
        std::vector<Token> tokens;
        if (Split(text, &tokens) && (tokens.empty() || TakeTokens(tokens))) {
            return true;
        }
        switch (state_) {
            case State::Declaration:
                Warning(
                    "ConfigRulesFile %u: Syntax error in rule file while looking for rule "
                    "declaration.\n",
                    line_);
                break;
            case State::BlockStart:
                Warning(
                    "ConfigRulesFile %u: Syntax error in rule file while looking for rule "
                    "start block.\n",
                    line_);
                break;
            case State::Body:
                Warning(
                    "ConfigRulesFile %u: Syntax error in rule file while looking for rule "
                    "expressions or rule end block.\n",
                    line_);
                break;
        }
        return false;
    }

    bool Finish() {
        if (state_ != State::Declaration) {
            Warning("ConfigRulesFile %u: Syntax error in rule file.  Unterminated rule \"%s\".\n",
                    line_, rules_->back().name.c_str());
        }
        return state_ == State::Declaration;
    }

  private:
    static bool Is(const Token& token, const char* word) {
        return !token.isString && token.text == word;
    }

    bool TakeTokens(const std::vector<Token>& tokens) {
        switch (state_) {
            case State::Declaration:
                return Is(tokens[0], "rule") && TakeDeclaration(tokens);
            case State::BlockStart:
                if (!Is(tokens[0], "{")) {
                    return false;
                }
                if (tokens.size() > 1) {
                    Warning("ConfigRulesFile %u: Garbage after rule start block character.\n",
                            line_);
                    return false;
                }
                state_ = State::Body;
                return true;
            case State::Body:
                return TakeBodyLine(tokens);
        }
        return false;
    }

    bool TakeDeclaration(const std::vector<Token>& tokens) {
        static std::atomic<int> nextId = 0;
        if (tokens.size() != 2) {
            Warning(
                "ConfigRulesFile %u: Invalid number of tokens in rule declaration.  Second "
                "token invalid or missing.\n",
                line_);
            return false;
        }
        if (!tokens[1].isString) {
            Warning("ConfigRulesFile %u: String literal expected after rule keyword.\n", line_);
            return false;
        }
        rules_->push_back({nextId++, tokens[1].text, {}, {}, {}, {}});
        state_ = State::BlockStart;
        return true;
    }

    bool TakeBodyLine(const std::vector<Token>& tokens) {
        Rule* rule = &rules_->back();
        if (Is(tokens[0], "}")) {
            if (tokens.size() > 1) {
                Warning("ConfigRulesFile %u: Garbage after rule end block character.\n", line_);
                return false;
            }
            state_ = State::Declaration;
            return true;
        }
        if (Is(tokens[0], "vm")) {
            return TakeCondition(tokens, rule->name, &rule->vms);
        }
        if (Is(tokens[0], "key")) {
            return TakeCondition(tokens, rule->name, &rule->keys);
        }
        if (Is(tokens[0], "accept")) {
            return TakeValidation(tokens, rule->name, &rule->accepted);
        }
        return Is(tokens[0], "reject") && TakeValidation(tokens, rule->name, &rule->rejected);
    }

    bool TakeCondition(const std::vector<Token>& tokens, const std::string& rule,
                       std::vector<Expression>* expressions) {
        Expression expression;
        if (tokens.size() < 2 || !ParseOperator(tokens[1], &expression.test)) {
            Warning(
                "ConfigRulesFile %u: Invalid match operator in match expression in body of "
                "rule \"%s\".\n",
                line_, rule.c_str());
            return false;
        }
        const std::string error = TakePattern(tokens, rule, &expression);
        if (!error.empty()) {
            Warning("ConfigRulesFile %u: Bad regular expression in match expression.  %s\n", line_,
                    error.c_str());
        }
        return Add(std::move(expression), expressions);
    }

    bool TakeValidation(const std::vector<Token>& tokens, const std::string& rule,
                        std::vector<Expression>* expressions) {
        Expression expression;
        if (tokens.size() < 2 || !ParseOperator(tokens[1], &expression.test)) {
            Warning(
                "ConfigRulesFile %u: Invalid match operator in validate expression in body of "
                "rule \"%s\".\n",
                line_, rule.c_str());
            return false;
        }
        const std::string error = TakePattern(tokens, rule, &expression);
        if (!error.empty()) {
            Warning("ConfigRulesFile %u: Bad regular expression in validate expression.  %s\n",
                    line_, error.c_str());
        }
        return Add(std::move(expression), expressions);
    }

    // Leaves the line number 0 when the pattern can't be used. The result is a regular expression's
    // error.
    std::string TakePattern(const std::vector<Token>& tokens, const std::string& rule,
                            Expression* expression) {
        if (tokens.size() != 3) {
            Warning(
                "ConfigRulesFile %u: Invalid number of tokens in match expression in body of "
                "rule \"%s\".  Third token invalid or missing.\n",
                line_, rule.c_str());
            return {};
        }
        if (!tokens[2].isString) {
            Warning(
                "ConfigRulesFile %u: String literal expected in third token of match "
                "expression in body of rule \"%s\".\n",
                line_, rule.c_str());
            return {};
        }
        expression->pattern = tokens[2].text;
        std::string error = Compile(expression);
        expression->line = error.empty() ? line_ : 0;
        return error;
    }

    static bool Add(Expression expression, std::vector<Expression>* expressions) {
        if (expression.line == 0) {
            return false;
        }
        expressions->push_back(std::move(expression));
        return true;
    }

    std::list<Rule>* const rules_;
    State state_ = State::Declaration;
    unsigned line_ = 0;
};

}  // namespace

struct ConfigRules {
    std::list<Rule> rules;
};

ConfigRulesPtr ConfigRules_Create() { return ConfigRulesPtr(new ConfigRules); }

void ConfigRules_Destroy(ConfigRules* rules) { delete rules; }

ConfigRulesLoad ConfigRules_LoadFile(ConfigRules* rules, const std::string& path,
                                     ConfigRulesErrors errors) {
    const std::unique_ptr<FILE, int (*)(FILE*)> file(Posix_Fopen(path, "re"), fclose);
    if (file == nullptr) {
        return ConfigRulesLoad::NoFile;
    }
    Parser parser(&rules->rules);
    std::string line;
    bool isGood = true;
    UtilReadLine read;
    while ((read = Util_ReadLine(file.get(), &line)) == UtilReadLine::Line) {
        isGood &= parser.TakeLine(line);
        if (!isGood && errors == ConfigRulesErrors::Stop) {
            return ConfigRulesLoad::Errors;
        }
    }
    isGood &= parser.Finish() && read == UtilReadLine::End;
    return isGood ? ConfigRulesLoad::Loaded : ConfigRulesLoad::Errors;
}

void ConfigRules_Prune(ConfigRules* rules, const char* vmName, const char* key) {
    rules->rules.remove_if([vmName, key](const Rule& rule) { return !Applies(rule, vmName, key); });
}

bool ConfigRules_Validate(const ConfigRules* rules, const char* vmName, const char* key,
                          const char* value) {
    if (value == nullptr) {
        return true;
    }
    for (const Rule& rule : rules->rules) {
        if (!Applies(rule, vmName, key)) {
            continue;
        }
        const char* shown =
            key != nullptr && Dictionary_IsSecretName(key) ? "<not printed>" : value;
        if (FirstThatHolds(rule.rejected, value) != nullptr) {
            Msg_AppendFormatted(
                "@&!*@*@(msg.configrules.validate.failed.reject)Invalid value "
                "\"%s\" for configuration key \"%s\".  The value was rejected by "
                "rule \"%s\".\n",
                shown, key != nullptr ? key : "", rule.name.c_str());
            return false;
        }
        if (!rule.accepted.empty() && FirstThatHolds(rule.accepted, value) == nullptr) {
            Msg_AppendFormatted(
                "@&!*@*@(msg.configrules.validate.failed.accept)Invalid value "
                "\"%s\" for configuration key \"%s\".  The value was not accepted "
                "by rule \"%s\".\n",
                shown, key != nullptr ? key : "", rule.name.c_str());
            return false;
        }
    }
    return true;
}

int ConfigRules_GetRuleIds(const ConfigRules* rules, std::span<int> ids) {
    size_t count = 0;
    for (const Rule& rule : rules->rules) {
        if (count < ids.size()) {
            ids[count] = rule.id;
        }
        count++;
    }
    return static_cast<int>(count);
}

std::optional<std::string> ConfigRules_GetRuleName(const ConfigRules* rules, int id) {
    for (const Rule& rule : rules->rules) {
        if (rule.id == id) {
            return rule.name;
        }
    }
    return std::nullopt;
}
