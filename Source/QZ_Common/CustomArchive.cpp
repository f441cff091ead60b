#include "QZ_Common/CustomArchive.h"

#include "QZ_Common/Files.h"
#include "QZ_Common/Json.h"
#include "QZ_Common/UserManager.h"

JUCE_IMPLEMENT_SINGLETON (CustomMgr)

CustomMgr::~CustomMgr()
{
    clearSingletonInstance();
}

bool CustomMgr::load()
{
    file = userFolder().getChildFile ("customArchive.json");
    values.clear();

    const auto content = readJsonFile (file);
    auto* object = content.getDynamicObject();
    if (object != nullptr)
        values = object->getProperties();
    return object != nullptr;
}

bool CustomMgr::save()
{
    return file != juce::File() && writeJsonFile (file, makeObject (values), { .nameForUser = "自选股的改动和页面设置"_s });
}

juce::var CustomMgr::getValue (const juce::String& key)
{
    if (file == juce::File())
        load();
    return key.isEmpty() ? juce::var() : values[juce::Identifier (key)].clone();
}

void CustomMgr::setValue (const juce::String& key, const juce::var& value)
{
    if (key.isEmpty())
        return;
    if (file == juce::File())
        load();

    // Panels store their state often without a change.
    const auto old = values[juce::Identifier (key)];
    if (juce::JSON::toString (old, true) == juce::JSON::toString (value, true))
        return;
    values.set (juce::Identifier (key), value.clone());
    save();
}
