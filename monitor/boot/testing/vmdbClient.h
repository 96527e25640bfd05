// For tests: a management client of a machine in another process, through the tree database.
#pragma once

#include <memory>
#include <string>

#include "lib/vmdb/vmdb.h"

// The machine's tree is at "/far/", as the process has it at "/vm/#_QEV/". Paths below are relative
// to it. Calls that fail report it to GoogleTest.
class VmdbClient {
  public:
    VmdbClient();
    ~VmdbClient();

    // Waits until the process that serves the configuration file accepts clients.
    [[nodiscard]] bool Connect(const std::string& configPath);

    VmdbCtx* Ctx() const { return ctx_.get(); }
    std::string Get(const std::string& path) const;  // the error's number when that fails
    bool Await(const std::string& path, const std::string& value) const;

    // Makes an element in the array of the state at `path` ("qev/execState") with those values and
    // asks for it. Returns "done", "canceled", "error", or with warnings "done, warnings".
    std::string Request(const std::string& path,
                        const std::vector<std::pair<std::string, std::string>>& values) const;

  private:
    const std::unique_ptr<VmdbDb> db_;
    std::unique_ptr<VmdbCtx> ctx_;
};
