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

// Calls the library now, not later. The function answerArrived gets the answer, unless the library has been called again by then.
void LibraryQuestion::send()
{
    if (! callLibrary)
        return;
    nextTry.cancel();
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

// Repeats a question that has failed, after a pause that grows each time. The owner is told of the first failure only.
void LibraryQuestion::askAgainLater()
{
    const bool isFirstFailure = ! isFailing;
    answered = false;
    nextTry.schedule();
    setFailing (true);
    if (isFirstFailure)
        callSafely (tellFailure);
}

// Gives an answer to the owner, or asks again later if the library has failed.
void LibraryQuestion::answerArrived (const Answer& answer)
{
    if (answer.isFetched && answer.isReadable)
        return giveToOwner (answer.content);
    getLogger().error ("An answer of the market data library could not be {}", answer.isFetched ? "read" : "fetched");
    askAgainLater();
}

// Gives an answer to the owner. He may destroy this question, or refuse the answer by askAgainLater, which sets `answered` to false.
void LibraryQuestion::giveToOwner (const juce::var& answer)
{
    const juce::WeakReference<LibraryQuestion> self (this);
    answered = true;
    callSafely (takeAnswer, answer);
    if (self != nullptr && answered)
        forgetEarlierFailures();
}
