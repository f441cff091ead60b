// The strip across the top of the main window: menus, the user, messages and the window's buttons.
#pragma once

#include "QZ_Common/MarketingData.h"
#include "QZ_Common/MessageThread.h"
#include "shell/MenuProperty.h"
#include "widgets/Buttons.h"

enum class TitleButton { webSite, back, marketingLink, messages, userName, login, skin, minimise, maximise, close };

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
    void updateUserName (const juce::String& newNickname = {});                  // empty: he keeps his name
    void updateUserPortrait (const juce::String& portrait);                      // empty: he keeps his portrait
    void setMessageState (bool unread);
    void updateBackButton();
    void updateMaximiseButton();
    juce::Rectangle<int> getSkinButtonScreenBounds() const { return skinButton.getScreenBounds(); }
    juce::Rectangle<int> getLoginButtonScreenBounds() const { return login.getScreenBounds(); }
    juce::String getMarketingLinkText() const { return marketingLink.getButtonText(); }
    juce::String getMarketingLinkUrl() const { return marketingLink.url; }
    void setListener (Listener* newListener);

    void resized() override;
    void paint (juce::Graphics& g) override;
    void lookAndFeelChanged() override;
    void parentHierarchyChanged() override { updateMaximiseButton(); }

private:
    struct MenuButton { stMenuItem menu; std::unique_ptr<juce::ImageButton> button; };

    void dataArrived() override;
    void mouseDown (const juce::MouseEvent& event) override;
    void mouseMove (const juce::MouseEvent& event) override;
    void mouseDoubleClick (const juce::MouseEvent& event) override;
    void rebuildMenuButtons();
    void updateColours();
    void menuButtonClicked (const stMenuItem& menu, const juce::Component& button);
    void openMenu (const stMenuItem& menu, const juce::Component& button);
    void setOpenMenu (int id);
    bool hasMouseMoveJustOpenedMenu() const;
    void reopenMenu (const juce::Component* clicked);
    int  getLineX() const;
    juce::PopupMenu::Options getMenuOptions (const juce::Component& button);
    void runChosenEntry (const stMenuItem& menu, int chosenId);
    void placeWindowButtons();
    void placeUser();
    void placeWithRightEdge (juce::ImageButton& button, int right) const;
    void placeMarketingLink (int left, int right);

    std::vector<MenuButton> menuButtons;
    juce::ImageButton logo, back, messages, minimise, maximise, close, skinButton;
    CHvButton userButton, login;
    CLinkButton marketingLink { {} };
    CMarketingDataNews advertisement;                    // of the marketing link
    static constexpr int noMenu = -1;
    int openMenuId = noMenu;
    juce::uint32 timeOfOpeningByMove = 0;                // when the mouse last opened a menu by moving over its button
    RequestNumber openedMenus;
    Listener* listener = nullptr;
};
