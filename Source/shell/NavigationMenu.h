// The navigation bar: pages as buttons, groups as columns of two behind a blue strip with the group's name.
#pragma once

#include "shell/NavigationData.h"
#include "widgets/Buttons.h"

class CNavigationMenu final : public juce::Component
{
public:
    struct Listener
    {
        virtual ~Listener() = default;
        virtual void entryChosen (const stMenuItem& entry, const std::vector<stMenuItem>& path) = 0;
    };

    CNavigationMenu();
    ~CNavigationMenu() override;

    void reloadMenus();                                  // for the current user
    void rebuild();
    void setListener (Listener* newListener) { listener = newListener; }

    void resized() override;
    void paint (juce::Graphics& g) override;

private:
    class Item;

    void entryClicked (int id);
    void editGroup (stMenuItem group);                   // by value: its button may go while the dialog is open
    void fitCaptions();
    int getNeededWidth() const;

    std::vector<std::unique_ptr<Item>> items;
    Listener* listener = nullptr;
};
