// Small data objects that ask the library for one JSON text and tell one listener.
#pragma once

#include <string>

#include <dvex/status.h>

#include "QZ_Common/MessageThread.h"

class CMarketingDataBase
{
public:
    struct Listener
    {
        virtual ~Listener() = default;
        virtual void dataArrived() = 0;
    };

    virtual ~CMarketingDataBase() = default;

    virtual void request() = 0;                          // an answer to an earlier call is dropped
    std::string getResult() const { return result; }     // JSON; empty after a failure
    juce::var getUserPart() const;                       // what is meant for users of the current one's level

    Listener* listener = nullptr;

protected:
    CMarketingDataBase() = default;
    JsonCallback expectAnswer();                         // for the library call that request() makes

private:
    std::string result;
    RequestNumber number;

    JUCE_DECLARE_WEAK_REFERENCEABLE (CMarketingDataBase)
    JUCE_DECLARE_NON_COPYABLE (CMarketingDataBase)
};

class CMarketingDataNews final : public CMarketingDataBase { public: void request() override; };         // link of the main menu bar
class CMarketingDataExit final : public CMarketingDataBase { public: void request() override; };         // picture of the exit dialog
class CSellPageData      final : public CMarketingDataBase { public: void request() override; };         // carousel
