// Writes small DMG images for tests (the format: lib/dmg/dmg.h).
#pragma once

#include <zlib.h>

#include <functional>
#include <string>
#include <vector>

#include "lib/misc/encoding/base64.h"
#include "lib/misc/encoding/bigEndian.h"

// Builds a DMG in memory and keeps the plain content in disc for comparison. Add packs whole
// sectors by their kind, appends them to data_ and notes a chunk in the current table; NextTable
// begins another table at the sector reached. Finish changes nothing in the writer and can be
// called again: it encodes each table that has chunks, lets damage alter it, puts the base64 into
// a property list, and returns the data, the list and a trailer of 512 bytes, in this order.
class DMGWriter {
  public:
    static constexpr uint32_t kZero = 0, kStored = 1, kADC = 0x80000004, kZlib = 0x80000005;

    // Text that compresses, and differs everywhere.
    static std::string Text(size_t length, uint64_t seed) {
        std::string text;
        while (text.size() < length) {
            // Unsigned arithmetic wraps, as this generator needs. The upper 24 bits go into the
            // text, since the low ones of such a generator repeat soon.
            seed = seed * 6364136223846793005 + 1442695040888963407;
            text += std::to_string(seed >> 40) + " is here, and " + std::to_string(text.size());
        }
        text.resize(length);
        return text;
    }

    // Opens the first table, so that Add finds one in tables_.back().
    DMGWriter() { NextTable(); }

    void NextTable() { tables_.push_back({disc.size() / 512, {}}); }

    // A piece of the disc, of whole sectors.
    void Add(uint32_t kind, const std::string& sectors) {
        const std::string stored = kind == kZlib   ? Deflate(sectors)
                                   : kind == kADC  ? Literals(sectors)
                                   : kind == kZero ? std::string()
                                                   : sectors;
        // The start is counted from the table's, and the offset is where data_ ends now, so this
        // comes before both strings grow. In a table from sector 81, the chunk added at sector 101
        // gets 20.
        tables_.back().chunks.push_back({kind, disc.size() / 512 - tables_.back().first,
                                         sectors.size() / 512, data_.size(), stored.size()});
        data_ += stored;
        disc += sectors;
    }

    std::string Finish() const {
        std::string list =
            "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n<plist version=\"1.0\"><dict>"
            "<key>resource-fork</key><dict><key>blkx</key><array>";
        for (const Table& table : tables_) {
            if (table.chunks.empty()) {
                continue;
            }
            std::string bytes = Encode(table);
            // Done before base64, so that the text stays valid however the bytes change.
            if (damage) {
                damage(&bytes);
            }
            list +=
                "<dict><key>Attributes</key><string>0x0050</string><key>ID</key><string>0"
                "</string><key>Name</key><string>disc</string><key>Data</key><data>" +
                Base64_EasyEncode(bytes.data(), bytes.size()) + "</data></dict>";
        }
        list += "</array></dict></dict></plist>\n";

        // What isn't set below stays zero. The list follows the data, so data_.size() is both the
        // data's length, at 32, and the list's offset, at 216.
        std::string trailer(512, 0);
        trailer.replace(0, 4, "koly");
        Put<uint32_t>(&trailer, 4, 4);
        Put<uint32_t>(&trailer, 8, 512);
        Put<uint32_t>(&trailer, 12, 1);
        Put<uint64_t>(&trailer, 24, 0);
        Put<uint64_t>(&trailer, 32, data_.size());
        Put<uint64_t>(&trailer, 216, data_.size());
        Put<uint64_t>(&trailer, 224, list.size());
        Put<uint32_t>(&trailer, 488, 1);
        Put<uint64_t>(&trailer, 492, disc.size() / 512);
        return data_ + list + trailer;
    }

    std::string disc;                          // what the image holds
    uint64_t firstSectorShift = 0;             // of the second table: makes a gap
    std::function<void(std::string*)> damage;  // to each table

  private:
    struct Chunk {
        uint32_t kind;
        uint64_t first, sectors, offset, length;
    };
    struct Table {
        uint64_t first;
        std::vector<Chunk> chunks;
    };

    // T sets how many bytes are written, so calls with literals name it: a plain 0 would be an
    // int. The bytes must exist already.
    template <typename T>
    static void Put(std::string* to, size_t offset, T value) {
        StoreBigEndian(reinterpret_cast<uint8_t*>(&(*to)[offset]), value);
    }

    static std::string Deflate(const std::string& bytes) {
        // Goes in as the room, the most that zlib can need, and comes out as the length used, to
        // which the string is cut.
        uLongf length = compressBound(bytes.size());
        std::string packed(length, 0);
        compress(reinterpret_cast<Bytef*>(packed.data()), &length,
                 reinterpret_cast<const Bytef*>(bytes.data()), bytes.size());
        packed.resize(length);
        return packed;
    }

    // The ADC format without any repetition.
    static std::string Literals(const std::string& bytes) {
        constexpr size_t kLongest = 128;
        std::string packed;
        for (size_t at = 0; at < bytes.size(); at += kLongest) {
            const std::string piece = bytes.substr(at, kLongest);
            // The top bit marks literals and the rest is their number less one: a full piece of
            // 128 begins with 0xFF, and a sector becomes 516 bytes.
            packed += static_cast<char>(0x80 | (piece.size() - 1));
            packed += piece;
        }
        return packed;
    }

    std::string Encode(const Table& table) const {
        constexpr size_t kHeader = 204, kChunk = 40;
        constexpr uint32_t kTerminator = 0xFFFFFFFF;
        std::string bytes(kHeader + (table.chunks.size() + 1) * kChunk, 0);
        // Chunks follow each other without gaps, so the last one's end is the table's length. The
        // table can't be empty here, as Finish leaves such ones out.
        const uint64_t sectors = table.chunks.back().first + table.chunks.back().sectors;
        bytes.replace(0, 4, "mish");
        Put<uint32_t>(&bytes, 4, 1);
        // The shift spares a table at sector 0, so that the gap comes between tables.
        Put(&bytes, 8, table.first + (table.first != 0 ? firstSectorShift : 0));
        Put(&bytes, 16, sectors);
        Put<uint32_t>(&bytes, 32, 520);
        Put(&bytes, 200, static_cast<uint32_t>(table.chunks.size() + 1));
        size_t at = kHeader;
        for (const Chunk& chunk : table.chunks) {
            Put(&bytes, at, chunk.kind);
            Put(&bytes, at + 8, chunk.first);
            Put(&bytes, at + 16, chunk.sectors);
            Put(&bytes, at + 24, chunk.offset);
            Put(&bytes, at + 32, chunk.length);
            at += kChunk;
        }
        // The terminator counts as a record, so 13 chunks give 14 of them and 764 bytes. It begins
        // where the last chunk ends.
        Put(&bytes, at, kTerminator);
        Put(&bytes, at + 8, sectors);
        Put<uint64_t>(&bytes, at + 24, data_.size());
        return bytes;
    }

    std::string data_;
    std::vector<Table> tables_;
};
