#include "QZ_Common/CustomArchive.h"

#include "QZ_Common/Files.h"
#include "QZ_Common/Json.h"
#include "QZ_Common/UserManager.h"

JUCE_IMPLEMENT_SINGLETON (CustomMgr)

void CustomMgr::load()
{
    file = userFolder().getChildFile ("customArchive.json");
    values.clear();

    const auto content = readJsonFile (file);
    if (auto* object = content.getDynamicObject())
        values = object->getProperties();
}

bool CustomMgr::save()
{
    return isLoaded() && writeJsonFile (file, makeObject (values), { .nameForUser = "自选股的改动和页面设置"_s });
}

juce::var CustomMgr::getValue (const juce::String& key)
{
    if (! isLoaded())
        load();
    return key.isEmpty() ? juce::var() : values[juce::Identifier (key)].clone();
}

// Writes the file only for a new value, because panels often store a state that hasn't changed.
void CustomMgr::setValue (const juce::String& key, const juce::var& value)
{
    if (key.isEmpty())
        return;
    if (! isLoaded())
        load();

    const auto formerValue = values[juce::Identifier (key)];
    const bool hasChanged = juce::JSON::toString (formerValue, true) != juce::JSON::toString (value, true);
    if (hasChanged)
    {
        values.set (juce::Identifier (key), value.clone());
        save();
    }
}
