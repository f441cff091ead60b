// The strip across the top of the main window: menus, the user, messages and the window's buttons.
#pragma once

#include "QZ_Common/MarketingData.h"
#include "QZ_Common/MessageThread.h"
#include "shell/MenuProperty.h"
#include "widgets/Buttons.h"

enum class TitleButton { webSite = 1, back, marketingLink, messages, portrait, userName, login, registerUser, skin,
                         minimise, maximise, close };

class MainMenuComponent final : public juce::Component, private CMarketingDataBase::Listener
{
public:
    struct Listener
    {
        virtual ~Listener() = default;
        virtual void menuCommand (const stMenuItem& entry, const std::vector<stMenuItem>& path) = 0;     // path: the entry, then what is above it
        virtual bool backButtonIdle() = 0;                                       // true: nothing to go back to
        virtual void titleButtonClicked (TitleButton button) = 0;
    };

    MainMenuComponent();
    ~MainMenuComponent() override;

    void updateUserState();                              // everything that depends on the user
    void updateUserName (const juce::String& name = {}); // empty: the current user's
    void updateUserPortrait (const juce::String& picture = {});                  // kept in the user's record, unless it is empty
    void setMessageState (bool unread);
    void updateBackButton();
    void updateMaximiseButton();
    juce::Rectangle<int> getSkinButtonScreenBounds() const { return skin.getScreenBounds(); }
    juce::Rectangle<int> getLoginButtonScreenBounds() const { return login.getScreenBounds(); }
    juce::String getMarketingLinkText() const { return marketingLink.getButtonText(); }
    juce::String getMarketingLinkUrl() const { return marketingLink.url; }
    void setListener (Listener* newListener);

    void resized() override;
    void paint (juce::Graphics& g) override;
    void lookAndFeelChanged() override;
    void parentHierarchyChanged() override { updateMaximiseButton(); }

private:
    struct EntryButton
    {
        stMenuItem entry;
        std::unique_ptr<juce::ImageButton> button;
    };

    void dataArrived() override;
    void mouseDown (const juce::MouseEvent& event) override;
    void mouseMove (const juce::MouseEvent& event) override;
    void mouseDoubleClick (const juce::MouseEvent& event) override;
    void rebuildMenuButtons();
    void entryClicked (const stMenuItem& entry);
    void openMenu (stMenuItem entry);                    // by value: the bar may get other entries meanwhile
    void setOpenMenu (int id);
    void menuClosed (int result, const stMenuItem& entry, int menuNumber);
    int placeWithRightEdge (juce::ImageButton& button, int right) const;         // returns the button's left edge
    void placeMarketingLink (int left, int right);
    juce::Rectangle<int> boundsOfEntry (int id) const;

    std::vector<EntryButton> leftEntries, rightEntries;
    juce::ImageButton logo, back, messages, minimise, maximise, close, skin;
    CHvButton userName, login;
    CLinkButton marketingLink { {} };
    CMarketingDataNews news;
    static constexpr int noMenu = -1;
    int openMenuId = noMenu;                             // of the entry whose menu is open
    juce::uint32 timeOfPassing = 0;                      // when the mouse last opened a menu by passing over its entry
    RequestNumber openedMenus;
    Listener* listener = nullptr;
};
