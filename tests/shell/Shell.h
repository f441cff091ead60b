// The shipped run folder, the data library, and pages of panels that remember what reached them.
#pragma once

#include "shell/PageHost.h"
#include "tests/shell/framework/Probe.h"
#include "tests/support/Exchange.h"

using platform::fileInRunFolder;
void giveRights (const juce::StringArray& codes, bool usable = true);            // the server's whole list; waits until it was read

class ShellTest : public testing::Test
{
protected:
    // A page of one main panel.
    static void writePage (const juce::String& name)
    {
        fileInRunFolder ("Page/" + name + ".json").replaceWithText (R"({"CONTENTNAME":"Probe_)" + name + R"(","Archive":{"mainModule":true}})");
    }
};
