// What panels tell each other and the main content (see PageCommands.h): a number, a sender, a receiver and further keys.
#pragma once

#include <cstdint>
#include <optional>

#include <juce_gui_basics/juce_gui_basics.h>

// The numbers of the commands. A panel may use further ones for itself.
namespace HubCommand
{
enum Number
{
    stockChosen = 200,               // also told to each new panel of a page
    openPage = 201,
    openWebPage = 202,
    runFunctionKey = 203,
    showFormula = 204,
    showHistoryMinutes = 206,
    changePeriod = 208,
    userChanged = 209,
    formulasChanged = 210,
    checkFormulas = 211,             // formulas on show may have been deleted
    commonFormulasChanged = 212,
    selectionStarted = 213,
    selectionEnded = 214,
    switchStockPage = 215,
    userDataChanged = 222,
    unreadMessages = 223,
    selectSector = 402,
    showGroup = 404,                 // of the watch lists
    addStocks = 407,                 // to the shown group
    logIn = 408,
    repeatSelection = 411,           // sent by a panel to itself
    changeDay = 412,
    minimizeChart = 750,
    showPermissionPage = 803,
    openUserCenterPage = 804
};
}

class ComponentCommand
{
public:
    explicit ComponentCommand (int commandNumber = 0);

    ComponentCommand& to (const juce::String& componentName);
    ComponentCommand& from (const juce::String& componentName);
    ComponentCommand& set (const juce::Identifier& key, const juce::var& value);

    int getNumber() const;
    bool is (HubCommand::Number number) const { return getNumber() == number; }
    juce::String getTarget() const;
    juce::String getSender() const;

    juce::var get (const juce::Identifier& key) const;                                   // void when missing
    juce::String getText (const juce::Identifier& key) const;
    int getInt (const juce::Identifier& key, int missing = 0) const;                     // takes numbers written as texts too
    int64_t getInt64 (const juce::Identifier& key, int64_t missing = 0) const;
    juce::StringArray getTexts (const juce::Identifier& key) const;

    juce::String toJson() const;
    static std::optional<ComponentCommand> parse (const juce::String& json);             // none when it is no JSON object

private:
    juce::NamedValueSet values;
};

// Carries a command's JSON through the message queue.
class CallsMessage : public juce::Message
{
public:
    explicit CallsMessage (const juce::String& json) : text (json) {}

    juce::String text;
};
