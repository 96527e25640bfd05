// A library of the host's video decoders, which may not be there.
//
//     VideoLibrary library;
//     bool isGood = library.Open("libva.so.2") &&
//                   library.Resolve("vaInitialize", &functions.vaInitialize);
#pragma once

class VideoLibrary {
  public:
    [[nodiscard]] bool Open(const char* name);
    void Close();
    // False, with the reason in the log, and a null `function`.
    template <typename Function>
    [[nodiscard]] bool Resolve(const char* name, Function* function) const {
        *function = reinterpret_cast<Function>(Find(name));
        return *function != nullptr;
    }

  private:
    void* Find(const char* name) const;

    void* library_ = nullptr;
};
