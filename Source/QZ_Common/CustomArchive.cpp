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

// Stores a setting of the user, such as the state of a panel, under this key.
// Panels often store a state that hasn't changed. The file with the settings isn't written again for that.
void CustomMgr::setValue (const juce::String& key, const juce::var& value)
{
    if (key.isEmpty())
        return;
    if (! isLoaded())
        load();

    // The values are compared as texts, because two objects with the same content aren't equal for the toolkit.
    const auto formerValue = values[juce::Identifier (key)];
    const bool hasChanged = juce::JSON::toString (formerValue, true) != juce::JSON::toString (value, true);

    // A copy is stored, because the caller may go on changing his object.
    if (hasChanged)
    {
        values.set (juce::Identifier (key), value.clone());
        save();
    }
}
