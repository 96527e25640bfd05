// What the files of the TLS layer share.
#pragma once

#include <cstdint>
#include <string_view>

#include "lib/lock/userLock.h"
#include "lib/ssl/openssl.h"
#include "lib/ssl/ssl.h"
#include "lib/ssl/sslVerify.h"

// ssl.cc

// The library's options that switch off every protocol which the list ("tls1.1, tls1.2") doesn't
// name.
uint64_t SSLProtocolOptions(std::string_view protocols);
SSL_CTX* SSLServerContext();  // the default one, before it knows whom clients trust
void SSLAddSystemTrust(X509_STORE* store);
int SSLValidationStateIndex();  // of certificate stores

// sslDH.cc

// Called by handshakes that need a group: from the files or built in, and from the files only. Null
// when there is none; the layer keeps the group.
DH* SSLTmpDHCallback(SSL* session, int isExport, int bits);
DH* SSLFileDHCallback(SSL* session, int isExport, int bits);
void SSLFreeDH();  // and back to the default files; under the state lock
MXUserRecLock* SSLStateLock();

// sslVerify.cc

void SSLFreeValidationState(void* store, void* block, CRYPTO_EX_DATA*, int, long, void*);

// Makes the session verify its peer. `verify` stays with the session until SSLDetachVerify.
void SSLAttachVerify(SSL* session, SSLVerifyParam* verify);
void SSLDetachVerify(SSL* session);
// The record of the session that a verification belongs to, or null.
SSLVerifyParam* SSLVerifyParamOf(X509_STORE_CTX* storeContext);
// The first common name of the subject, which may hold NULs.
std::optional<std::string> SSLCommonName(X509* certificate);
bool SSLMatchHostName(std::string_view pattern, std::string_view hostName);

// sslVerifyLinux.cc

// Takes the place of the library's own revocation check in the certificate stores of clients that
// want one.
int SSLCheckRevocationCb(X509_STORE_CTX* storeContext);
