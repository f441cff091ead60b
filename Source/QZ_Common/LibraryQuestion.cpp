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

// Asks the library. If an earlier question hasn't been answered yet, its answer will be ignored.
void LibraryQuestion::send()
{
    if (! callLibrary)
        return;
    retry.cancel();
    auto deliver = toMessageThread (*this, [number = request.startNew()]
        (LibraryQuestion& self, const juce::var& answer, bool isReadable, dvex::getter_indicator status)
    {
        if (self.request.isLatest (number))
            self.answerArrived (answer, isReadable, status);
    });

    // The library's thread parses the JSON, because a long text would hold up everything on the screen.
    callLibrary ([deliver = std::move (deliver)] (const std::string& json, const std::string&, dvex::getter_indicator status)
    {
        const auto answer = parseJson (json);
        const bool isEmptyAnswer = json.empty(), isReadable = isEmptyAnswer || ! answer.isVoid();
        deliver (answer, isReadable, status);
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
    if (const auto keptFunction = tellFailure)           // its call may destroy this object
        keptFunction();
}

void LibraryQuestion::answerArrived (const juce::var& answer, bool isReadable, dvex::getter_indicator status)
{
    const bool isFetched = status != dvex::getter_indicator::failed;
    if (! isFetched || ! isReadable)
    {
        getLogger().error ("An answer of the market data library could not be {}", isFetched ? "read" : "fetched");
        return askAgainLater();
    }

    answered = true;                                     // unless the owner refuses the answer by askAgainLater
    const auto keptFunction = takeAnswer;                // its call may destroy this object
    const juce::WeakReference<LibraryQuestion> self (this);
    (*keptFunction) (answer);
    const bool isAccepted = self != nullptr && answered;
    if (isAccepted)
    {
        setFailing (false);
        retry.resetPause();
    }
}
