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

// An answer that is still on its way to an earlier question is ignored.
void LibraryQuestion::send()
{
    if (! callLibrary)
        return;
    retry.cancel();
    waiting = ! answered;
    auto deliver = toMessageThread (*this, [number = request.startNew()]
        (LibraryQuestion& self, const juce::var& answer, bool isReadable, dvex::getter_indicator status)
    {
        if (self.request.isLatest (number))
            self.answerArrived (answer, isReadable, status);
    });
    // The JSON is parsed on the library's thread: a long answer would hold up everything on the screen.
    callLibrary ([deliver = std::move (deliver)] (const std::string& json, const std::string&, dvex::getter_indicator status)
    {
        const auto answer = parseJson (json);
        const bool isReadable = ! answer.isVoid() || json.empty();
        deliver (answer, isReadable, status);
    });
}

void LibraryQuestion::cancel()
{
    request.ignoreAnswers();
    retry.cancel();
    callLibrary = {};
    answered = waiting = false;
    setFailing (false);
}

void LibraryQuestion::setFailing (bool shouldFail)
{
    const bool hasChanged = isFailing != shouldFail;
    isFailing = shouldFail;
    if (hasChanged && failedOrRecovered)
        failedOrRecovered();
}

// The question has failed: it is repeated after a pause that grows each time. The owner is told of the first failure only.
void LibraryQuestion::askAgainLater()
{
    answered = false;
    waiting = true;
    retry.schedule();
    if (isFailing)
        return;
    setFailing (true);
    if (const auto tell = tellFailure)
        tell();                                          // may destroy this object
}

void LibraryQuestion::answerArrived (const juce::var& answer, bool isReadable, dvex::getter_indicator status)
{
    if (status == dvex::getter_indicator::failed || ! isReadable)
    {
        getLogger().error ("An answer of the market data library could not be {}", status == dvex::getter_indicator::failed ? "fetched" : "read");
        return askAgainLater();
    }

    answered = true;
    waiting = false;
    const auto keptFunction = takeAnswer;                // its call may destroy this object
    const juce::WeakReference<LibraryQuestion> self (this);
    (*keptFunction) (answer);
    const bool isAccepted = self != nullptr && answered; // else the function called askAgainLater, or asked something new
    if (isAccepted)
    {
        setFailing (false);
        retry.resetPause();
    }
}
