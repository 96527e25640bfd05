// A name from a printf-style format, as the typed accessors take them.
//
//     va_list args;
//     va_start(args, format);
//     const FormattedName name(format, args);
//     va_end(args);
#pragma once

#include <cstdarg>
#include <cstring>
#include <string_view>

#include "lib/dict/dictionary.h"
#include "lib/string/str.h"

// Cut at 1,023 bytes. Most names have nothing to format and aren't copied.
class FormattedName {
  public:
    FormattedName(const char* format, va_list args) : name_(Format(format, args)) {}
    FormattedName(const FormattedName&) = delete;
    FormattedName& operator=(const FormattedName&) = delete;

    const DictionaryName& Get() const { return name_; }

  private:
    std::string_view Format(const char* format, va_list args) {
        if (strchr(format, '%') == nullptr) {
            return std::string_view(format).substr(0, sizeof buffer_ - 1);
        }
        Str_Vsnprintf(buffer_, sizeof buffer_, format, args);
        return buffer_;
    }

    char buffer_[1024];
    DictionaryName name_;
};
