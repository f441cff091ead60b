#include "platform/text_recognition/TextRecognition.h"

#include <dlfcn.h>

namespace platform
{
// Finds the function that reads text in pictures, in a library beside the program; null: the library isn't installed.
static auto findEngine()
{
    static void* const library = dlopen ("libtext_recognition.so", RTLD_NOW | RTLD_LOCAL);
    return library != nullptr ? reinterpret_cast<decltype (&recognizePicture)> (dlsym (library, "recognizePicture")) : nullptr;
}

// Reads the Chinese text in a picture. This takes seconds, so `isCancelled` is asked again and again.
RecognitionResult recognizeText (const juce::File& picture, const juce::File& languageFolder,
                                 const std::function<bool()>& isCancelled, juce::String& text)
{
    const auto recognize = findEngine();
    if (recognize == nullptr)
        return RecognitionResult::unavailable;

    std::string utf8Text;
    const auto result = recognize (picture.getFullPathName().toStdString(), languageFolder.getFullPathName().toStdString(), isCancelled, utf8Text);
    text = juce::String::fromUTF8 (utf8Text.c_str());
    return result;
}
}
