// Key locators as text.
//
//     zorvan:key/LOCATOR
//
//     LOCATOR   null/<ZORVAN-EMPTYSTRING>
//               rawkey/KEY                    text of CryptoKey_Export under a fixed password
//               phrase/ID/PARAMETERS
//               ldap/ID/HOST/DOMAIN/NUMBER/TRUE or FALSE/PATH
//               script/ID/COMMAND/SIGNATURE
//               role/ID/ROLE                  obfuscation, adminIdent, adminRecovery or server
//               fqid/<ZORVAN-NULL>/SERVER/KEY
//               list/(LOCATOR,LOCATOR...)
//               pair/(LOCATOR,KEYED HASH,DATA IN BASE64)
//
// In the elements in capitals all but letters and digits are "%" and two hex digits. The markers
// stand for an element without text and for one that is missing. Readers take names and markers in
// any case.
#include <algorithm>
#include <charconv>

#include "lib/crypto/percentText.h"
#include "lib/keyLocator/keyLocator.h"
#include "lib/keyLocator/keyLocatorInt.h"
#include "lib/misc/encoding/base64.h"
#include "lib/string/strUtil.h"

namespace {

constexpr std::string_view kScheme = "zorvan:key";
constexpr std::string_view kMissing = "<ZORVAN-NULL>";
constexpr std::string_view kEmpty = "<ZORVAN-EMPTYSTRING>";

// By KeyLocatorType, from 1, and by KeyLocatorRole.
constexpr std::string_view kTypes[] = {"null", "rawkey", "phrase", "ldap", "script",
                                       "role", "fqid",   "list",   "pair"};
constexpr std::string_view kRoles[] = {"obfuscation", "adminIdent", "adminRecovery", "server"};

// A key safe has 3 levels. Each costs the reader a stack frame.
constexpr int kMaxDepth = 32;

// The position in the table, or its size.
template <size_t size>
size_t FindName(const std::string_view (&names)[size], std::string_view name) {
    size_t i = 0;
    while (i < size && !StrUtil_EqualsNoCase(names[i], name)) {
        i++;
    }
    return i;
}

bool IsPlain(char c) {
    return (c >= '0' && c <= '9') || (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z');
}

// ---- Writing ---------------------------------------------------------------------------------

class Writer {
  public:
    explicit Writer(SecretText* text) : text_(text) {}

    KeyLocatorError Locator(const KeyLocator& locator) {
        text_->append(kTypes[locator.data.index()]);
        text_->push_back('/');
        return std::visit([this](const auto& data) { return Data(data); }, locator.data);
    }

  private:
    void Element(std::string_view element) {
        if (element.empty()) {
            text_->append(kEmpty);
        }
        PercentText_Append(element, IsPlain, text_);
    }
    void Element(const std::optional<std::string>& element) {
        if (element) {
            Element(std::string_view(*element));
        } else {
            text_->append(kMissing);
        }
    }
    template <typename... Elements>
    KeyLocatorError Path(const Elements&... elements) {
        const char* separator = "";
        ((text_->append(separator), Element(elements), separator = "/"), ...);
        return KeyLocatorError::Success;
    }

    KeyLocatorError Data(const KeyLocator::Null&) { return Path(std::string_view()); }
    KeyLocatorError Data(const KeyLocator::RawKey& data) {
        SecretText key;
        if (KeyLocatorWriteKey(KEY_LOCATOR_PASSWORD, data.key.get(), &key) !=
            CryptoError::Success) {
            return KeyLocatorError::CryptoFailed;
        }
        return Path(std::string_view(key));
    }
    KeyLocatorError Data(const KeyLocator::Phrase& data) {
        return Path(std::string_view(data.id), std::string_view(data.parameters));
    }
    KeyLocatorError Data(const KeyLocator::LDAP& data) {
        return Path(std::string_view(data.id), data.host, data.domain,
                    std::string_view(std::to_string(data.port)),
                    std::string_view(data.secure ? "TRUE" : "FALSE"), std::string_view(data.path));
    }
    KeyLocatorError Data(const KeyLocator::Script& data) {
        return Path(std::string_view(data.id), std::string_view(data.command), data.signature);
    }
    KeyLocatorError Data(const KeyLocator::Role& data) {
        return Path(std::string_view(data.id), kRoles[static_cast<size_t>(data.role)]);
    }
    KeyLocatorError Data(const KeyLocator::FQID& data) {
        return Path(std::optional<std::string>(), std::string_view(data.server),
                    std::string_view(data.key));
    }
    KeyLocatorError Data(const KeyLocator::List& data) {
        const char* separator = "(";
        for (const KeyLocator& member : data.members) {
            text_->append(separator);
            const KeyLocatorError error = Locator(member);
            if (error != KeyLocatorError::Success) {
                return error;
            }
            separator = ",";
        }
        text_->append(data.members.empty() ? "()" : ")");
        return KeyLocatorError::Success;
    }
    KeyLocatorError Data(const KeyLocator::Pair& data) {
        text_->push_back('(');
        const KeyLocatorError error = Locator(*data.locker);
        if (error != KeyLocatorError::Success) {
            return error;
        }
        text_->push_back(',');
        Element(std::string_view(CryptoKeyedHash_GetName(data.keyedHash)));
        text_->push_back(',');
        Element(std::string_view(Base64_EasyEncode(data.data.data(), data.data.size())));
        text_->push_back(')');
        return KeyLocatorError::Success;
    }

    SecretText* text_;
};

// ---- Reading ---------------------------------------------------------------------------------

class Reader {
  public:
    explicit Reader(std::string_view text) : text_(text) {}

    bool AtEnd() const { return text_.empty(); }

    // The element up to `terminator` or the end, and past the terminator. False when it is empty or
    // badly encoded.
    bool Element(char terminator, std::optional<SecretText>* element) {
        const std::string_view encoded = text_.substr(0, text_.find(terminator));
        text_.remove_prefix(std::min(encoded.size() + 1, text_.size()));
        bool valid;
        *element = PercentText_Decode(encoded, &valid);
        if (StrUtil_EqualsNoCase(encoded, kMissing)) {
            element->reset();
        } else if (StrUtil_EqualsNoCase(encoded, kEmpty)) {
            (*element)->clear();
        }
        return valid && !encoded.empty();
    }
    // For a text that has to be there, and one that may be missing.
    bool Element(char terminator, SecretText* element) {
        std::optional<SecretText> read;
        if (!Element(terminator, &read) || !read) {
            return false;
        }
        *element = std::move(*read);
        return true;
    }
    bool Element(char terminator, std::string* element) {
        SecretText read;
        const bool valid = Element(terminator, &read);
        element->assign(read);
        return valid;
    }
    bool Element(char terminator, std::optional<std::string>* element) {
        std::optional<SecretText> read;
        const bool valid = Element(terminator, &read);
        *element = read ? std::optional<std::string>(*read) : std::nullopt;
        return valid;
    }

    // `terminator` ends a locator: "/" outside of parentheses, "," within.
    KeyLocatorError Locator(char terminator, int depth, KeyLocator* locator) {
        std::string type;
        if (!Element('/', &type)) {
            return KeyLocatorError::BadText;
        }
        switch (static_cast<KeyLocatorType>(FindName(kTypes, type) + 1)) {
            case KeyLocatorType::Null:
                return Null(terminator, locator);
            case KeyLocatorType::RawKey:
                return RawKey(terminator, locator);
            case KeyLocatorType::Phrase:
                return Phrase(terminator, locator);
            case KeyLocatorType::LDAP:
                return LDAP(terminator, locator);
            case KeyLocatorType::Script:
                return Script(terminator, locator);
            case KeyLocatorType::Role:
                return Role(terminator, locator);
            case KeyLocatorType::FQID:
                return FQID(terminator, locator);
            case KeyLocatorType::List:
            case KeyLocatorType::Pair: {
                std::string_view content;
                if (depth >= kMaxDepth || !Parentheses(terminator, &content)) {
                    return KeyLocatorError::BadText;
                }
                return StrUtil_EqualsNoCase(type, "list")
                           ? Reader(content).List(depth + 1, locator)
                           : Reader(content).Pair(depth + 1, locator);
            }
        }
        return KeyLocatorError::BadText;
    }

  private:
    // What is between "(" and its ")", and past the terminator.
    bool Parentheses(char terminator, std::string_view* content) {
        size_t end = 0;
        int open = 0;
        do {
            if (end == text_.size()) {
                return false;
            }
            open += text_[end] == '(' ? 1 : text_[end] == ')' ? -1 : 0;
            end++;
        } while (open > 0);
        if (text_[0] != '(' || (end < text_.size() && text_[end] != terminator)) {
            return false;
        }
        *content = text_.substr(1, end - 2);
        text_.remove_prefix(std::min(end + 1, text_.size()));
        if (StrUtil_EqualsNoCase(*content, kEmpty)) {
            *content = {};
        }
        return !StrUtil_EqualsNoCase(*content, kMissing);
    }

    static KeyLocatorError Store(bool valid, auto&& data, KeyLocator* locator) {
        if (!valid) {
            return KeyLocatorError::BadText;
        }
        locator->data = std::move(data);
        return KeyLocatorError::Success;
    }

    KeyLocatorError Null(char terminator, KeyLocator* locator) {
        std::string nothing;
        const bool valid = Element(terminator, &nothing) && nothing.empty();
        return Store(valid, KeyLocator::Null{}, locator);
    }
    KeyLocatorError RawKey(char terminator, KeyLocator* locator) {
        SecretText text;
        if (!Element(terminator, &text)) {
            return KeyLocatorError::BadText;
        }
        KeyLocator::RawKey data;
        if (KeyLocatorReadKey(KEY_LOCATOR_PASSWORD, text, &data.key) != CryptoError::Success) {
            return KeyLocatorError::CryptoFailed;
        }
        return Store(true, data, locator);
    }
    KeyLocatorError Phrase(char terminator, KeyLocator* locator) {
        KeyLocator::Phrase data;
        const bool valid = Element('/', &data.id) && Element(terminator, &data.parameters);
        return Store(valid, data, locator);
    }
    KeyLocatorError LDAP(char terminator, KeyLocator* locator) {
        KeyLocator::LDAP data;
        std::string port, secure;
        const bool valid = Element('/', &data.id) && Element('/', &data.host) &&
                           Element('/', &data.domain) && Element('/', &port) &&
                           Element('/', &secure) && Element(terminator, &data.path);
        data.secure = StrUtil_EqualsNoCase(secure, "TRUE");
        const char* end = port.data() + port.size();
        const auto number = std::from_chars(port.data(), end, data.port);
        return Store(valid && number.ec == std::errc() && number.ptr == end &&
                         (data.secure || StrUtil_EqualsNoCase(secure, "FALSE")),
                     data, locator);
    }
    KeyLocatorError Script(char terminator, KeyLocator* locator) {
        KeyLocator::Script data;
        const bool valid = Element('/', &data.id) && Element('/', &data.command) &&
                           Element(terminator, &data.signature);
        return Store(valid, data, locator);
    }
    KeyLocatorError Role(char terminator, KeyLocator* locator) {
        KeyLocator::Role data;
        std::string name;
        const bool valid = Element('/', &data.id) && Element(terminator, &name);
        const size_t role = FindName(kRoles, name);
        data.role = static_cast<KeyLocatorRole>(role);
        return Store(valid && role < std::size(kRoles), data, locator);
    }
    KeyLocatorError FQID(char terminator, KeyLocator* locator) {
        KeyLocator::FQID data;
        std::optional<std::string> id;  // has no use
        const bool valid =
            Element('/', &id) && Element('/', &data.server) && Element(terminator, &data.key);
        return Store(valid, data, locator);
    }
    KeyLocatorError List(int depth, KeyLocator* locator) {
        KeyLocator::List data;
        while (!AtEnd()) {
            const KeyLocatorError error = Locator(',', depth, &data.members.emplace_back());
            if (error != KeyLocatorError::Success) {
                return error;
            }
        }
        return Store(true, data, locator);
    }
    KeyLocatorError Pair(int depth, KeyLocator* locator) {
        KeyLocator locker;
        const KeyLocatorError error = Locator(',', depth, &locker);
        if (error != KeyLocatorError::Success) {
            return error;
        }
        KeyLocator::Pair data;
        std::string keyedHash, encoded;
        if (!Element(',', &keyedHash)) {
            return KeyLocatorError::BadText;
        }
        if (CryptoKeyedHash_FromString(keyedHash, &data.keyedHash) != CryptoError::Success) {
            return KeyLocatorError::CryptoFailed;
        }
        std::optional<std::vector<uint8_t>> bytes;
        const bool valid =
            Element(',', &encoded) && AtEnd() && (bytes = Base64_EasyDecode(encoded)).has_value();
        data.locker = std::make_shared<KeyLocator>(std::move(locker));
        data.data = std::move(bytes).value_or(std::vector<uint8_t>());
        return Store(valid, data, locator);
    }

    std::string_view text_;
};

}  // namespace

KeyLocatorError KeyLocator_Export(const KeyLocator& locator, SecretText* text) {
    text->clear();
    text->append(kScheme);
    text->push_back('/');
    const KeyLocatorError error = Writer(text).Locator(locator);
    if (error != KeyLocatorError::Success) {
        text->clear();
    }
    return error;
}

KeyLocatorError KeyLocator_Import(std::string_view text, KeyLocator* locator) {
    *locator = {};
    Reader reader(text);
    std::string scheme;
    if (!reader.Element('/', &scheme) || !StrUtil_EqualsNoCase(scheme, kScheme)) {
        return KeyLocatorError::BadText;
    }
    KeyLocator read;
    const KeyLocatorError error = reader.Locator('/', 0, &read);
    if (error == KeyLocatorError::Success) {
        *locator = std::move(read);
    }
    return error;
}
