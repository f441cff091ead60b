// Small data objects that ask the library for one JSON text and tell one listener.
#pragma once

#include "QZ_Common/LibraryQuestion.h"

class CMarketingDataBase
{
public:
    struct Listener
    {
        virtual ~Listener() = default;
        virtual void dataArrived() = 0;
    };

    virtual ~CMarketingDataBase() = default;

    void request();                                      // an answer to an earlier call is dropped
    const juce::var& getResult() const { return result; }
    juce::var getAdvertsForUser() const;                 // what is meant for the current user's level

    Listener* listener = nullptr;

protected:
    using Call = void (*) (const std::string& channel, JsonCallback);
    explicit CMarketingDataBase (Call functionToAsk) : libraryFunction (functionToAsk) {}

private:
    void arrived (const juce::var& answer);

    const Call libraryFunction;
    juce::var result;
    LibraryQuestion question { [this] (const juce::var& answer) { arrived (answer); } };
};

class CMarketingDataNews final : public CMarketingDataBase { public: CMarketingDataNews(); };            // link of the main menu bar
class CMarketingDataExit final : public CMarketingDataBase { public: CMarketingDataExit(); };            // picture of the exit dialog
class CSellPageData      final : public CMarketingDataBase { public: CSellPageData(); };                 // carousel
