// Texts on their way between the process (UTF-8) and the host (its local encoding).
//
// Names that are the same in both are passed on without a copy.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

// One name for a host call:
//
//     LocalName name(path);
//     return name ? stat(name.Get(), status) : -1;
//
// Keeps errno, except that a name without a local form (not UTF-8, a NUL inside) is false and sets
// EINVAL. Borrows the given text.
class LocalName {
  public:
    explicit LocalName(const std::string& utf8);
    explicit LocalName(std::string&&) = delete;
    explicit LocalName(const char* utf8);  // null is a name too, and stays null
    LocalName(const LocalName&) = delete;
    LocalName& operator=(const LocalName&) = delete;

    explicit operator bool() const { return valid_; }
    const char* Get() const { return local_; }

  private:
    void Set(std::string_view utf8);  // followed by a NUL

    std::string converted_;  // freeing it leaves errno alone, as free does
    const char* local_ = nullptr;
    bool valid_ = true;
};

// An argument vector or environment, ended by a null. False as a whole, with EINVAL, when one
// element has no local form.
class LocalList {
  public:
    explicit LocalList(const std::vector<std::string>& utf8);
    LocalList(const LocalList&) = delete;
    LocalList& operator=(const LocalList&) = delete;

    explicit operator bool() const { return valid_; }
    char* const* Get() const { return pointers_.data(); }

  private:
    std::vector<std::string> texts_;
    std::vector<char*> pointers_;
    bool valid_ = true;
};

// A text that the host returned. Empty when it isn't valid in the local encoding. Keeps errno.
std::optional<std::string> LocalText_ToUtf8(const char* local);
