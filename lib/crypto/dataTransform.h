// Chains of stages that change a stream of bytes on its way into a file or out of one.
//
//     writing   deflater -> block padder -> encryptor -> raw file writer
//     reading   inflater -> decryptor -> raw file reader
//
// A chain is made from the file end on: each stage takes the next one, and the head owns them all.
//
//     auto chain = DataTransform_CreateRawFileWriter(path, {}, 0600, messages);
//     if (chain != nullptr) {
//         chain = DataTransform_CreateDeflater(-1, std::move(chain), messages);
//     }
//     bool ok = chain != nullptr &&
//               DataTransform_Write(chain.get(), DataTransformEnd::No, data, messages) &&
//               DataTransform_Write(chain.get(), DataTransformEnd::Yes, {}, messages);
//
// Data is complete in the file when the write with the end mark succeeds. A chain that goes before
// that drops what it still holds. A call that fails has told `messages` (may be null) why; the
// chain is of no more use. A chain belongs to one thread at a time. Calls block as files do.
//
// The encrypted stream: the data, zeros up to a whole number of 512-byte sectors, and a footer of
// 4096 bytes, encrypted sector by sector (lib/crypto/cryptoDataKey.h) and counted from 0.
//
//     footer   length
//     0        3584     zeros
//     3584     504      "DataTransformCryptoFooter", zeros
//     4088     4        how many zeros follow the data, little-endian
//     4092     4        version 2
//
// Readers also accept version 1, whose footer is the last 512 bytes alone.
#pragma once

#include <sys/types.h>

#include <cstdint>
#include <cstdio>
#include <memory>
#include <span>
#include <string>
#include <string_view>

struct DataTransform;
struct MsgList;

void DataTransform_Destroy(DataTransform* head);  // null is allowed; a unique_ptr calls it

template <>
struct std::default_delete<DataTransform> {
    void operator()(DataTransform* head) const { DataTransform_Destroy(head); }
};

struct FileStreamCloser {
    void operator()(FILE* stream) const { fclose(stream); }
};
using FileStream = std::unique_ptr<FILE, FileStreamCloser>;

enum class DataTransformEnd { No, Yes };
// The write with the end mark, which may carry data, is the last one.
[[nodiscard]] bool DataTransform_Write(DataTransform* head, DataTransformEnd end,
                                       std::span<const uint8_t> data, MsgList* messages);

constexpr int64_t DATA_TRANSFORM_END = -1;
// `*count` gets the number of bytes read, which may be 0 before the end, or DATA_TRANSFORM_END.
[[nodiscard]] bool DataTransform_Read(DataTransform* head, std::span<uint8_t> buffer,
                                      int64_t* count, MsgList* messages);

// ---- File ends -------------------------------------------------------------------------------

// Replace the file at the path. The first writes `prefix` in front of the data; the path "-" is
// standard output. The second writes a gzip file (RFC 1952); level and strategy are zlib's.
std::unique_ptr<DataTransform> DataTransform_CreateRawFileWriter(const std::string& path,
                                                                 std::span<const uint8_t> prefix,
                                                                 mode_t mode, MsgList* messages);
std::unique_ptr<DataTransform> DataTransform_CreateGzipFileWriter(const std::string& path,
                                                                  mode_t mode, int level,
                                                                  int strategy, MsgList* messages);

// Opens for reading from the offset on. The path "-" is standard input, which skips whole blocks of
// 4096 bytes. Null on failure.
FileStream DataTransform_OpenRawFile(const std::string& path, int64_t offset, MsgList* messages);
std::unique_ptr<DataTransform> DataTransform_CreateRawStreamReader(FileStream stream);
std::unique_ptr<DataTransform> DataTransform_CreateRawFileReader(const std::string& path,
                                                                 int64_t offset, MsgList* messages);

// ---- Stages ----------------------------------------------------------------------------------

// zlib streams (RFC 1950). The level is -1 (zlib's choice) or 0 to 9.
std::unique_ptr<DataTransform> DataTransform_CreateDeflater(int level,
                                                            std::unique_ptr<DataTransform> next,
                                                            MsgList* messages);
std::unique_ptr<DataTransform> DataTransform_CreateInflater(std::unique_ptr<DataTransform> next,
                                                            MsgList* messages);

// The encryptor takes whole sectors, which the block padder makes, together with the footer. It can
// also be read from: it then encrypts what the next stage gives.
std::unique_ptr<DataTransform> DataTransform_CreateEncryptor(std::string_view cipherName,
                                                             std::span<const uint8_t> key,
                                                             std::span<const uint8_t> iv,
                                                             std::unique_ptr<DataTransform> next,
                                                             MsgList* messages);
std::unique_ptr<DataTransform> DataTransform_CreateBlockPadder(std::unique_ptr<DataTransform> next,
                                                               MsgList* messages);
// Optional: a stream without a footer, or with a part of a sector at its end, is read as it is.
enum class DataTransformFooter { Required, Optional };
std::unique_ptr<DataTransform> DataTransform_CreateDecryptor(
    DataTransformFooter footer, std::string_view cipherName, std::span<const uint8_t> key,
    std::span<const uint8_t> iv, std::unique_ptr<DataTransform> next, MsgList* messages);
