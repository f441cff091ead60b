// What the program calls in libtext_recognition.so.
#pragma once

#include <functional>
#include <string>

namespace platform
{
enum class RecognitionResult { done, unreadable, unavailable, cancelled };       // unavailable: no engine or no language data
}

extern "C" platform::RecognitionResult recognizePicture (const std::string& pictureFile, const std::string& languageFolder,
                                                         std::function<bool()> isCancelled, std::string& text);
