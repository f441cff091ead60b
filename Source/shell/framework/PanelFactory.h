// The only place that makes panels, for page containers and for panels that hold panels.
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <set>

#include "shell/framework/ComponentParams.h"

class BaseComponent;

// What a panel is made with. Every panel has the one constructor (const PanelContext&).
struct PanelContext
{
    juce::String               componentName {};         // CONTENTNAME, the name in the hub
    juce::String               groupName {};             // title of the page that holds the panel
    juce::String               eventId {};               // usage event of selection and strategy pages
    std::function<juce::var()> pageParams {};            // what the page was opened with
    ComponentParams            params {};                // the page's security and list
    bool                       primary = true;           // false: shows nothing until a command says what
};

class PanelFactory
{
public:
    using Maker = std::function<std::unique_ptr<BaseComponent> (const PanelContext&)>;

    ~PanelFactory();

    // A kind added again replaces the earlier one. wholeNameOnly: no suffix allowed.
    void add (const juce::String& kind, Maker make, bool wholeNameOnly = false);

    template <typename Panel> void add (const juce::String& kind, bool wholeNameOnly = false)
    {
        add (kind, [] (const PanelContext& context) { return std::make_unique<Panel> (context); }, wholeNameOnly);
    }

    // Null and a log line for an unknown kind. A kind of the program whose feature is not there shows its name.
    std::unique_ptr<BaseComponent> create (const PanelContext& context) const;

    // The same when the kind does not follow from the name.
    std::unique_ptr<BaseComponent> create (const juce::String& kind, const PanelContext& context) const;

    // The text before the first "_", unless the name begins with one.
    static juce::String kindOf (const juce::String& componentName);

    JUCE_DECLARE_SINGLETON (PanelFactory, true)

private:
    PanelFactory() = default;

    struct Kind
    {
        Maker make;
        bool wholeNameOnly = false;
    };
    std::map<juce::String, Kind> kinds;
    mutable std::set<juce::String> missing;              // kinds asked for whose feature is not there: logged once

    JUCE_DECLARE_NON_COPYABLE (PanelFactory)
};
