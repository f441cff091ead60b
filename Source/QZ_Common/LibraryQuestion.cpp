#include "QZ_Common/LibraryQuestion.h"

#include "QZ_Common/Json.h"
#include "QZ_Common/Log.h"

LibraryQuestion::LibraryQuestion (Take take, std::function<void()> onFailure)
    : takeAnswer (std::make_shared<Take> (std::move (take))), tellFailure (std::move (onFailure))
{
}

void LibraryQuestion::ask (Call newCall)
{
    callLibrary = std::move (newCall);
    answered = false;
    askAgain();
}

void LibraryQuestion::askAgain()
{
    setFailing (false);
    retry.resetPause();
    send();
}

// Asks the library. Its own thread parses the answer, because a long one would hold up everything on the screen.
void LibraryQuestion::send()
{
    if (! callLibrary)
        return;
    retry.cancel();
    const int number = request.startNew();
    const auto passOn = toMessageThread (*this, [number] (LibraryQuestion& question, const auto&... answer)
    {
        if (question.request.isLatest (number))
            question.answerArrived (answer...);
    });
    callLibrary ([passOn] (const std::string& json, const std::string&, dvex::getter_indicator status)
    {
        const auto answer = parseJson (json);
        const bool isDamaged = answer.isVoid() && ! json.empty();
        passOn (answer, isDamaged, status);
    });
}

void LibraryQuestion::cancel()
{
    request.ignoreAnswers();
    retry.cancel();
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

// The question has failed: it is repeated after a pause that grows each time. The owner is told of the first failure only.
void LibraryQuestion::askAgainLater()
{
    answered = false;
    retry.schedule();
    const bool isOwnerTold = isFailing;
    if (isOwnerTold)
        return;
    setFailing (true);
    if (const auto functionThatMayDestroyThis = tellFailure)
        functionThatMayDestroyThis();
}

// Gives an answer to the owner, or asks again later if the library has failed.
void LibraryQuestion::answerArrived (const juce::var& answer, bool isDamaged, dvex::getter_indicator status)
{
    const bool isFetched = status != dvex::getter_indicator::failed;
    if (isFetched && ! isDamaged)
        return giveToOwner (answer);
    getLogger().error ("An answer of the market data library could not be {}", isFetched ? "read" : "fetched");
    askAgainLater();
}

// Gives an answer to the owner, who may refuse it by askAgainLater().
void LibraryQuestion::giveToOwner (const juce::var& answer)
{
    answered = true;
    const juce::WeakReference<LibraryQuestion> self (this);
    const auto functionThatMayDestroyThis = takeAnswer;
    (*functionThatMayDestroyThis) (answer);
    const bool isDestroyed = self == nullptr;
    if (isDestroyed || ! answered)
        return;
    setFailing (false);
    retry.resetPause();
}
