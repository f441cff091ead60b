#include "QZ_Common/AppConfig.h"

#include "QZ_Common/Files.h"
#include "QZ_Common/Json.h"
#include "platform/paths/Paths.h"

JUCE_IMPLEMENT_SINGLETON (AppConfig)

AppConfig::AppConfig() : file (platform::fileInRunFolder ("UserCustom/config"))
{
    const auto content = readJsonFile (file);
    if (auto* object = content.getDynamicObject())
        values = object->getProperties();
}

AppConfig::~AppConfig()
{
    if (hasUnsavedValues)
        save();
    clearSingletonInstance();
}

juce::var AppConfig::getValue (const juce::String& key) const
{
    return key.isEmpty() ? juce::var() : values[juce::Identifier (key)].clone();
}

// The file is written a second later, so that settings that change together cost one write.
void AppConfig::setValue (const juce::String& key, const juce::var& value)
{
    if (key.isEmpty())
        return;
    const bool hasChanged = values.set (juce::Identifier (key), value.clone());
    if (! hasChanged)
        return;
    hasUnsavedValues = true;
    startTimer (1000);
}

bool AppConfig::save()
{
    stopTimer();
    hasUnsavedValues = false;
    return writeJsonFile (file, makeObject (values), { .nameForUser = "程序设置"_s });
}
