#include "shell/framework/ComponentCommand.h"

#include "QZ_Common/Json.h"

namespace
{
const juce::Identifier number { "FunctionNo" }, receiver { "TO_COMPONENT_NAME" }, sender { "BY_COMPONENT_NAME" };
}

ComponentCommand::ComponentCommand (int commandNumber) { values.set (number, commandNumber); }

ComponentCommand& ComponentCommand::to (const juce::String& componentName) { return set (receiver, componentName); }
ComponentCommand& ComponentCommand::from (const juce::String& componentName) { return set (sender, componentName); }

ComponentCommand& ComponentCommand::set (const juce::Identifier& key, const juce::var& value)
{
    values.set (key, value);
    return *this;
}

int ComponentCommand::getNumber() const { return getInt (number); }
juce::String ComponentCommand::getTarget() const { return getText (receiver); }
juce::String ComponentCommand::getSender() const { return getText (sender); }

juce::var ComponentCommand::get (const juce::Identifier& key) const { return values[key]; }
juce::String ComponentCommand::getText (const juce::Identifier& key) const { return values[key].toString(); }

int ComponentCommand::getInt (const juce::Identifier& key, int missing) const
{
    const auto& value = values[key];
    return value.isVoid() ? missing : static_cast<int> (value);
}

int64_t ComponentCommand::getInt64 (const juce::Identifier& key, int64_t missing) const
{
    const auto& value = values[key];
    return value.isVoid() ? missing : static_cast<juce::int64> (value);
}

juce::StringArray ComponentCommand::getTexts (const juce::Identifier& key) const { return readTexts (values[key]); }

juce::String ComponentCommand::toJson() const { return juce::JSON::toString (makeObject (values), true); }

std::optional<ComponentCommand> ComponentCommand::parse (const juce::String& json)
{
    const auto value = parseJson (json);
    auto* object = value.getDynamicObject();
    if (object == nullptr)
        return {};

    ComponentCommand command;
    command.values = object->getProperties();
    return command;
}
