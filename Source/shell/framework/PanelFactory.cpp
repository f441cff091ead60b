#include "shell/framework/PanelFactory.h"

#include "QZ_Common/Log.h"
#include "shell/framework/PlaceholderPanel.h"

JUCE_IMPLEMENT_SINGLETON (PanelFactory)

PanelFactory::~PanelFactory() { clearSingletonInstance(); }

void PanelFactory::add (const juce::String& kind, Maker make, bool wholeNameOnly)
{
    kinds[kind] = { std::move (make), wholeNameOnly };
}

std::unique_ptr<BaseComponent> PanelFactory::create (const PanelContext& context) const
{
    return create (kindOf (context.componentName), context);
}

std::unique_ptr<BaseComponent> PanelFactory::create (const juce::String& kind, const PanelContext& context) const
{
    const auto& name = context.componentName;

    if (const auto entry = kinds.find (kind); entry != kinds.end() && (! entry->second.wholeNameOnly || name == kind))
        return entry->second.make (context);

    if (const auto* known = findPanelKind (kind); known != nullptr && (! known->wholeNameOnly || name == kind))
    {
        if (missing.insert (kind).second)
            getLogger().info ("Panel {} is not part of this build, its name is shown", kind.toStdString());
        return std::make_unique<PlaceholderPanel> (context, known->title);
    }

    getLogger().error ("Unknown panel {}", name.toStdString());
    return nullptr;
}

juce::String PanelFactory::kindOf (const juce::String& componentName)
{
    const auto end = componentName.indexOfChar ('_');
    return end > 0 ? componentName.substring (0, end) : componentName;
}
