#include <gtest/gtest.h>

#include "QZ_Common/DataFeed.h"
#include "QZ_Common/LibraryQuestion.h"
#include "tests/support/MessageLoop.h"

using dvex::getter_indicator;

namespace
{
struct Asker
{
    Asker()
        : question ([this] (const juce::var& answer)
          {
              answers.push_back (answer["n"]);
              if (onAnswer)
                  onAnswer();
          },
          [this]
          {
              ++failures;
              if (onFailure)
                  onFailure();
          })
    {
    }

    void ask() { question.ask ([this] (JsonCallback callback) { calls.push_back (std::move (callback)); }); }

    std::vector<JsonCallback> calls;                     // the library's side
    std::vector<int> answers;
    int failures = 0;
    std::function<void()> onAnswer, onFailure;
    LibraryQuestion question;
};
}

TEST (LibraryQuestion, takesOnlyTheAnswerToTheLatestQuestion)
{
    Asker asker;
    asker.ask();
    asker.ask();
    asker.calls[1] (R"({"n":2})", "", getter_indicator::data);
    asker.calls[0] (R"({"n":1})", "", getter_indicator::data);
    runMessageLoop (20);
    EXPECT_EQ (asker.answers, std::vector<int> { 2 });

    asker.question.askAgain();
    asker.question.cancel();
    asker.calls[2] (R"({"n":3})", "", getter_indicator::data);
    runMessageLoop (20);
    EXPECT_EQ (asker.answers.size(), 1u);
    EXPECT_FALSE (asker.question.isAnswered());
}

TEST (LibraryQuestion, tellsAFailureOnceAndRepeatsTheQuestion)
{
    for (const bool isRejected : { true, false })
    {
        Asker asker;
        asker.onAnswer = [&] { if (isRejected) asker.question.askAgainLater(); };
        asker.ask();
        for (size_t call = 0; call < 2; ++call)
        {
            ASSERT_EQ (asker.calls.size(), call + 1);
            asker.calls[call] (isRejected ? "{}" : "", "", isRejected ? getter_indicator::data : getter_indicator::failed);
            runMessageLoop (20);
            EXPECT_EQ (asker.failures, 1);
            EXPECT_TRUE (asker.question.hasFailed() && asker.question.isWaiting() && ! asker.question.isAnswered());
            Renewal::runAllScheduled();
        }
        asker.question.askAgain();
        EXPECT_FALSE (asker.question.hasFailed());
    }
}

TEST (LibraryQuestion, outlivesAnOwnerThatGoesInItsOwnCallback)
{
    for (const bool fails : { true, false })
    {
        auto asker = std::make_unique<Asker>();
        asker->ask();
        const auto call = asker->calls[0];
        asker->onAnswer = asker->onFailure = [&] { asker = nullptr; };
        call ("{}", "", fails ? getter_indicator::failed : getter_indicator::data);
        EXPECT_TRUE (waitUntil ([&] { return asker == nullptr; }));
        Renewal::runAllScheduled();
    }
}

TEST (DataFeed, tellsThatItBeganAnew)
{
    using Feed = DataFeed<std::string>;
    Feed::Callback push;
    Feed feed { [&] (Feed::Callback callback) { push = std::move (callback); }, [] {} };
    int renewed = 0;
    feed.resumed.add ([&] { ++renewed; });
    feed.addCallback ([] (const std::string&) {});
    EXPECT_EQ (renewed, 0);
    push ("", getter_indicator::ended);
    runMessageLoop (20);
    EXPECT_EQ (renewed, 0);
    Renewal::runAllScheduled();
    EXPECT_EQ (renewed, 1);
}
