// The Diffie-Hellman groups of handshakes whose cipher needs one.
#include <stdio.h>

#include <algorithm>
#include <array>
#include <string>

#include "lib/log/log.h"
#include "lib/misc/posix.h"
#include "lib/ssl/sslInt.h"

namespace {

// Hands out Diffie-Hellman groups to handshakes, from parameter files that are read at first use
// and, in one of the two callbacks, from built-in primes as a fallback. Each callback takes the
// state lock and turns the session's security level and the requested bits into an index. That
// index selects the file name, the cached groups and the prime alike, so the three tables must
// keep the same order. Handshakes borrow the cached groups, which SSLFreeDH releases.
constexpr struct {
    int bits;
    const char* prime;
} kGroups[] = {
#include "lib/ssl/dhGroups.inc"
};

constexpr std::array<const char*, 3> kFiles = {
    "/etc/zorvan/ssl/dh1024.pem", "/etc/zorvan/ssl/dh2048.pem", "/etc/zorvan/ssl/dh4096.pem"};

// One for each size of kGroups. Guarded by the state lock.
struct Size {
    std::string file;
    bool fileTried = false;
    DH* fromFile = nullptr;
    DH* builtIn = nullptr;
};
std::array<Size, 3> sizes = {{{kFiles[0]}, {kFiles[1]}, {kFiles[2]}}};
bool allow1024 = true;

// The library always asks for 1,024 bits, also at security levels that then refuse such a group.
int SizeIndex(SSL* session, int bits) {
    // A request for 1,024 bits becomes 2,048 at level 2 (index 1) and 3,072 at level 3 (index 2).
    // Below that it stays at index 0, or moves to 1 once 1,024 bits are disallowed.
    int level = SSL_get_security_levelFn(session);
    bits = std::max(bits, level >= 3 ? 3072 : level == 2 ? 2048 : 0);
    if (bits <= 1024 && allow1024) {
        return 0;
    }
    return bits <= 2048 ? 1 : 2;
}

DH* SSLReadDHParamFile(const std::string& path) {
    FILE* file = Posix_Fopen(path, "r");
    if (file == nullptr) {
        return nullptr;
    }
    // BIO_CLOSE hands the file to the stream, so freeing the stream closes it; fclose is right
    // only while no stream exists.
    BIO* stream = BIO_new_fpFn(file, BIO_CLOSE);
    if (stream == nullptr) {
        fclose(file);
        return nullptr;
    }
    DH* group = PEM_read_bio_DHparamsFn(stream, nullptr, nullptr, nullptr);
    BIO_freeFn(stream);
    if (group == nullptr) {
        Warning("Error reading DH parameter file \"%s\".\n", path.c_str());
        ERR_clear_errorFn();
    }
    return group;
}

DH* SSLGetFileDH(Size& size) {
    if (!size.fileTried) {
        // Set before the reading, so that a failure is remembered too and later handshakes don't
        // open the file again.
        size.fileTried = true;
        size.fromFile = SSLReadDHParamFile(size.file);
    }
    return size.fromFile;
}

DH* MakeBuiltIn(const char* primeText) {
    BIGNUM* prime = nullptr;
    BIGNUM* generator = BN_newFn();
    DH* group = DH_newFn();
    // The group owns the two numbers only after DH_set0_pqg succeeds; until then they must be
    // freed one by one.
    if (generator != nullptr && group != nullptr && BN_hex2bnFn(&prime, primeText) != 0 &&
        BN_set_wordFn(generator, 2) == 1 && DH_set0_pqgFn(group, prime, nullptr, generator) == 1) {
        return group;  // owns the numbers
    }
    BN_freeFn(prime);
    BN_freeFn(generator);
    DH_freeFn(group);
    return nullptr;
}

}  // namespace

DH* SSLFileDHCallback(SSL* session, int, int bits) {
    RecLockScope lock(SSLStateLock());
    return SSLGetFileDH(sizes[SizeIndex(session, bits)]);
}

DH* SSLTmpDHCallback(SSL* session, int, int bits) {
    RecLockScope lock(SSLStateLock());
    int index = SizeIndex(session, bits);
    Size& size = sizes[index];
    if (DH* group = SSLGetFileDH(size)) {
        return group;
    }
    if (size.builtIn == nullptr) {
        size.builtIn = MakeBuiltIn(kGroups[index].prime);
    }
    return size.builtIn;
}

void SSLFreeDH() {
    for (size_t i = 0; i < sizes.size(); i++) {
        DH_freeFn(sizes[i].fromFile);
        DH_freeFn(sizes[i].builtIn);
        // Forgets the freed pointers along with the file name and the flag, so the next request
        // reads again.
        sizes[i] = {kFiles[i]};
    }
}

void SSL_SetDHParamFiles(const char* file1024, const char* file2048, const char* file4096) {
    RecLockScope lock(SSLStateLock());
    const char* files[] = {file1024, file2048, file4096};
    for (size_t i = 0; i < sizes.size(); i++) {
        if (files[i] != nullptr) {
            sizes[i].file = files[i];
        }
    }
}

void SSL_DisallowDH1024() {
    RecLockScope lock(SSLStateLock());
    allow1024 = false;
}

void SSL_SetDHCallback(SSL* session) { SSL_set_tmp_dh_callbackFn(session, SSLFileDHCallback); }
