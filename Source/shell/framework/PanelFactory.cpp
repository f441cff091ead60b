#include "shell/framework/PanelFactory.h"

#include "QZ_Common/Log.h"
#include "shell/framework/BaseComponent.h"

JUCE_IMPLEMENT_SINGLETON (PanelFactory)

PanelFactory::~PanelFactory() { clearSingletonInstance(); }

void PanelFactory::add (const juce::String& kind, Maker make, bool wholeNameOnly) { kinds[kind] = { std::move (make), wholeNameOnly }; }

std::unique_ptr<BaseComponent> PanelFactory::create (const PanelContext& context) const
{
    return create (kindOf (context.componentName), context);
}

// Makes a panel of this kind, with the name in the context. Null: there is no such kind, or its panels can't have this name.
std::unique_ptr<BaseComponent> PanelFactory::create (const juce::String& kind, const PanelContext& context) const
{
    if (const auto* found = find (kind, context.componentName))
        return found->make (context);

    getLogger().error ("Unknown panel {}", context.componentName.toStdString());
    return nullptr;
}

bool PanelFactory::knows (const juce::String& componentName) const { return find (kindOf (componentName), componentName) != nullptr; }

const PanelFactory::Kind* PanelFactory::find (const juce::String& kind, const juce::String& componentName) const
{
    const auto entry = kinds.find (kind);
    return entry != kinds.end() && (! entry->second.wholeNameOnly || componentName == kind) ? &entry->second : nullptr;
}

juce::String PanelFactory::kindOf (const juce::String& componentName)
{
    const auto end = componentName.indexOfChar ('_');
    return end > 0 ? componentName.substring (0, end) : componentName;
}
