// The host's side of a copy from the guest: files below one directory, under names that come from
// the guest. Each is reached from the directory's descriptor without following links, so a link
// that the guest has listed, or that somebody puts there meanwhile, leads nothing outside.
//
// Paths are relative to the directory. Results are 0 or an errno value.
#pragma once

#include <string>

#include "lib/hgfsServer/hgfsPack.h"
#include "lib/misc/descriptor.h"

class CopyTree {
  public:
    // The directory is the caller's own choice, links in its path included.
    [[nodiscard]] int Open(const std::string& directory);
    bool Exists(const std::string& path) const;
    // An existing directory is accepted.
    [[nodiscard]] int CreateDirectory(const std::string& path, bool* created) const;
    // Replaces what a file was there. Only this user may read it until its attributes are set.
    [[nodiscard]] int CreateFile(const std::string& path, Descriptor* file) const;
    // Replaces whatever was there, directories with all they hold; a link itself, never its target.
    [[nodiscard]] int CreateLink(const std::string& path, const std::string& target) const;
    // Times and permissions that are valid, but never set-user-id and set-group-id.
    void SetAttr(const std::string& path, const HgfsAttr& attr) const;
    void Delete(const std::string& path) const;  // a file or an empty directory

  private:
    Descriptor root_;
};
