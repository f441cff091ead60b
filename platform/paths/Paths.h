// Where the program's files lie: everything beside the program, in the run folder.
#pragma once

#include <juce_core/juce_core.h>

namespace platform
{
// The file of the running program, also when it was started through a link.
juce::File thisProgram();

// The folder that it lies in.
juce::File runFolder();

// Makes the run folder the working directory, before anything reads a file. False when that is not possible.
bool enterRunFolder();

// A stored path with either kind of slash, below the working directory: "\\res\\white" gives <run folder>/res/white.
juce::File fileInRunFolder (const juce::String& storedPath);

// A text from outside as the name of one file or folder: slashes and control characters become "_"; empty for "", "." and "..".
juce::String toFileName (const juce::String& text);
}
