/*
 * Moves keys between a configuration view and a key/value list in a tree database, in both
 * directions, and checks what arrives. A read is compared as one text, which List builds by
 * walking the list's entries; a write is checked by asking the view for single keys. The fixture
 * gives each test its own database, context and view, so nothing carries over.
 */
#include "lib/vmdbvmcfg/rawCfg.h"

#include "lib/vmdbschema/vmSchema.h"

namespace {

class RawCfg : public testing::Test {
  protected:
    void SetUp() override {
        ASSERT_GE(VmdbSchema_Run(db_.get(), VmSchema_DeclareKeyValueList), 0);
        ASSERT_GE(Vmdb_AllocCtx(db_.get(), std::nullopt, &context_), 0);
    }
    std::string List() {
        std::string list;
        // An empty element name stands before the first entry. Each call replaces the path by that
        // of the next sibling, so it goes from "all/#/" to "all/#0/" and "all/#1/", until there is
        // none.
        std::string entry = "all/#/";
        while (Vmdb_GetNextSibling(context_.get(), entry, &entry) == VMDB_SUCCESS) {
            std::string key;
            std::string value;
            EXPECT_GE(Vmdb_Get(context_.get(), entry + "key", &key), 0);
            EXPECT_GE(Vmdb_Get(context_.get(), entry + "value", &value), 0);
            list += entry + " " + key + "=" + value + "\n";
        }
        return list;
    }

    const std::unique_ptr<VmdbDb> db_ = Vmdb_AllocDb();
    std::unique_ptr<VmdbCtx> context_;
    const std::unique_ptr<CfgView> view_ = CfgView_NewDictionary();
};

TEST_F(RawCfg, ListsTheKeysWithoutTheSecrets) {
    view_->SetInt32(1, "a");
    for (const char* secret : {"RemoteDisplay.vnc.password", "RemoteDisplay.vnc.key", "dataFileKey",
                               "ancestorDataFileKeys"}) {
        view_->SetText("secret", secret);
    }
    EXPECT_EQ(view_->GetString("only a default", "c"), "only a default");
    // The four secrets were set between "a" and "b", yet "b" is expected as entry 1: keys left out
    // take no number.
    view_->SetText("x", "b");
    view_->SetText("for the guest", "guestinfo.text");
    ASSERT_GE(VmdbVmCfg_CfgReadRaw(context_.get(), view_.get()), 0);
    EXPECT_EQ(List(), "all/#0/ a=1\nall/#1/ b=x\nall/#2/ guestinfo.text=for the guest\n");

    view_->Unset("guestinfo.text");
    ASSERT_GE(VmdbVmCfg_CfgReadRaw(context_.get(), view_.get()), 0);
    EXPECT_EQ(List(), "all/#0/ a=1\nall/#1/ b=x\n");

    // Written back, the list removes nothing.
    bool changed = false;
    ASSERT_GE(VmdbVmCfg_CfgWriteRaw(context_.get(), view_.get(), &changed), 0);
    EXPECT_TRUE(changed);
    EXPECT_EQ(view_->GetString(nullptr, "RemoteDisplay.vnc.password"), "secret");
}

TEST_F(RawCfg, SetsTheKeysOfTheList) {
    view_->SetText("old", "a");
    ASSERT_GE(Vmdb_Set(context_.get(), "all/#0/key", "a"), 0);
    // An entry without a key is passed over, and the entries after it still count.
    ASSERT_GE(Vmdb_Set(context_.get(), "all/#1/value", "of no key"), 0);
    ASSERT_GE(Vmdb_Set(context_.get(), "all/#2/key", "b"), 0);
    ASSERT_GE(Vmdb_Set(context_.get(), "all/#2/value", "new"), 0);
    bool changed = false;
    ASSERT_GE(VmdbVmCfg_CfgWriteRaw(context_.get(), view_.get(), &changed), 0);
    EXPECT_EQ(view_->GetString(nullptr, "a"), "");
    EXPECT_EQ(view_->GetString(nullptr, "b"), "new");
}

}  // namespace
