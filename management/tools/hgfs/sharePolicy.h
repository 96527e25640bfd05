// The machine's shared folders, as the file server asks for them.
//
// The list follows the published configuration, "qev/cfgState/val/sharedFolder/#". When one enabled
// folder of it can't be read, there are none: a guest never sees half of what was meant.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "lib/hgfsServer/hgfsServer.h"
#include "lib/lock/userLock.h"
#include "lib/vmdb/vmdb.h"
#include "qev/calls/sharedFolders.h"  // HgfsSharePolicy_GetSharesWithTag

class HgfsSharePolicy final : public HgfsShareSource {
  public:
    // Called from the main thread's poll loop when the list has changed.
    using ChangedFn = void (*)();

    // Null when the configuration can't be followed. There is at most one. Main thread.
    static std::shared_ptr<HgfsSharePolicy> Create(ChangedFn changed);
    // Shares nothing from now on. Requests that still run can keep the object. Main thread.
    void Close();
    HgfsSharePolicy(const HgfsSharePolicy&) = delete;
    HgfsSharePolicy& operator=(const HgfsSharePolicy&) = delete;

    // Any thread. For a Windows guest the case of a name doesn't count, unless another folder has
    // exactly this name.
    std::optional<HgfsShare> Find(std::string_view name) const override;
    std::vector<std::string> Names() const override;

    std::vector<std::string> NamesWithTag(std::string_view tag) const;

  private:
    struct Folder {
        HgfsShare share;
        std::string tags;  // separated by commas
    };
    using Folders = std::vector<Folder>;

    explicit HgfsSharePolicy(ChangedFn changed);
    static void OnChange(void* policy, std::span<const VmdbUpdate> updates);
    static VmdbError ReadFolder(VmdbCtx* context, const std::string& element, Folders* folders);
    static VmdbError Read(VmdbCtx* context, Folders* folders);
    void Load();
    std::shared_ptr<const Folders> Get() const;

    const ChangedFn changed_;
    std::unique_ptr<VmdbCtx> context_;  // null once the database has failed
    const std::unique_ptr<MXUserExclLock> lock_;
    std::shared_ptr<const Folders> folders_ = std::make_shared<Folders>();  // under lock_
};
