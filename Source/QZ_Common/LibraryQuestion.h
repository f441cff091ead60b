// One question to the market data library, owned by whoever wants the answer.
//
//     LibraryQuestion question { [this] (const juce::var& answer) { show (answer); }, [this] { sayThatItFailed(); } };
//     question.ask ([code] (JsonCallback callback) { dvex::QZdata_getForecastData (code, std::move (callback)); });
//
// Both functions run on the message thread, for the latest question only and while the object lives. They may destroy the object, or ask anew.
// A failure is told once. The question is repeated after a growing pause, and as soon as the connection is back.
#pragma once

#include <functional>
#include <memory>

#include <juce_core/juce_core.h>
#include <dvex/status.h>

#include "QZ_Common/MessageThread.h"
#include "QZ_Common/Renewal.h"

class LibraryQuestion
{
public:
    using Call = std::function<void (JsonCallback)>;
    using Take = std::function<void (const juce::var& answer)>;                  // void: an empty answer

    explicit LibraryQuestion (Take take, std::function<void()> onFailure = {});

    void ask (Call newCall);
    void askAgain();                                     // the same question, now: the connection is back, or there is news
    void askAgainLater();                                // called by take: the answer reports an error, which counts as a failure
    void cancel();                                       // an answer on its way is ignored

    bool isAnswered() const { return answered; }         // by data or by an empty answer
    bool isWaiting() const { return callLibrary != nullptr && ! answered; }     // for the first answer since ask(), a repetition included
    bool hasFailed() const { return isFailing && ! answered; }                   // the question is being repeated
    std::function<void()> failedOrRecovered;             // hasFailed() has changed: for whoever shows a failure as long as it lasts

private:
    void send();
    void setFailing (bool failsNow);
    void forgetEarlierFailures() { setFailing (false); nextTry.resetPause(); }
    struct Answer;
    static Answer readAnswer (const std::string& json, dvex::getter_indicator status);
    void answerArrived (const Answer& answer);
    void giveToOwner (const juce::var& answer);

    std::shared_ptr<Take> takeAnswer;
    std::shared_ptr<std::function<void()>> tellFailure;
    Call callLibrary;
    RequestNumber requestCounter;
    Renewal nextTry { [this] { send(); } };
    bool answered = false, isFailing = false;

    JUCE_DECLARE_WEAK_REFERENCEABLE (LibraryQuestion)
    JUCE_DECLARE_NON_COPYABLE (LibraryQuestion)
};
