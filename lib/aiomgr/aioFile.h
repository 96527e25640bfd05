// What the managers share that keep an ordinary open file behind each handle: the slots that go
// straight to the file layer. They block.
#pragma once

#include "lib/aiomgr/aioMgrInterface.h"

struct AIOFile : AIOHandle {
    FileIODescriptor file;
};

AIOMgrError AIOFile_GetSize(AIOHandle* handle, uint64_t* size);
AIOMgrError AIOFile_Truncate(AIOHandle* handle, uint64_t length);
AIOMgrError AIOFile_Sync(AIOHandle* handle);
bool AIOFile_SupportsFileSize(AIOHandle* handle, uint64_t size);
AIOMgrError AIOFile_GetAllocSize(AIOHandle* handle, uint64_t* logicalSize, uint64_t* allocatedSize);
AIOMgrError AIOFile_GetAccessFlags(AIOHandle* handle, uint32_t* flags);

AIOMgrError AIOFile_Ioctl(const FileIODescriptor& file, uint64_t request, void* argument);
