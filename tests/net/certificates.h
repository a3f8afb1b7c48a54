#pragma once

#include <gtest/gtest.h>

#include <cstdlib>
#include <string>

#include "platform/host/file.h"

// Certificates with their keys, made anew for each run: "good" names localhost, "expired" did, "other" names
// elsewhere.test, and the authority of "foreign" is unknown here. Gives the path of one. To be called before
// anything speaks TLS, since the trusted authorities are read once.
inline std::string certificate(const std::string& name) {
    static const std::string folder = [] {
        std::string made = host::folder(host::Folder::kTemporary) + "/certificates";
        setenv("SSL_CERT_FILE", (made + "/ca.pem").c_str(), 1);
        const std::string script = "mkdir -p '" + made + "' && cd '" + made + R"(' && exec 2>log && set -e
            key='-newkey ec -pkeyopt ec_paramgen_curve:prime256v1 -nodes'
            for ca in ca strange; do openssl req -x509 $key -keyout $ca.key -out $ca.pem -days 9 -subj /CN=$ca; done
            make() {
                openssl req $key -keyout $1.key -out $1.csr -subj /CN=$1
                printf "subjectAltName=$2\n" >$1.names
                openssl x509 -req -in $1.csr -CA $3.pem -CAkey $3.key -CAcreateserial -days $4 -extfile $1.names -out $1.crt
                cat $1.key $1.crt >$1.pem
            }
            make good DNS:localhost,IP:127.0.0.1 ca 9
            make expired DNS:localhost,IP:127.0.0.1 ca -1
            make other DNS:elsewhere.test ca 9
            make foreign DNS:localhost,IP:127.0.0.1 strange 9)";
        EXPECT_EQ(std::system(script.c_str()), 0) << "see " << made << "/log";
        return made;
    }();
    return folder + "/" + name + ".pem";
}
