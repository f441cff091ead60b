#include "QZ_Common/LibraryQuestion.h"

#include "QZ_Common/Json.h"
#include "QZ_Common/Log.h"

LibraryQuestion::LibraryQuestion (Take take, std::function<void()> onFailure)
    : receive (std::make_shared<Take> (std::move (take))), tellFailure (std::move (onFailure))
{
}

void LibraryQuestion::ask (Call newCall)
{
    call = std::move (newCall);
    answered = false;
    askAgain();
}

void LibraryQuestion::askAgain()
{
    setFailing (false);
    retry.dataArrived();                                 // pauses begin with the shortest again
    send();
}

void LibraryQuestion::send()
{
    if (! call)
        return;
    retry.cancel();
    waiting = ! answered;
    auto deliver = toMessageThread (*this, [number = request.next()]
        (LibraryQuestion& self, const juce::var& answer, bool isReadable, dvex::getter_indicator status)
    {
        if (self.request.isLatest (number))
            self.arrived (answer, isReadable, status);
    });
    // Read on the library's thread: a long answer would hold up everything on the screen.
    call ([deliver = std::move (deliver)] (const std::string& json, const std::string&, dvex::getter_indicator status)
    {
        const auto answer = parseJson (json);
        deliver (answer, ! answer.isVoid() || json.empty(), status);
    });
}

void LibraryQuestion::forget()
{
    request.next();
    retry.cancel();
    call = {};
    answered = waiting = false;
    setFailing (false);
}

void LibraryQuestion::setFailing (bool shouldFail)
{
    if (std::exchange (isFailing, shouldFail) != shouldFail && failedOrRecovered)
        failedOrRecovered();
}

void LibraryQuestion::reject()
{
    answered = false;
    waiting = true;
    retry.ended();
    if (isFailing)
        return;
    setFailing (true);
    if (const auto tell = tellFailure)
        tell();                                          // may destroy this object
}

void LibraryQuestion::arrived (const juce::var& answer, bool isReadable, dvex::getter_indicator status)
{
    if (status == dvex::getter_indicator::failed || ! isReadable)
    {
        getLogger().error ("An answer of the market data library could not be {}", status == dvex::getter_indicator::failed ? "fetched" : "read");
        return reject();
    }

    answered = true;
    waiting = false;
    const auto function = receive;                       // outlives this object if the function destroys it
    const juce::WeakReference<LibraryQuestion> self (this);
    (*function) (answer);
    if (self != nullptr && answered)                     // else the function has rejected the answer, or asked anew
    {
        setFailing (false);
        retry.dataArrived();
    }
}
