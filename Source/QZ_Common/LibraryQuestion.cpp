#include "QZ_Common/LibraryQuestion.h"

#include "QZ_Common/Json.h"
#include "QZ_Common/Log.h"

LibraryQuestion::LibraryQuestion (Take take, std::function<void()> onFailure)
    : takeAnswer (makeSafe (std::move (take))), tellFailure (makeSafe (std::move (onFailure))) {}

// Asks the library a new question by calling newCall. If the library fails, newCall is called again later.
void LibraryQuestion::ask (Call newCall)
{
    callLibrary = std::move (newCall);
    answered = false;
    forgetEarlierFailures();
    send();
}

void LibraryQuestion::askAgain() { forgetEarlierFailures(); send(); }

struct LibraryQuestion::Answer
{
    juce::var content;
    bool isFetched = false, isReadable = false;
};

// Reads an answer on the library's thread, because a long one would hold up everything on the screen.
LibraryQuestion::Answer LibraryQuestion::readAnswer (const std::string& json, dvex::getter_indicator status)
{
    const auto content = parseJson (json);
    return { content, status != dvex::getter_indicator::failed, json.empty() || ! content.isVoid() };
}

// Asks the library that has the market data. What is asked is in callLibrary, which is empty if there is no question.
// The answer comes later, and goes to answerArrived, unless the library has been asked again by then.
void LibraryQuestion::send()
{
    if (! callLibrary)
        return;

    // After a failure, a repetition may be planned. This call takes its place.
    nextTry.cancel();

    // readAnswer runs on a thread of the library, because a long answer would hold up everything on the screen.
    const auto takeUnlessOutdated = passOnLatest (*this, requestCounter, &LibraryQuestion::answerArrived);
    callLibrary ([takeUnlessOutdated] (const std::string& json, const std::string&, auto status) { takeUnlessOutdated (readAnswer (json, status)); });
}

void LibraryQuestion::cancel()
{
    requestCounter.ignoreAnswers();
    nextTry.cancel();
    callLibrary = {};
    answered = false;
    setFailing (false);
}

// Notes whether the question fails at present, and tells whoever shows that.
void LibraryQuestion::setFailing (bool failsNow)
{
    const bool hasChanged = isFailing != failsNow;
    isFailing = failsNow;
    if (hasChanged && failedOrRecovered)
        failedOrRecovered();
}

// The market data library has failed to answer this question. It is asked again after a pause, which grows each time.
// The owner, who waits for the answer, is told of the first failure only.
void LibraryQuestion::askAgainLater()
{
    const bool isFirstFailure = ! isFailing;
    answered = false;
    nextTry.schedule();
    setFailing (true);

    // This comes last, because the owner may destroy this question when he is told.
    if (isFirstFailure)
        callSafely (tellFailure);
}

// The market data library has answered this question, or failed to. The owner of the question gets the answer. After a
// failure, the library is asked again later.
void LibraryQuestion::answerArrived (const Answer& answer)
{
    if (answer.isFetched && answer.isReadable)
        return giveToOwner (answer.content);
    const auto* failedStep = answer.isFetched ? "read" : "fetched";
    getLogger().error ("An answer of the market data library could not be {}", failedStep);
    askAgainLater();
}

// Gives the answer to the owner of this question, by calling his function `takeAnswer`.
void LibraryQuestion::giveToOwner (const juce::var& answer)
{
    const juce::WeakReference<LibraryQuestion> self (this);
    answered = true;
    callSafely (takeAnswer, answer);

    // The owner may have destroyed this question meanwhile. Or he has refused the answer, because it reports an error:
    // he does so by askAgainLater(), which sets `answered` to false.
    if (self != nullptr && answered)
        forgetEarlierFailures();
}
