#include "platform/host/signature.h"

#include <openssl/bio.h>
#include <openssl/err.h>
#include <openssl/pkcs7.h>
#include <openssl/x509.h>
#include <openssl/x509v3.h>

#include <memory>

namespace host {
namespace {

template <auto function>
struct Free {
    template <class T>
    void operator()(T* object) const {
        function(object);
    }
};
using Bio = std::unique_ptr<BIO, Free<BIO_free>>;

// Asked for each certificate from the root to the signer's. One that names its uses must name code.
int checkUse(int isGood, X509_STORE_CTX* chain) {
    X509* const certificate = X509_STORE_CTX_get_current_cert(chain);
    const uint32_t uses = certificate ? X509_get_extended_key_usage(certificate) : UINT32_MAX;
    if (!isGood || uses & (XKU_CODE_SIGN | XKU_ANYEKU)) return isGood;
    X509_STORE_CTX_set_error(chain, X509_V_ERR_INVALID_PURPOSE);
    return 0;
}

}  // namespace

std::optional<std::vector<uint8_t>> verifySignedMessage(std::span<const uint8_t> message,
                                                        const std::string& rootCertificate,
                                                        std::string& outcome) {
    const auto failed = [&](const char* step) {
        outcome = std::string("VerifyMessage : ") + step + " failed\n";
        ERR_clear_error();
        return std::nullopt;
    };
    if (message.size() > INT32_MAX) return failed("BIO_new_mem_buf");
    const Bio input(BIO_new_mem_buf(message.data(), int(message.size())));
    if (!input) return failed("BIO_new_mem_buf");
    const Bio output(BIO_new(BIO_s_mem()));
    if (!output) return failed("BIO_new");

    const Bio file(BIO_new_file(rootCertificate.c_str(), "rb"));
    if (!file) return failed("BIO_new_file");
    const std::unique_ptr<X509, Free<X509_free>> root(d2i_X509_bio(file.get(), nullptr));
    if (!root) return failed("d2i_X509_bio");
    const std::unique_ptr<X509_STORE, Free<X509_STORE_free>> store(X509_STORE_new());
    if (!store) return failed("X509_STORE_new");
    if (!X509_STORE_add_cert(store.get(), root.get())) return failed("X509_STORE_add_cert");
    // Else a certificate would have to be one for e-mail.
    X509_STORE_set_purpose(store.get(), X509_PURPOSE_ANY);
    X509_STORE_set_verify_cb(store.get(), checkUse);

    const std::unique_ptr<PKCS7, Free<PKCS7_free>> signedData(d2i_PKCS7_bio(input.get(), nullptr));
    if (!signedData) return failed("d2i_PKCS7_bio");
    // The output holds the content also when the signature turns out to be wrong.
    if (PKCS7_verify(signedData.get(), nullptr, store.get(), nullptr, output.get(), PKCS7_BINARY) != 1)
        return failed("PKCS7_verify");
    char* bytes = nullptr;
    const long length = BIO_get_mem_data(output.get(), &bytes);
    outcome = "VerifyMessage : Message Verified!\n";
    return std::vector<uint8_t>(bytes, bytes + length);
}

}  // namespace host
