#include "lib/vnc/vncOutput.h"

#include <algorithm>

void VNCOutput::Flush(SendFn send, void* me) {
    if (building.empty()) {
        return;
    }
    inFlight_ += building.size();
    total_ += building.size();
    sending_.push_back(std::move(building));
    building = std::move(spare_);
    building.clear();
    spare_ = {};
    // The buffer may come back inside the call.
    const std::vector<uint8_t>& buffer = sending_.back();
    send(me, buffer.data(), buffer.size());
}

bool VNCOutput::Sent(const void* buffer) {
    const auto found = std::ranges::find_if(
        sending_, [&](const std::vector<uint8_t>& sent) { return sent.data() == buffer; });
    if (found == sending_.end()) {
        return false;
    }
    inFlight_ -= found->size();
    spare_ = std::move(*found);
    sending_.erase(found);
    return true;
}
