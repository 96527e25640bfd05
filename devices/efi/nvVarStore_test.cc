#include "devices/efi/nvVarStore.h"

#include <gmock/gmock.h>

#include <cstring>

#include "devices/efi/efiGuids.h"
#include "devices/efi/signatureList.h"
#include "lib/misc/encoding/littleEndian.h"

namespace {

using Bytes = std::vector<uint8_t>;

constexpr uint32_t kStored = NVVAR_NON_VOLATILE | NVVAR_BOOT_ACCESS;
constexpr uint32_t kMaxRecord = 65536;

NvVariable Variable(std::u16string name, uint32_t attributes = kStored, Bytes content = {1}) {
    return {kEfiGlobalVariable, attributes, std::move(name), std::move(content)};
}

Bytes ImageOf(std::initializer_list<NvVariable> variables, uint32_t capacity = 512) {
    auto store = NvVarStore_Create(capacity, kMaxRecord);
    for (const NvVariable& variable : variables) {
        EXPECT_TRUE(NvVarStore_Replace(store.get(), nullptr, variable));
    }
    return NvVarStore_Serialize(*store, NvVarClass::All);
}

template <typename Value>
Bytes With(Bytes image, size_t offset, Value value) {
    StoreLittleEndian(&image[offset], value);
    return image;
}

TEST(NvVarStore, RefusesImagesThatArentWhole) {
    constexpr size_t kFirst = 16;
    const Bytes image = ImageOf({Variable(u"A"), Variable(u"B", kStored, {1, 2, 3})});
    const struct {
        const char* what;
        Bytes image;
        int variables;  // -1: refused
    } kCases[] = {
        {"whole", image, 2},
        {"empty", ImageOf({}), 0},
        {"short", Bytes(image.begin(), image.begin() + 15), -1},
        {"magic", With(image, 0, 'X'), -1},
        {"reserved", With(image, 8, 1), -1},
        {"used too little", With(image, 12, 15), -1},
        {"used too much", With(image, 12, 513), -1},
        {"cut record", With(image, 12, 16 + 33 + 34), -1},
        {"cut header", With(image, 12, 16 + 33 + 27), -1},
        {"huge record", With(image, kFirst + 20, UINT32_MAX), -1},
        {"no content", With(image, kFirst + 24, 5), -1},
        {"odd name", With(image, kFirst + 24, 3), -1},
        {"long name", With(image, kFirst + 24, UINT32_MAX), -1},
        {"no NUL", With(image, kFirst + 30, 'x'), -1},
        {"NUL within", With(image, kFirst + 28, char16_t{0}), -1},
        {"no boot access", ImageOf({Variable(u"A", NVVAR_NON_VOLATILE)}), -1},
        {"twice", ImageOf({Variable(u"A"), Variable(u"B"), Variable(u"A")}), -1},
    };
    for (const auto& c : kCases) {
        const auto store = NvVarStore_Parse(c.image, kMaxRecord);
        ASSERT_EQ(store != nullptr, c.variables >= 0) << c.what;
        if (store != nullptr) {
            EXPECT_EQ(static_cast<int>(store->variables.size()), c.variables) << c.what;
            EXPECT_EQ(store->capacity, 512u);
            EXPECT_EQ(NvVarStore_Serialize(*store, NvVarClass::All), c.image) << c.what;
        }
    }
    EXPECT_EQ(NvVarStore_Parse(image, 33), nullptr);  // B has 35 bytes
}

TEST(NvVarStore, ReplacesWhatFits) {
    auto store = NvVarStore_Create(16 + 100 + 10, 120);
    const auto sized = [](uint32_t size, uint32_t attributes = kStored) {
        return Variable(u"A", attributes, Bytes(size - kNvVarHeaderSize - 4));
    };
    ASSERT_TRUE(NvVarStore_Replace(store.get(), nullptr, sized(100)));
    store->dirty = false;
    const auto current = [&] { return &store->variables.front(); };
    EXPECT_FALSE(NvVarStore_Replace(store.get(), current(), sized(120)));
    EXPECT_FALSE(store->dirty);
    EXPECT_EQ(store->used, 116u);
    EXPECT_TRUE(NvVarStore_Replace(store.get(), current(), sized(80, kStored | NVVAR_APPEND)));
    EXPECT_TRUE(store->dirty);
    EXPECT_EQ(current()->attributes, kStored);
    EXPECT_EQ(NvVarStore_QueryInfo(*store).remaining, 30u);
    EXPECT_EQ(NvVarStore_QueryInfo(*store).maxVariable, 2u);

    ASSERT_TRUE(NvVarStore_Replace(store.get(), current(), sized(40, NVVAR_BOOT_ACCESS)));
    const Bytes stored = NvVarStore_Serialize(*store, NvVarClass::NonVolatile);
    EXPECT_EQ(LoadLittleEndian<uint32_t>(&stored[12]), 16u);
    NvVarStore_RemoveClass(store.get(), NvVarClass::Volatile);
    EXPECT_EQ(store->used, 16u);
}

TEST(NvVarStore, ParsesAuthenticationDescriptors) {
    // A counter or a time, and a certificate of 30 bytes of which 6 are its data; 2 bytes follow.
    const auto content = [](size_t start, uint32_t length, const EFIGuid& type) {
        Bytes bytes(start + 32);
        bytes[0] = 7;
        StoreLittleEndian(&bytes[start], length);
        StoreLittleEndian(&bytes[start + 4], 0x0EF10200);
        StoreLittleEndian(&bytes[start + 8], type);
        return bytes;
    };
    const struct {
        uint32_t attributes;
        Bytes content;
        int data, pkcs7;  // lengths; -1: malformed
    } kCases[] = {
        {0x07, content(16, 30, EFI_CERT_TYPE_PKCS7_GUID), 48, 0},
        {0x36, content(16, 30, EFI_CERT_TYPE_PKCS7_GUID), 48, 0},
        {0x27, content(16, 30, EFI_CERT_TYPE_PKCS7_GUID), 2, 6},
        {0x27, content(16, 32, EFI_CERT_TYPE_PKCS7_GUID), 0, 8},
        {0x27, content(16, 33, EFI_CERT_TYPE_PKCS7_GUID), -1, 0},
        {0x27, content(16, 23, EFI_CERT_TYPE_PKCS7_GUID), -1, 0},
        {0x27, content(16, UINT32_MAX, EFI_CERT_TYPE_PKCS7_GUID), -1, 0},
        {0x27, content(16, 24, ZRV_CERT_TYPE_PRIVATE_AUTH_GUID), 8, 0},
        {0x17, content(8, 30, EFI_CERT_TYPE_PKCS7_GUID), 2, 6},
        {0x17, content(8, 30, EFI_CERT_TYPE_RSA2048_SHA256_GUID), -1, 0},
        {0x27, Bytes(39), -1, 0},
        {0x17, {}, -1, 0},
    };
    for (const auto& c : kCases) {
        const NvVariable variable = Variable(u"A", c.attributes, c.content);
        const auto parsed = NvVar_ParseContent(variable);
        const testing::Message row = testing::Message() << c.attributes << " " << c.data;
        ASSERT_EQ(parsed.has_value(), c.data >= 0) << row;
        if (parsed) {
            EXPECT_EQ(static_cast<int>(parsed->data.size()), c.data) << row;
            EXPECT_EQ(static_cast<int>(parsed->pkcs7.value_or(std::span<const uint8_t>()).size()),
                      c.pkcs7)
                << row;
            EXPECT_EQ(parsed->monotonicCount, c.attributes == 0x17 ? 7u : 0u) << row;
            EXPECT_EQ(parsed->time.year, c.attributes == 0x27 ? 7u : 0u) << row;
        }
    }
}

TEST(NvVarStore, HasTextsForPeople) {
    EXPECT_EQ(NvVar_NameToText(Variable(u"Boot0001")),
              "8be4df61-93ca-11d2-aa0d-00e098032b8c:Boot0001");
    EXPECT_EQ(NvVar_NameToText(Variable(u"B\u00e4r")), std::nullopt);
    EXPECT_EQ(NvVar_AttrToText(0x37), "NV+BS+RT+ReadOnly");
    EXPECT_EQ(NvVar_AttrToText(0x68), "HR+TimeAuthWrite+Append");
    EXPECT_EQ(NvVar_AttrToText(0x80), "Unknown(0x0080)");
    EXPECT_EQ(NvVar_AttrToText(0), "(none)");
}

Bytes List(const EFIGuid& type, std::initializer_list<uint8_t> values, size_t size = 4) {
    Bytes list(28);
    StoreLittleEndian(list.data(), type);
    StoreLittleEndian(&list[16], static_cast<uint32_t>(28 + values.size() * (16 + size)));
    StoreLittleEndian(&list[24], static_cast<uint32_t>(16 + size));
    for (const uint8_t value : values) {
        list.insert(list.end(), 16 + size, value);
    }
    return list;
}
Bytes operator+(Bytes a, const Bytes& b) {
    a.insert(a.end(), b.begin(), b.end());
    return a;
}

TEST(SigList, WalkValidatesAll) {
    const Bytes lists = List(EFI_CERT_X509_GUID, {1, 2}) + List(EFI_CERT_SHA256_GUID, {3, 4, 5});
    const struct {
        const char* what;
        Bytes buffer;
        bool sound;
    } kCases[] = {
        {"two lists", lists, true},
        {"none", {}, true},
        {"trailing bytes", lists + Bytes(10), false},
        {"short list", With(lists, 16, 27), false},
        {"long list", With(lists, 16, UINT32_MAX), false},
        {"long header", With(lists, 20, UINT32_MAX), false},
        {"no signature size", With(lists, 24, 0), false},
        {"uneven", With(lists, 24, 19), false},
    };
    for (const auto& c : kCases) {
        EXPECT_EQ(SigList_Walk(c.buffer, nullptr, [](auto&, auto) { return SigWalk::Continue; }),
                  c.sound)
            << c.what;
    }
    std::vector<int> seen;
    const auto walk = [&](const EFIGuid* type, SigWalk after) {
        seen.clear();
        EXPECT_TRUE(SigList_Walk(lists, type, [&](const SigList&, std::span<const uint8_t> one) {
            seen.push_back(one.back());
            return after;
        }));
        return seen;
    };
    EXPECT_THAT(walk(nullptr, SigWalk::Continue), testing::ElementsAre(1, 2, 3, 4, 5));
    EXPECT_THAT(walk(nullptr, SigWalk::SkipList), testing::ElementsAre(1, 3));
    EXPECT_THAT(walk(nullptr, SigWalk::Stop), testing::ElementsAre(1));
    EXPECT_THAT(walk(&EFI_CERT_SHA256_GUID, SigWalk::Stop), testing::ElementsAre(3));
}

TEST(SigList, MergesWhatIsNew) {
    const Bytes old = List(EFI_CERT_SHA256_GUID, {1, 2});
    EXPECT_EQ(SigList_Merge(old, List(EFI_CERT_SHA256_GUID, {2, 1})), old);
    EXPECT_EQ(SigList_Merge(old, List(EFI_CERT_SHA256_GUID, {2, 3, 3})),
              List(EFI_CERT_SHA256_GUID, {1, 2, 3}));
    // Certificates of one length share a list; others need one of their own.
    EXPECT_EQ(SigList_Merge(old, List(EFI_CERT_X509_GUID, {4}) + List(EFI_CERT_X509_GUID, {5}) +
                                     List(EFI_CERT_X509_GUID, {6}, 9)),
              old + List(EFI_CERT_X509_GUID, {4, 5}) + List(EFI_CERT_X509_GUID, {6}, 9));
    EXPECT_EQ(SigList_Merge(old, {}), old);
    EXPECT_EQ(SigList_Merge(old, Bytes(5)), std::nullopt);
    EXPECT_EQ(SigList_Merge(Bytes(5), old), std::nullopt);
}

}  // namespace
