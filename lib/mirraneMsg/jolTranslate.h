// The errors of the layers underneath, as automation clients are told them. What has no counterpart
// is JOL_E_FAIL. Any thread.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "lib/connect/cnx.h"
#include "lib/disklib/diskLibError.h"
#include "lib/mirraneMsg/jolError.h"

JolError Jol_TranslateErrno(int error);
JolError Jol_TranslateCryptoError(CryptoError error);
JolError Jol_TranslateKeySafeError(KeySafeError error);
JolError Jol_TranslateNbdError(uint32_t error);
JolError Jol_TranslateFileIOError(FileIOResult error);
JolError Jol_TranslateAIOError(AIOMgrError error);
JolError Jol_TranslateThirdPartyError(V2IError error);
JolError Jol_TranslateDiskLibError(DiskLibError error);
JolError Jol_TranslateHgfsError(uint32_t status);
// `cause` is the error of the file layer or the disk library, for the types that name one.
JolError Jol_TranslateSnapshotError(int type, uint32_t cause);
JolError Jol_TranslateVmdbError(int error);              // else JOL_E_VMDB
JolError Jol_TranslateConnectError(CnxError error);      // else JOL_E_CANNOT_CONNECT_TO_VM
JolError Jol_TranslateLoginText(std::string_view text);  // else JOL_E_VMDB

// Of the English text of a message for the user; empty for a text that isn't known. `fileName`,
// which may be null, gets the file that the text is about, if any.
std::optional<JolError> Jol_TranslateMsgPostError(const std::string& text, std::string* fileName);
// The first text between single quotes that isn't empty; empty when there is none.
std::string Jol_GetFileNameFromMsgPostError(std::string_view text);
