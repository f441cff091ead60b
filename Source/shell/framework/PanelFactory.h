// The only place that makes panels, for page containers and for panels that hold panels.
#pragma once

#include <functional>
#include <map>
#include <memory>

#include "shell/framework/ComponentParams.h"

class BaseComponent;

// What a panel is made with. Every panel has the one constructor (const PanelContext&).
struct PanelContext
{
    juce::String               componentName {};         // CONTENTNAME, the name in the hub
    juce::String               pageTitle {};             // title of the page that holds the panel
    juce::String               eventId {};               // usage event of selection and strategy pages
    juce::var                  stateToRestore {};        // as the user left the panel, or as the opener of its page wants it
    ComponentParams            params {};                // the page's security and list
    bool                       waitsForCommand = false;  // shows nothing until a command says what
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

    // Null and a log line for a panel that nobody has added.
    std::unique_ptr<BaseComponent> create (const PanelContext& context) const;

    // The same when the kind does not follow from the name.
    std::unique_ptr<BaseComponent> create (const juce::String& kind, const PanelContext& context) const;

    bool knows (const juce::String& componentName) const;

    // The text before the first "_", unless the name begins with one.
    static juce::String kindOf (const juce::String& componentName);

    struct Kind
    {
        Maker make;
        bool wholeNameOnly = false;
    };
    const std::map<juce::String, Kind>& getKinds() const { return kinds; }

    JUCE_DECLARE_SINGLETON (PanelFactory, true)

private:
    PanelFactory() = default;
    const Kind* find (const juce::String& kind, const juce::String& componentName) const;

    std::map<juce::String, Kind> kinds;

    JUCE_DECLARE_NON_COPYABLE (PanelFactory)
};
