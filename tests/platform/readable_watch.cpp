#include <unistd.h>

#include <gtest/gtest.h>

#include "platform/readable_watch/ReadableWatch.h"
#include "tests/support/MessageLoop.h"

// A dialog opens while a descriptor has something to read, and whoever reads it goes before the dialog does.
TEST (ReadableWatch, mayGoWhileADialogWaitsInTheSameRound)
{
    int ends[2];
    ASSERT_EQ (pipe (ends), 0);
    int calls = 0;
    bool gone = false;
    auto watch = std::make_unique<platform::ReadableWatch> (ends[0], [&]
    {
        EXPECT_FALSE (gone);
        ++calls;
    });

    ASSERT_EQ (write (ends[1], "x", 1), 1);
    juce::MessageManager::callAsync ([&]
    {
        EXPECT_TRUE (waitUntil ([&] { return calls > 2; })) << "it is heard in the dialog's loop";
        watch = nullptr;
        gone = true;
        runMessageLoop (20);
    });
    EXPECT_TRUE (waitUntil ([&] { return gone; }));
    runMessageLoop (20);
    close (ends[0]);
    close (ends[1]);
}

TEST (ReadableWatch, mayEndItselfAndOthers)
{
    int ends[2][2];
    std::unique_ptr<platform::ReadableWatch> watches[2];
    int calls = 0;
    for (int i = 0; i < 2; ++i)
    {
        ASSERT_EQ (pipe (ends[i]), 0);
        ASSERT_EQ (write (ends[i][1], "x", 1), 1);
        watches[i] = std::make_unique<platform::ReadableWatch> (ends[i][0], [&]
        {
            ++calls;
            for (auto& watch : watches)
                watch = nullptr;
        });
    }
    runMessageLoop (50);
    EXPECT_EQ (calls, 1);
    for (const auto& pair : ends)
        for (const int end : pair)
            close (end);
}
