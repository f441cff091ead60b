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

enum FunctionSource      { accountSource = 1, otherSource = 2, giftSource = 4 }; // a user may have got a function in several ways

struct FunctionRecord
{
    juce::String code {}, name {}, addressOrPhone {};
    int  type = 0, sources = 0;                          // sources: how the user got it, bits of FunctionSource
    bool usable = false;
    ClickAction clickAction = ClickAction::none;

    bool isGift() const { return sources == giftSource; }
};

class Function_Mgr
{
public:
    Function_Mgr() = default;
    ~Function_Mgr() { clearSingletonInstance(); }

    FunctionRight checkPermission (const juce::String& code) const;              // usable for "0" and "qzp..."
    FunctionRecord getFunction (const juce::String& code) const;                 // an empty record when absent
    std::vector<FunctionRecord> getFunctions() const { return functions; }       // in the server's order
    std::vector<FunctionRecord> collectFunctions() const;                        // the indicators among those given as a gift

    void requestPermission();                            // the old list stays until the answer, and after a failed one
    void reloadRights();                                 // another user: empties the list, then asks
    void onMinuteTick();                                 // asks for the rights about once a day

    int addCallback (std::function<void()> onRightsRead) { return callbacks.add (std::move (onRightsRead)); }
    void removeCallback (int id) { callbacks.remove (id); }
    [[nodiscard]] CallbackHandle subscribeToNewRights (std::function<void()> onRightsRead) { return callbacks.subscribe (std::move (onRightsRead)); }

    JUCE_DECLARE_SINGLETON (Function_Mgr, true)

private:
    void followChangesOfRights();
    void rightsHaveChanged();
    void readRights (const juce::var& answer);

    std::vector<FunctionRecord> functions;
    CallbackList<> callbacks;
    LibraryQuestion rightsLoader { [this] (const juce::var& answer) { readRights (answer); } };
    int minutesSinceDailyRequest = 0;
    bool isAccountLevelOutdated = false;                 // readRights asks for the new one

    juce::String followedUser;                           // whose changes are pushed
    std::unique_ptr<JsonFeed> changes;

    JUCE_DECLARE_NON_COPYABLE (Function_Mgr)
};
