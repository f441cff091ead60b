// What panels tell each other and the main content: a number, a sender, a receiver and further keys. PageCommands.h has a
// function for each command that the main content understands.
#pragma once

#include <cstdint>
#include <optional>

#include <juce_gui_basics/juce_gui_basics.h>

class ComponentCommand
{
public:
    explicit ComponentCommand (int functionNo = 0);

    ComponentCommand& to (const juce::String& componentName);
    ComponentCommand& from (const juce::String& componentName);
    ComponentCommand& set (const juce::Identifier& key, const juce::var& value);

    int getFunctionNo() const;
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
