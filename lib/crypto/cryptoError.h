// The result of every operation on keys, ciphers and hashes.
//
// Outputs are empty unless it is Success. Memory that runs out ends the process, as everywhere.
#pragma once

enum class [[nodiscard]] CryptoError : int{
    Success = 0,
    Failed = 1,            // the library refused, or authentication, padding or a format is wrong
    UnknownAlgorithm = 2,  //
    BufferSize = 3,        //
    InvalidOperation = 4,  // not of this kind of cipher or key
    NoMemory = 5,          //
    PasswordRequired = 6, BadPassword = 7,  IO = 8, Unknown = 9,
    NameNotFound = 10,  // in a CryptoDict
    NoCrypto = 11,        LockFailure = 12,
};

// As a message of lib/user/msgList.h, and in English.
const char* CryptoError_ToMsgString(CryptoError error);
const char* CryptoError_ToString(CryptoError error);
