// Reads Chinese text in pictures.
#pragma once

#include <functional>

#include <juce_core/juce_core.h>

#include "platform/text_recognition/engine/Engine.h"

namespace platform
{
// Takes seconds: for threads of their own. `languageFolder` holds chi_sim.traineddata.
RecognitionResult recognizeText (const juce::File& picture, const juce::File& languageFolder,
                                 const std::function<bool()>& isCancelled, juce::String& text);
}
