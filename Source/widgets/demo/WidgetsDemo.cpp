#include "widgets/demo/WidgetsDemo.h"

#include "widgets/Buttons.h"
#include "widgets/Fonts.h"
#include "widgets/LookAndFeelManager.h"
#include "widgets/SkinColourIds.h"

namespace
{
class DemoContent : public juce::Component
{
public:
    DemoContent() : skinButton ("换肤"_s)
    {
        for (auto make : { makeSimplePages, makeTablePages })
            for (auto& page : make())
                addPage (std::move (page));
        skinButton.setFont (makeYaHeiFont (17.0f));
        skinButton.onClick = []
        {
            auto* manager = CLookAndFeelMgr::getInstance();
            manager->setStyle (manager->getStyle() == Skin::black ? Skin::white : Skin::black);
        };
        addAndMakeVisible (skinButton);
        setSize (1280, 768);
        if (! pages.empty())
            showPage (0);
    }

    ~DemoContent() override { CLookAndFeelMgr::getInstance()->setStyle (ownSkin); }

    void paint (juce::Graphics& g) override { g.fillAll (findColour (skin::window::background)); }

    void resized() override
    {
        auto area = getLocalBounds();
        auto bar = area.removeFromTop (30);
        skinButton.setBounds (bar.removeFromRight (80));
        for (auto& tab : tabs)
            tab->setBounds (bar.removeFromLeft (getTextWidth (tab->getFont(), tab->getButtonText()) + 30));
        for (auto& page : pages)
            page->setBounds (area);
    }

private:
    void addPage (DemoPages::value_type page)
    {
        auto& tab = *tabs.emplace_back (std::make_unique<CHvButton> (page.first));
        tab.setFont (makeYaHeiFont (17.0f));
        tab.onClick = [this, index = pages.size()] { showPage (index); };
        addAndMakeVisible (tab);
        addChildComponent (*pages.emplace_back (std::move (page.second)));
    }

    void showPage (size_t index)
    {
        for (size_t i = 0; i < pages.size(); ++i)
        {
            tabs[i]->setToggleState (i == index, juce::dontSendNotification);
            pages[i]->setVisible (i == index);
        }
    }

    const Skin ownSkin = CLookAndFeelMgr::getInstance()->getStyle();             // the user's, set again at the end: each choice is stored
    juce::TooltipWindow tooltips { this };
    CHvButton skinButton;
    std::vector<std::unique_ptr<CHvButton>> tabs;
    std::vector<std::unique_ptr<juce::Component>> pages;
};

class DemoWindow : public juce::DocumentWindow
{
public:
    DemoWindow() : juce::DocumentWindow ("控件"_s, juce::Colours::black, allButtons, false)
    {
        setTitleBarHeight (30);
        setContentOwned (new DemoContent, true);
        setResizable (true, false);
        centreWithSize (getWidth(), getHeight());
        addToDesktop();                                  // last, as a window manager may ignore a place that an open window is given
        setVisible (true);
    }

    void closeButtonPressed() override { juce::JUCEApplicationBase::quit(); }
};
}

std::unique_ptr<juce::DocumentWindow> makeWidgetsDemo() { return std::make_unique<DemoWindow>(); }
