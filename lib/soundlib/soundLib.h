// Sound on the host, as far as the devices need it: streams of samples that a thread of the library
// fetches.
#pragma once

#include <cstdint>
#include <memory>
#include <span>

struct SoundFormat {
    uint32_t framesPerSecond;
    uint32_t channels;  // of signed samples with 16 bits
    uint32_t framesPerCallback;
};

// Called on the library's thread, and for the first samples possibly within SoundStream::Start.
struct SoundStreamCallbacks {
    void (*fill)(void* data, std::span<int16_t> samples);
    void (*error)(void* data);  // the stream is of no use any more
};

// Destroying it closes it, and waits for a callback that runs.
class SoundStream {
  public:
    virtual ~SoundStream() = default;
    virtual void Start() = 0;
};

// Outlives its streams.
class SoundBackend {
  public:
    virtual ~SoundBackend() = default;
    // Null on failure.
    virtual std::unique_ptr<SoundStream> OpenStream(const SoundFormat& format,
                                                    const SoundStreamCallbacks& callbacks,
                                                    void* data) = 0;
};

enum class SoundDirection { Output, Input };
// The host's default device; null when there is none.
std::unique_ptr<SoundBackend> SoundLib_CreateBackend(SoundDirection direction);
