#include "shell/framework/RemoteSessions.h"

#include <openssl/evp.h>

// Customer service can offer a user help on his own screen. The server keeps this offer under a digest of his phone
// number, a code that is computed from the number (by MD5). The result is empty if there is no number.
juce::String getPhoneDigest (const juce::String& phone)
{
    const auto number = phone.toStdString();
    if (number.empty())
        return {};

    unsigned char digest[EVP_MAX_MD_SIZE];
    unsigned digestLength = 0;
    const bool isComputed = EVP_Digest (number.data(), number.size(), digest, &digestLength, EVP_md5(), nullptr) == 1;
    constexpr int noSpacesBetweenBytes = 0;
    return isComputed ? juce::String::toHexString (digest, static_cast<int> (digestLength), noSpacesBetweenBytes) : juce::String();
}
