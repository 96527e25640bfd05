// The copies of files that the user interface asks for with the commands "getData" and "sendFiles".
//
// One copy runs at a time. It shows its progress in the command's element, asks there whether it
// may replace files, and ends the command. Main thread.
#pragma once

#include <memory>
#include <string>

#include "lib/hgFileCopy/hgFileCopy.h"
#include "lib/vmdb/vmdb.h"
#include "management/tools/dnd/dndTransports.h"

class DnDFileCopy {
  public:
    ~DnDFileCopy();  // the command ends as failed

    // With a context at the command's element; `op` is its "op" node.
    DnDCmdStatus GetData(VmdbCtx* context, const std::string& op);
    DnDCmdStatus SendFiles(VmdbCtx* context, const std::string& op);
    // Ends the copy of a client that has gone.
    void Forget(const std::string& client);

  private:
    struct Copy;

    // Null when another copy runs. `showsProgress`: in the command, where the user can then cancel.
    std::shared_ptr<Copy> Begin(VmdbCtx* context, const std::string& op, bool showsProgress);
    HGFileCopyCaller GetCaller(bool showsProgress);
    void Ask(const std::string& name, std::function<void(HGFileCopyAnswer)> answer);
    static void OnAnswer(void* fileCopy, std::span<const VmdbUpdate> updates);
    bool Finish(bool success);

    std::shared_ptr<Copy> copy_;  // null when none runs
};
