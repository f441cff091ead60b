#include "shell/framework/RemoteSessions.h"

#include <openssl/evp.h>

// Customer service keeps an offer of help under the MD5 digest of the user's phone number. Empty: no number.
juce::String getPhoneDigest (const juce::String& phone)
{
    const auto number = phone.toStdString();
    unsigned char digest[EVP_MAX_MD_SIZE];
    unsigned length = 0;
    if (number.empty() || EVP_Digest (number.data(), number.size(), digest, &length, EVP_md5(), nullptr) != 1)
        return {};
    return juce::String::toHexString (digest, static_cast<int> (length), 0);
}
