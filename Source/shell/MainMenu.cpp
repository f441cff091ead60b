#include "shell/MainMenu.h"

#include "QZ_Common/Json.h"
#include "QZ_Common/Text.h"
#include "QZ_Common/UsageRecords.h"
#include "QZ_Common/UserManager.h"
#include "constants/ConstantText.h"
#include "widgets/Fonts.h"
#include "widgets/Pictures.h"
#include "widgets/SkinColourIds.h"

namespace
{
enum Pictures
{
    logoPicture = 9, backPicture = 10, skinPicture = 17,
    minimisePicture = 18, restorePicture = 19, maximisePicture = 20, closePicture = 21,
    messagePicture = 24, newMessagePicture = 25
};

constexpr int menuItemHeight = 28;

bool isAtRight (const stMenuItem& menu) { return menu.menu_name == "投资者教育"_s || menu.menu_name == "客服"_s; }

// Fills a menu, and its submenus.
void fillPopupMenu (juce::PopupMenu& menu, const MenuItems& entries)
{
    for (const auto& entry : entries)
        if (entry.menu_name == "separator")
            menu.addSeparator();
        else if (! entry.children.empty())
        {
            juce::PopupMenu subMenu;
            fillPopupMenu (subMenu, entry.children);
            menu.addSubMenu (entry.menu_name, subMenu);
        }
        else
        {
            juce::PopupMenu::Item item (entry.menu_name);
            item.itemID = entry.id;
            item.shortcutKeyDescription = entry.menu_shortcut;
            menu.addItem (std::move (item));
        }
}
}

MainMenuComponent::MainMenuComponent()
{
    setOpaque (true);

    const std::pair<juce::Button*, TitleButton> titleButtons[]
    {
        { &logo, TitleButton::webSite }, { &back, TitleButton::back }, { &marketingLink, TitleButton::marketingLink },
        { &messages, TitleButton::messages }, { &userButton, TitleButton::userName }, { &login, TitleButton::login },
        { &skinButton, TitleButton::skin }, { &minimise, TitleButton::minimise }, { &maximise, TitleButton::maximise },
        { &close, TitleButton::close },
    };
    for (const auto& [button, kind] : titleButtons)
    {
        button->onClick = [this, kind]
        {
            if (listener != nullptr)
                listener->titleButtonClicked (kind);
        };
        addAndMakeVisible (button);
    }
    for (auto* button : { &logo, &back, &messages })
        button->setMouseCursor (juce::MouseCursor::PointingHandCursor);

    login.setButtonText ("登录"_s);
    login.setFont (makeYaHeiFont (18.0f));
    userButton.setFont (makeYaHeiFont (18.0f).withHorizontalScale (0.9f));
    marketingLink.setVisible (false);
    for (const int colour : { skin::link::text, skin::link::textHover })
        marketingLink.setColour (colour, juce::Colours::red);

    advertisement.listener = this;
    SystemMenu::getInstance()->onChanged = [this] { updateUserState(); };
    updateUserState();
}

MainMenuComponent::~MainMenuComponent()
{
    setOpenMenu (noMenu);
    if (auto* menu = SystemMenu::getInstanceWithoutCreating())
        menu->onChanged = nullptr;
}

void MainMenuComponent::setListener (Listener* newListener)
{
    listener = newListener;
    updateBackButton();
}

// There is another user, or he has got other rights, or the skin has changed. The whole bar shows the new state.
void MainMenuComponent::updateUserState()
{
    auto& users = *CUserMgr::getInstance();
    const auto* user = users.getCurrentUser();
    login.setVisible (users.isVisitor());
    rebuildMenuButtons();
    advertisement.request();
    setMessageState (user != nullptr && user->hasUnreadMessages);
    updateUserName();

    setPictures (logo, logoPicture);
    setPictures (skinButton, skinPicture);
    setPictures (minimise, minimisePicture);
    setPictures (close, closePicture);
    updateMaximiseButton();
    updateBackButton();
    updateColours();
    resized();
    repaint();
}

void MainMenuComponent::updateColours()
{
    for (const int fill : { skin::button::fill, skin::button::fillHover })
        userButton.setColour (fill, juce::Colours::transparentBlack);
    userButton.setColour (skin::button::text, findColour (skin::menuBar::userName));
    userButton.setColour (skin::button::textHover, findColour (skin::menuBar::userNameHover));
    login.setColour (skin::button::fill, findColour (skin::menuBar::loginFill));
    login.setColour (skin::button::fillHover, findColour (skin::menuBar::loginFillHover));
    login.setColour (skin::button::text, findColour (skin::menuBar::loginText));
    login.setColour (skin::button::textHover, findColour (skin::menuBar::loginTextHover));
}

// Stores the new nickname of a user, if he has chosen one, and returns the name that he has now.
static juce::String updateNickname (UserRecord& user, const juce::String& newNickname)
{
    // Visitors use the program without an account, and can't choose a nickname.
    if (newNickname.isNotEmpty() && ! CUserMgr::getInstance()->isVisitor())
        user.nickName = newNickname;

    // Whoever has no nickname is called by the name of his account.
    if (user.nickName.isEmpty())
        user.nickName = user.userName;
    return user.nickName;
}

// Shows the user's name in the menu bar. If he has just chosen a new nickname, it is stored, too.
void MainMenuComponent::updateUserName (const juce::String& newNickname)
{
    // While nobody is signed in, the new name can only be shown.
    auto* user = CUserMgr::getInstance()->getCurrentUser();
    const auto name = user != nullptr ? updateNickname (*user, newNickname) : newNickname;

    // Of a phone number, only the first and the last digits are shown.
    userButton.setButtonText (isPhoneNumber (name) ? maskPhoneNumber (name) : name);

    // The button gets the width of the name.
    resized();
}

// Keeps the portrait for the web pages that show it. The menu bar has no place for it.
void MainMenuComponent::updateUserPortrait (const juce::String& portrait)
{
    if (auto* user = CUserMgr::getInstance()->getCurrentUser(); user != nullptr && portrait.isNotEmpty())
        user->portrait = portrait;
}

void MainMenuComponent::setMessageState (bool unread) { setPictures (messages, unread ? newMessagePicture : messagePicture); }

// The arrow is grey while there is no page to go back to.
void MainMenuComponent::updateBackButton()
{
    const auto images = findPictures (backPicture);
    if (listener == nullptr || images.empty())
        return;
    const auto &greyArrow = images[0], &blueArrow = images[1];
    const auto& arrow = listener->backButtonIdle() ? greyArrow : blueArrow;
    setPictures (back, arrow, arrow);
}

// The button shows what a click does: the window fills the screen, or returns to its smaller size.
void MainMenuComponent::updateMaximiseButton()
{
    const auto* window = findParentComponentOfClass<juce::DocumentWindow>();
    setPictures (maximise, window != nullptr && window->isFullScreen() ? restorePicture : maximisePicture);
}

// The server has sent an advertisement for the menu bar: a link, which depends on the user's level. Without a caption, the link is hidden.
void MainMenuComponent::dataArrived()
{
    const auto link = advertisement.getAdvertsForUser();
    if (! link.isObject())
        return;
    const auto caption = readText (link, "name");
    marketingLink.setButtonText (caption);
    marketingLink.url = readText (link, "link");
    marketingLink.setVisible (caption.isNotEmpty());
    resized();
}

// Makes a button for each menu that the user may see. The old buttons are destroyed later, since a click on one of them may have led here.
void MainMenuComponent::rebuildMenuButtons()
{
    for (auto& former : menuButtons)
        removeChildComponent (former.button.get());
    destroyLater (std::move (menuButtons));
    menuButtons.clear();

    for (const auto& menu : SystemMenu::getInstance()->buildVisibleMenu())
    {
        const auto normal = loadImageFile (menu.pic_name + "_normal"), underMouse = loadImageFile (menu.pic_name);
        if (! normal.isValid() || ! underMouse.isValid())
            continue;

        auto button = std::make_unique<juce::ImageButton>();
        setPictures (*button, normal, underMouse);
        button->onClick = [this, menu, target = button.get()] { menuButtonClicked (menu, *target); };
        addAndMakeVisible (*button);
        menuButtons.push_back ({ menu, std::move (button) });
    }
}

// Opens the menu below this button, or closes the menu that is open. A menu without entries is a command itself.
void MainMenuComponent::menuButtonClicked (const stMenuItem& menu, const juce::Component& button)
{
    if (openMenuId != noMenu)
    {
        juce::PopupMenu::dismissAllActiveMenus();
        setOpenMenu (noMenu);
    }
    else if (! menu.children.empty())
        openMenu (menu, button);
    else if (listener != nullptr)
        listener->menuCommand (menu, {});
}

// Opens a menu of the menu bar below its button. If another menu is open, it closes.
void MainMenuComponent::openMenu (const stMenuItem& menu, const juce::Component& button)
{
    juce::PopupMenu::dismissAllActiveMenus();
    setOpenMenu (menu.id);

    // The usage records count how often each menu is opened.
    CBuriedPointMgr::getInstance()->addRecord (menu.menu_name);

    // The function below runs after the menu has closed. It gets this menu bar as `self`, if that still exists then.
    juce::PopupMenu popup;
    fillPopupMenu (popup, menu.children);
    const int menuNumber = openedMenus.startNew();
    popup.showMenuAsync (getMenuOptions (button), toMessageThread (*this, [menu, menuNumber] (MainMenuComponent& self, int chosenId)
    {
        // No menu is open now, unless another one has opened in place of this one.
        if (self.openedMenus.isLatest (menuNumber))
            self.setOpenMenu (noMenu);
        self.runChosenEntry (menu, chosenId);
    }));
}

// The place and size of the menu that opens below this button.
juce::PopupMenu::Options MainMenuComponent::getMenuOptions (const juce::Component& button)
{
    const auto placeInBar = getLocalBounds().withX (button.getX()).withWidth (button.getWidth());
    return juce::PopupMenu::Options().withTargetComponent (this)
                                     .withTargetScreenArea (localAreaToGlobal (placeInBar))
                                     .withMinimumWidth (button.getWidth()).withStandardItemHeight (menuItemHeight);
}

// Carries out what the user has chosen in a menu, if anything.
void MainMenuComponent::runChosenEntry (const stMenuItem& menu, int chosenId)
{
    const auto entryAndMenusAbove = findMenuPath ({ menu }, chosenId);
    if (listener != nullptr && ! entryAndMenusAbove.empty())
        listener->menuCommand (entryAndMenusAbove.front(), entryAndMenusAbove);
}

// Notes which menu is open. While a menu is open, the bar hears all moves of the mouse, which may lead to the button of another menu.
void MainMenuComponent::setOpenMenu (int id)
{
    openMenuId = id;
    if (id != noMenu)
        juce::Desktop::getInstance().addGlobalMouseListener (this);
    else
        juce::Desktop::getInstance().removeGlobalMouseListener (this);
}

// The user has clicked while a menu was open, which closes the menu. If he wanted to open the menu, it opens again.
void MainMenuComponent::mouseDown (const juce::MouseEvent& event)
{
    // The first click of a double click has opened the menu, and the second one has closed it.
    const bool isDoubleClick = event.getNumberOfClicks() > 1;

    // The menu may have opened by itself, when the mouse reached its button, just before the user clicked there.
    if (isDoubleClick || hasMouseMoveJustOpenedMenu())
        reopenMenu (event.eventComponent);
}

// Opens the menu again that a click has just closed, if the user has clicked the button of this menu.
void MainMenuComponent::reopenMenu (const juce::Component* clicked)
{
    const int closedMenuId = openMenuId;
    for (const auto& [menu, button] : menuButtons)
        if (menu.id == closedMenuId && clicked == button.get())
            return openMenu (menu, *button);
}

bool MainMenuComponent::hasMouseMoveJustOpenedMenu() const
{
    const auto aMoment = static_cast<juce::uint32> (juce::MouseEvent::getDoubleClickTimeout());
    return juce::Time::getMillisecondCounter() - timeOfOpeningByMove < aMoment;
}

// A double click on the bar maximises the window, as on a title bar. While a menu is open, the bar also hears of double clicks elsewhere.
void MainMenuComponent::mouseDoubleClick (const juce::MouseEvent& event)
{
    if (event.eventComponent == this)
        maximise.onClick();
}

// While a menu is open, the user can change to another one by moving the mouse over its button in the menu bar. Buttons
// without a menu still need a click.
void MainMenuComponent::mouseMove (const juce::MouseEvent& event)
{
    if (openMenuId == noMenu)
        return;

    // The mouse may be over something else than the bar, so its position is converted.
    const auto positionInBar = event.getEventRelativeTo (this).getPosition();
    for (const auto& [menu, button] : menuButtons)
        if (menu.id != openMenuId && ! menu.children.empty() && button->getBounds().contains (positionInBar))
        {
            openMenu (menu, *button);

            // If the user clicks the button right now, he wants to open the menu. But any click closes an open menu.
            // So mouseDown() opens the menu again if `timeOfOpeningByMove` is only a moment ago.
            timeOfOpeningByMove = juce::Time::getMillisecondCounter();
            return;
        }
}

// Places, from left to right: the logo, the way back, menus, the marketing link, more menus, messages, the user, and the buttons of the window.
void MainMenuComponent::resized()
{
    constexpr int margin = 6, gap = 8, smallGap = 5;
    auto area = getLocalBounds().withTrimmedLeft (margin);
    for (auto* button : { &logo, &back })
        button->setBounds (area.removeFromLeft (button->getNormalImage().getWidth()));
    for (const auto& [menu, button] : menuButtons)
        if (! isAtRight (menu))
            button->setBounds (area.removeFromLeft (button->getNormalImage().getWidth()));

    placeWindowButtons();
    placeUser();
    placeWithRightEdge (messages, userButton.getX() - smallGap);
    int right = messages.getX() - gap;
    for (const auto& [menu, button] : menuButtons)
        if (isAtRight (menu))
        {
            placeWithRightEdge (*button, right);
            right = button->getX() - gap;
        }
    placeMarketingLink (area.getX(), right - smallGap);
}

// Places the buttons that close, maximise and minimise the window into the upper right corner, and the choice of the skin beside them.
void MainMenuComponent::placeWindowButtons()
{
    const int size = close.getNormalImage().getWidth();
    auto area = getLocalBounds().removeFromTop (size);
    for (auto* button : { &close, &maximise, &minimise })
        button->setBounds (area.removeFromRight (size));
    constexpr int gap = 16;
    area.removeFromRight (gap);
    skinButton.setBounds (area.removeFromRight (skinButton.getNormalImage().getWidth()));
}

// Places the user's name at the left of the button for the skin. Visitors have the button "登录" between the two.
void MainMenuComponent::placeUser()
{
    constexpr int loginMargin = 13, loginHeight = 26, nameMargin = 9, nameHeight = 30, loginGap = 14, nameGap = 15;
    const int loginWidth = getTextWidth (login.getFont(), login.getButtonText()) + 2 * loginMargin;
    login.setBounds (skinButton.getX() - loginGap - loginWidth, 2, loginWidth, loginHeight);

    const int nameWidth = getTextWidth (userButton.getFont(), userButton.getButtonText()) + 2 * nameMargin;
    const int rightEdge = login.isVisible() ? login.getX() : skinButton.getX() - nameGap;
    userButton.setBounds (rightEdge - nameWidth, 0, nameWidth, nameHeight);
}

// Places a button in the middle of the bar's height, so that the button ends at this x.
void MainMenuComponent::placeWithRightEdge (juce::ImageButton& button, int right) const
{
    const auto size = button.getNormalImage().getBounds();
    button.setBounds (right - size.getWidth(), (getHeight() - size.getHeight()) / 2, size.getWidth(), size.getHeight());
}

// Places an advertisement in the menu bar. It is a link in the free room between the menus, from `left` to `right`.
void MainMenuComponent::placeMarketingLink (int left, int right)
{
    constexpr int widestLink = 230, margin = 6, usualGap = 60;
    const int textWidth = getTextWidth (marketingLink.getFont(), marketingLink.getButtonText());
    const int width = juce::jmin (widestLink, textWidth + 2 * margin), room = right - left;

    // Keep a gap before the link if there is room for both.
    const int gap = usualGap + width <= room ? usualGap : 0;

    // A link that doesn't fit even without the gap gets no width, and so isn't seen.
    const bool fits = width <= room;
    marketingLink.setBounds (left + gap, 2, fits ? width : 0, getHeight() - 4);
}

void MainMenuComponent::paint (juce::Graphics& g)
{
    constexpr int lineTop = 5, lineWidth = 1, lineHeight = 18;
    g.fillAll (findColour (skin::menuBar::background));
    g.setColour (findColour (skin::window::separator));
    g.fillRect (getLineX(), lineTop, lineWidth, lineHeight);
}

// Where the line beside the user's name stands: left of the login button. Once the user has signed in, that button is
// hidden, and the line stands left of the skin button.
int MainMenuComponent::getLineX() const
{
    constexpr int distanceToLogin = 1, distanceToSkinButton = 10;
    return login.isVisible() ? login.getX() - distanceToLogin : skinButton.getX() - distanceToSkinButton;
}

void MainMenuComponent::lookAndFeelChanged() { updateUserState(); }
