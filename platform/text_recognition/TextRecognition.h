// Reads Chinese text in pictures.
#pragma once

#include <functional>

#include <juce_core/juce_core.h>

namespace platform
{
enum class RecognitionResult { done, unreadable, unavailable, cancelled };       // unavailable: no engine or no language data

// Takes seconds: for threads of their own. `languageFolder` holds chi_sim.traineddata.
RecognitionResult recognizeText (const juce::File& picture, const juce::File& languageFolder,
                                 const std::function<bool()>& isCancelled, juce::String& text);
}
