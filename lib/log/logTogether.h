// Tables in the log: many lines, written at once.
#pragma once

// The lines that the calling thread logs in this scope are written together at its end, or in a
// panic. The lines of other threads wait meanwhile, so the scope takes no locks and blocks nowhere.
class LogTogether {
  public:
    LogTogether();
    ~LogTogether();
    LogTogether(const LogTogether&) = delete;
    LogTogether& operator=(const LogTogether&) = delete;

  private:
    bool active_ = false;
};
