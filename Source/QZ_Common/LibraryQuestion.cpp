#include "QZ_Common/LibraryQuestion.h"

#include "QZ_Common/Json.h"
#include "QZ_Common/Log.h"

LibraryQuestion::LibraryQuestion (Take take, std::function<void()> onFailure, AfterFailure afterFailure)
    : receive (std::make_shared<Take> (std::move (take))), failed (std::move (onFailure)), repeats (afterFailure == AfterFailure::repeat)
{
}

void LibraryQuestion::ask (Call newCall)
{
    call = std::move (newCall);
    answered = false;
    retry.dataArrived();                                 // a new question begins with the shortest pause
    askAgain();
}

void LibraryQuestion::askAgain()
{
    if (! call)
        return;
    retry.cancel();
    waiting = ! answered;
    call (toMessageThread (*this, [number = request.next()] (LibraryQuestion& self, const std::string& json, const std::string&, dvex::getter_indicator status)
    {
        if (self.request.isLatest (number))
            self.arrived (json, status);
    }));
}

void LibraryQuestion::forget()
{
    request.next();
    retry.cancel();
    call = {};
    answered = waiting = false;
}

void LibraryQuestion::reject()
{
    answered = false;
    waiting = repeats;
    if (repeats)
        retry.ended();
    if (const auto notice = failed)
        notice();                                        // may destroy this object
}

void LibraryQuestion::arrived (const std::string& json, dvex::getter_indicator status)
{
    const auto answer = parseJson (json);
    if (status == dvex::getter_indicator::failed || (answer.isVoid() && ! json.empty()))
    {
        getLogger().error ("An answer of the market data library could not be {}", status == dvex::getter_indicator::failed ? "fetched" : "read");
        return reject();
    }

    answered = true;
    waiting = false;
    const auto function = receive;                       // outlives this object if the function destroys it
    const juce::WeakReference<LibraryQuestion> self (this);
    (*function) (answer);
    if (self != nullptr && answered)
        retry.dataArrived();
}
