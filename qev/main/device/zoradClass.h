// The management interface of a kind of device or module, as the device registry sees it.
#pragma once

struct Device;
struct ZoradRequest;

struct ZoradClass {
    const char* name;
    void (*attach)(Device* device);  // at registration
    void (*detach)(Device* device);  // at power-off
    // Carry out an operation for a client of the published state, or of the transport.
    void (*vmdbDispatch)(const char* operation, ZoradRequest* request);
    void (*transportDispatch)(const char* operation, ZoradRequest* request);
    void (*refresh)(Device* device);  // publishes the current state
};
