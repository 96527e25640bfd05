#include "lib/vmdbvmcfg/vmdbVmCfgUtil.h"

#include <fstream>
#include <iterator>

#include "lib/log/capturedLog.h"
#include "lib/misc/testing/testDirectory.h"
#include "lib/vmdb/vmdbSchema.h"

namespace {

using testing::HasSubstr;

using namespace VmdbRows;

constexpr VmdbSchemaRow kTree[] = {
    {"base/flag", Bool("0")},       {"base/number", Int("3")},   {"base/kind", OneOf()},
    {"base/kind/file/path", Str()}, {"base/list/#/name", Str()},
};

class VmdbVmCfgUtil : public testing::Test {
  protected:
    void SetUp() override {
        ASSERT_GE(VmdbSchema_Run(
                      db_.get(),
                      [](VmdbSchemaCursor* cursor) { VmdbSchema_DeclareNodes(cursor, kTree); }),
                  0);
        ASSERT_GE(Vmdb_AllocCtx(db_.get(), std::nullopt, &context_), 0);
    }
    void Store(const std::string& text) { std::ofstream(file_) << text; }
    std::string Stored() {
        std::ifstream file(file_);
        return {std::istreambuf_iterator<char>(file), {}};
    }
    VmdbError Read(VmdbVmCfgRead mode = VmdbVmCfgRead::Replace) {
        return VmdbVmCfgUtil_ReadFile(context_.get(), "/base", file_, nullptr, nullptr, mode);
    }
    VmdbError Write(uint32_t flags, std::span<const std::string> excluded = {}) {
        return VmdbVmCfgUtil_WriteFile(context_.get(), "/base", file_, flags, nullptr, nullptr,
                                       excluded);
    }
    std::string Get(const std::string& path) {
        std::string value;
        EXPECT_GE(Vmdb_Get(context_.get(), "/base/" + path, &value), 0);
        return value;
    }

    const TestDirectory directory_;
    const std::string file_ = directory_.Path("policies");
    const std::unique_ptr<VmdbDb> db_ = Vmdb_AllocDb();
    std::unique_ptr<VmdbCtx> context_;
};

TEST_F(VmdbVmCfgUtil, ReadsTheEntriesThatHaveNodes) {
    Store(
        "flag = TRUE\nunknown.key = 1\n"
        "kind.file.path = here\nlist.x.name = first\nlist..name = nobody\n");
    ASSERT_GE(Read(), 0);
    EXPECT_THAT(capturedLog, HasSubstr("No schema for \"unknown.key\". Skipped.\n"));
    EXPECT_THAT(capturedLog, HasSubstr("No schema for \"list..name\". Skipped.\n"));
    EXPECT_EQ(Get("flag"), "1");
    EXPECT_EQ(Get("kind"), "file");
    EXPECT_EQ(Get("kind/file/path"), "here");
    EXPECT_EQ(Get("list/#x/name"), "first");

    Store("number = 4\n");
    ASSERT_GE(Read(VmdbVmCfgRead::Merge), 0);
    EXPECT_EQ(Get("flag"), "1");
    ASSERT_GE(Read(), 0);
    EXPECT_EQ(Get("flag"), "0");
    EXPECT_EQ(Get("number"), "4");
}

TEST_F(VmdbVmCfgUtil, ReportsWhatItCannotRead) {
    EXPECT_EQ(Read(), VMDB_FILE_NOT_FOUND);
    Store("flag = TRUE\nnumber = many\nkind.file.path = here\n");
    EXPECT_EQ(Read(), VMDB_TYPE_MISMATCH);
    EXPECT_EQ(Get("kind/file/path"), "here");
}

TEST_F(VmdbVmCfgUtil, WritesWhatIsSet) {
    ASSERT_GE(Vmdb_SetBool(context_.get(), "/base/flag", true), 0);
    ASSERT_GE(Vmdb_Set(context_.get(), "/base/list/#y/name", "second"), 0);
    EXPECT_EQ(Write(VMDB_FILE_MUST_EXIST), VMDB_FILE_NOT_FOUND);
    EXPECT_EQ(Write(VMDB_FILE_ENCRYPTED), VMDB_NEEDS_KEY);
    EXPECT_FALSE(std::filesystem::exists(file_));

    const std::string before = "other = 1\nlist.x.name = \"first\"\n";
    Store(before);
    ASSERT_GE(Write(VMDB_FILE_LOCK), 0);
    EXPECT_THAT(Stored(), HasSubstr("other = "));
    EXPECT_THAT(Stored(), testing::Not(HasSubstr("list.x")));
    EXPECT_THAT(Stored(), HasSubstr("flag = \"1\"\nlist.y.name = \"second\"\n"));

    const std::string excluded[] = {"list"};
    ASSERT_GE(Write(VMDB_FILE_REWRITE, excluded), 0);
    EXPECT_THAT(Stored(), HasSubstr("flag = \"1\"\n"));
    EXPECT_THAT(Stored(), testing::Not(HasSubstr("list")));
    EXPECT_THAT(Stored(), testing::Not(HasSubstr("other")));

    // A file that somebody has damaged isn't replaced.
    Store("no dictionary\n");
    EXPECT_EQ(Write(VMDB_FILE_REWRITE), VMDB_FILE_NOT_FOUND);
    EXPECT_EQ(Stored(), "no dictionary\n");
}

TEST_F(VmdbVmCfgUtil, TellsSubtreesApartByTheirDigests) {
    std::array<uint8_t, 20> digests[3];
    ASSERT_GE(VmdbVmCfgUtil_GetDigest(context_.get(), "/base", {}, &digests[0]), 0);
    ASSERT_GE(Vmdb_SetInt(context_.get(), "/base/number", 8), 0);
    ASSERT_GE(VmdbVmCfgUtil_GetDigest(context_.get(), "/base", {}, &digests[1]), 0);
    EXPECT_NE(digests[0], digests[1]);
    const std::string excluded[] = {"number"};
    ASSERT_GE(VmdbVmCfgUtil_GetDigest(context_.get(), "/base", excluded, &digests[2]), 0);
    EXPECT_EQ(digests[0], digests[2]);
}

}  // namespace
