#include "platform/text_recognition/TextRecognition.h"

#include <cstdlib>

#include <dlfcn.h>

#include "platform/text_recognition/engine/Engine.h"

namespace platform
{
// The function that reads texts in pictures; null: its library isn't installed. The library lies beside the program, whose own search path finds
// it, and stays loaded.
static auto findEngine()
{
    static const auto function = []
    {
        void* const library = dlopen ("libtext_recognition.so", RTLD_NOW | RTLD_LOCAL);
        return library != nullptr ? reinterpret_cast<decltype (&recognizePicture)> (dlsym (library, "recognizePicture")) : nullptr;
    }();
    return function;
}

RecognitionResult recognizeText (const juce::File& picture, const juce::File& languageFolder,
                                 const std::function<bool()>& isCancelled, juce::String& text)
{
    const auto recognize = findEngine();
    if (recognize == nullptr)
        return RecognitionResult::unavailable;

    const auto askWhetherCancelled = [] (void* context) { return (*static_cast<const std::function<bool()>*> (context))(); };
    int failure = recognitionOk;
    char* const found = recognize (picture.getFullPathName().toRawUTF8(), languageFolder.getFullPathName().toRawUTF8(),
                                   askWhetherCancelled, const_cast<std::function<bool()>*> (&isCancelled), &failure);
    text = juce::String::fromUTF8 (found != nullptr ? found : "");
    std::free (found);
    switch (failure)
    {
        case recognitionOk:        return RecognitionResult::done;
        case languageMissing:      return RecognitionResult::unavailable;
        case recognitionCancelled: return RecognitionResult::cancelled;
        default:                   return RecognitionResult::unreadable;
    }
}
}
