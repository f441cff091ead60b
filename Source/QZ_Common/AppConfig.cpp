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
    if (changed)
        save();
    clearSingletonInstance();
}

juce::var AppConfig::getValue (const juce::String& key) const
{
    return key.isEmpty() ? juce::var() : values[juce::Identifier (key)].clone();
}

void AppConfig::setValue (const juce::String& key, const juce::var& value)
{
    if (key.isEmpty() || ! values.set (juce::Identifier (key), value.clone()))
        return;
    changed = true;
    startTimer (1000);
}

bool AppConfig::save()
{
    stopTimer();
    changed = false;
    return writeJsonFile (file, makeObject (values), { .name = "程序设置"_s });
}

void AppConfig::timerCallback() { save(); }
