#include <gtest/gtest.h>

#include "QZ_Common/DataFeed.h"
#include "QZ_Common/LibraryQuestion.h"
#include "tests/support/MessageLoop.h"

using dvex::getter_indicator;

namespace
{
struct Asker
{
    explicit Asker (LibraryQuestion::AfterFailure afterFailure = LibraryQuestion::AfterFailure::repeat)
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
          }, afterFailure)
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
    asker.question.forget();
    asker.calls[2] (R"({"n":3})", "", getter_indicator::data);
    runMessageLoop (20);
    EXPECT_EQ (asker.answers.size(), 1u);
    EXPECT_FALSE (asker.question.isAnswered());
}

TEST (LibraryQuestion, tellsFailuresAndRepeatsThemUnlessItRests)
{
    for (const bool repeats : { true, false })
        for (const bool isRejected : { true, false })
        {
            Asker asker (repeats ? LibraryQuestion::AfterFailure::repeat : LibraryQuestion::AfterFailure::rest);
            asker.onAnswer = [&] { if (isRejected) asker.question.reject(); };
            asker.ask();
            asker.calls[0] (isRejected ? "{}" : "", "", isRejected ? getter_indicator::data : getter_indicator::failed);
            ASSERT_TRUE (waitUntil ([&] { return asker.failures == 1; }));
            EXPECT_FALSE (asker.question.isAnswered());
            EXPECT_EQ (asker.question.isWaiting(), repeats);

            Renewal::connectionIsBack();
            EXPECT_EQ (asker.calls.size(), repeats ? 2u : 1u);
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
        Renewal::connectionIsBack();
    }
}

TEST (DataFeed, tellsThatItBeganAnew)
{
    using Feed = DataFeed<std::string>;
    Feed::Callback push;
    Feed feed { [&] (Feed::Callback callback) { push = std::move (callback); }, [] {} };
    int renewed = 0;
    feed.renewed.add ([&] { ++renewed; });
    feed.addCallback ([] (const std::string&) {});
    EXPECT_EQ (renewed, 0);
    push ("", getter_indicator::ended);
    runMessageLoop (20);
    EXPECT_EQ (renewed, 0);
    Renewal::connectionIsBack();
    EXPECT_EQ (renewed, 1);
}
