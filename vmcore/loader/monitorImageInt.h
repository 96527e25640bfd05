// What the loader's files share.
#pragma once

struct LoaderElf;

// The program's section "vmmblob", opened until VMLoader_Unload. Null when there is none.
const LoaderElf* VMLoader_GetBlob();
