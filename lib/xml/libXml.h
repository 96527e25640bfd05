// The host's XML parser. Few machines need it, so it is loaded at run time.
#pragma once

#include <libxml/parser.h>
#include <libxml/tree.h>

struct LibXml {
    decltype(&::xmlReadMemory) xmlReadMemory;
    decltype(&::xmlDocGetRootElement) xmlDocGetRootElement;
    decltype(&::xmlNodeBufGetContent) xmlNodeBufGetContent;
    decltype(&::xmlFreeDoc) xmlFreeDoc;
    decltype(&::xmlBufferCreate) xmlBufferCreate;
    decltype(&::xmlBufferFree) xmlBufferFree;
    decltype(&::xmlBufferContent) xmlBufferContent;
};

// Loaded by the first call that finds it, for the life of the process; null while there is none.
// Any thread.
const LibXml* LibXml_Load();
