// What the current user may use.
#pragma once

#include <functional>
#include <memory>
#include <vector>

#include <juce_core/juce_core.h>

#include "QZ_Common/CallbackList.h"
#include "QZ_Common/DataFeed.h"
#include "QZ_Common/LibraryQuestion.h"

enum class FunctionRight { notListed = 0, notUsable = 1, usable = 2 };
enum class ClickAction   { none = 0, address = 1, phone = 2 };

struct FunctionRecord
{
    juce::String code {}, name {}, clickText {};         // clickText: address or telephone number
    int  type = 0, source = 0;                           // source: how the user got it, in bits
    bool usable = false;
    ClickAction clickAction = ClickAction::none;

    bool isGift() const { return source == 4; }
};

class Function_Mgr
{
public:
    Function_Mgr() = default;
    ~Function_Mgr();

    FunctionRight checkPermission (const juce::String& code) const;              // usable for "0" and "qzp..."
    FunctionRecord getFunction (const juce::String& code) const;                 // an empty record when absent
    std::vector<FunctionRecord> getFunctions() const { return functions; }       // in the server's order
    std::vector<FunctionRecord> collectFunctions() const;                        // those that are indicators of the main chart

    void requestPermission();                            // the old list stays until the answer, and after a failed one
    void reloadRights();                                 // another user: empties the list, then asks
    bool countMinute();                                  // true about once a day, when requestPermission is due

    int addCallback (std::function<void()> onRightsRead);
    void removeCallback (int id);
    [[nodiscard]] CallbackHandle keepCallback (std::function<void()> onRightsRead);          // ends with its handle

    JUCE_DECLARE_SINGLETON (Function_Mgr, true)

private:
    void followChanges();
    void readRights (const juce::var& answer);

    std::vector<FunctionRecord> functions;
    CallbackList<> callbacks;
    LibraryQuestion question { [this] (const juce::var& answer) { readRights (answer); } };
    int minutes = 0;
    bool isLevelDue = false;                             // asked for once the rights are here

    juce::String followedUser;                           // whose changes are pushed
    std::unique_ptr<JsonFeed> changes;

    JUCE_DECLARE_NON_COPYABLE (Function_Mgr)
};
