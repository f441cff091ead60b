// Does something to the simulated exchange of the running test, as a developer does beside the running program.
#pragma once

#include <gtest/gtest.h>

#include "platform/paths/Paths.h"
#include "tests/support/MessageLoop.h"

// The words go to dvexctl; gives what it prints.
inline juce::String control (const juce::String& command)
{
    auto words = juce::StringArray::fromTokens (command, false);
    words.insert (0, platform::runFolder().getSiblingFile ("Tarnwick/dvexctl").getFullPathName());
    juce::ChildProcess process;
    EXPECT_TRUE (process.start (words));
    const auto output = process.readAllProcessOutput();
    EXPECT_EQ (process.getExitCode(), 0u) << command << ": " << output;
    return output;
}

// Of a sample account. The server makes these first, with slow password hashes.
inline juce::String passwordOf (const juce::String& phone)
{
    const auto samples = platform::fileInRunFolder ("market/accounts/samples.txt");
    EXPECT_TRUE (waitUntil ([&] { return samples.loadFileAsString().contains (phone); }));
    return samples.loadFileAsString().fromFirstOccurrenceOf (phone, true, false)
               .upToFirstOccurrenceOf ("\n", false, false).fromLastOccurrenceOf (" ", false, false);
}
