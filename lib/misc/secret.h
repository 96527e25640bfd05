// Bytes and texts that nobody else may see: keys, passwords, decrypted data.
//
// They overwrite their memory before they give it back, also when they grow, and leave errno alone.
// Pass them as std::span and std::string_view; a copy in a std::string isn't wiped.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <memory>
#include <span>
#include <string_view>
#include <vector>

template <typename T>
struct SecretAllocator {
    using value_type = T;

    SecretAllocator() = default;
    template <typename U>
    SecretAllocator(const SecretAllocator<U>&) {}

    T* allocate(size_t count) { return std::allocator<T>().allocate(count); }
    void deallocate(T* memory, size_t count) {
        explicit_bzero(static_cast<void*>(memory), count * sizeof(T));
        std::allocator<T>().deallocate(memory, count);
    }
    bool operator==(const SecretAllocator&) const { return true; }
};

using SecretBytes = std::vector<uint8_t, SecretAllocator<uint8_t>>;

// A std::string would keep short texts inside itself, where no allocator wipes them.
class SecretText {
  public:
    SecretText() = default;
    explicit SecretText(std::string_view text) { append(text); }

    operator std::string_view() const { return {c_str(), size()}; }
    const char* c_str() const { return chars_.empty() ? "" : chars_.data(); }
    char* data() { return chars_.data(); }  // null for a text that was never filled
    size_t size() const { return chars_.empty() ? 0 : chars_.size() - 1; }
    bool empty() const { return size() == 0; }

    void clear() { chars_ = {}; }
    void reserve(size_t size) { chars_.reserve(size + 1); }
    void resize(size_t size) {
        chars_.resize(size + 1);
        chars_.back() = '\0';
    }
    void push_back(char c) { append({&c, 1}); }
    void append(std::string_view text) {  // not a part of this one
        const size_t before = size();
        chars_.resize(before + text.size() + 1);  // adds NULs
        text.copy(chars_.data() + before, text.size());
    }

    friend bool operator==(const SecretText& a, std::string_view b) {
        return std::string_view(a) == b;
    }
    friend bool operator==(const SecretText& a, const SecretText& b) {
        return a == std::string_view(b);
    }

  private:
    std::vector<char, SecretAllocator<char>> chars_;  // with a NUL at the end, or nothing
};

// One as the other, without a copy.
inline std::span<const uint8_t> Secret_AsBytes(std::string_view text) {
    return {reinterpret_cast<const uint8_t*>(text.data()), text.size()};
}
inline std::string_view Secret_AsText(std::span<const uint8_t> bytes) {
    return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}
