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
using namespace skin::button;

constexpr ConstantText rightGroups[] { "投资者教育", "客服" };
constexpr int menuItemHeight = 28, widestLink = 230;

// Fills a menu, and its submenus. A separator needs an entry above it: the user may have no right to what stands there.
void fillPopupMenu (juce::PopupMenu& menu, const MenuItems& entries)
{
    bool isAfterEntry = false;
    for (const auto& entry : entries)
    {
        if (entry.menu_name == "separator")
        {
            if (isAfterEntry)
                menu.addSeparator();
            isAfterEntry = false;
            continue;
        }
        isAfterEntry = true;

        if (! entry.children.empty())
        {
            juce::PopupMenu subMenu;
            fillPopupMenu (subMenu, entry.children);
            menu.addSubMenu (entry.menu_name, subMenu);
            continue;
        }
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
        { &messages, TitleButton::messages }, { &userName, TitleButton::userName }, { &login, TitleButton::login }, { &skin, TitleButton::skin },
        { &minimise, TitleButton::minimise }, { &maximise, TitleButton::maximise }, { &close, TitleButton::close },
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
    userName.setFont (makeYaHeiFont (18.0f).withHorizontalScale (0.9f));
    marketingLink.setVisible (false);
    for (const int colour : { skin::link::text, skin::link::textOver })
        marketingLink.setColour (colour, juce::Colours::red);

    news.listener = this;
    MenuPropery::getInstance()->onChanged = [this] { updateUserState(); };       // the user has got other rights, and so other menus
    updateUserState();
}

MainMenuComponent::~MainMenuComponent()
{
    setOpenMenu (noMenu);
    if (auto* menu = MenuPropery::getInstanceWithoutCreating())
        menu->onChanged = nullptr;
}

void MainMenuComponent::setListener (Listener* newListener)
{
    listener = newListener;
    updateBackButton();
}

//======================================================================================================================
// There is another user, or he has got other rights, or the skin has changed. Everything in the bar is made anew.
void MainMenuComponent::updateUserState()
{
    auto& users = *CUserMgr::getInstance();
    login.setVisible (users.isVisitor());

    rebuildMenuButtons();
    if (const auto images = findPictures (logoPicture); ! images.empty())
        setPictures (logo, images[0], images[0]);
    updateBackButton();
    news.request();

    const auto* user = users.getCurrentUser();
    setMessageState (user != nullptr && user->hasUnreadMessages);
    updateUserPortrait();
    updateUserName();

    for (const int colour : { fill, fillOver })
        userName.setColour (colour, juce::Colours::transparentBlack);
    userName.setColour (text, findColour (skin::menuBar::userName));
    userName.setColour (textOver, findColour (skin::menuBar::userNameOver));
    login.setColour (fill, findColour (skin::menuBar::loginFill));
    login.setColour (fillOver, findColour (skin::menuBar::loginFillOver));
    login.setColour (text, findColour (skin::menuBar::loginText));
    login.setColour (textOver, findColour (skin::menuBar::loginTextOver));

    setPictures (skin, skinPicture);
    setPictures (minimise, minimisePicture);
    updateMaximiseButton();
    setPictures (close, closePicture);
    resized();
    repaint();
}

// Shows how the user is called. He may have chosen a new name on a web page. Visitors can't, and without a new name, the one in his record stays.
void MainMenuComponent::updateUserName (const juce::String& newName)
{
    auto& users = *CUserMgr::getInstance();
    auto shownName = newName;
    if (auto* user = users.getCurrentUser())
    {
        if (users.isVisitor() || newName.isEmpty())
            shownName = user->nickName;
        if (shownName.isEmpty())
            shownName = user->userName;
        user->nickName = shownName;
    }
    userName.setButtonText (isPhoneNumber (shownName) ? maskPhoneNumber (shownName) : shownName);
    resized();
}

// The bar has no place for a portrait; the user's record keeps it for the pages that do.
void MainMenuComponent::updateUserPortrait (const juce::String& picture)
{
    if (auto* user = CUserMgr::getInstance()->getCurrentUser(); user != nullptr && picture.isNotEmpty())
        user->portrait = picture;
}

void MainMenuComponent::setMessageState (bool unread) { setPictures (messages, unread ? newMessagePicture : messagePicture); }

// The arrow is grey while there is no page to go back to.
void MainMenuComponent::updateBackButton()
{
    const auto images = findPictures (backPicture);
    if (listener == nullptr || images.size() < 2)
        return;
    const auto &greyArrow = images[0], &blueArrow = images[1];
    const auto& image = listener->backButtonIdle() ? greyArrow : blueArrow;
    setPictures (back, image, image);
}

// The button shows what a click does: the window fills the screen, or returns to its smaller size.
void MainMenuComponent::updateMaximiseButton()
{
    const auto* window = findParentComponentOfClass<juce::DocumentWindow>();
    setPictures (maximise, window != nullptr && window->isFullScreen() ? restorePicture : maximisePicture);
}

// The server has sent the advertisement for the menu bar: a link, which depends on the user's level.
void MainMenuComponent::dataArrived()
{
    const auto link = news.getPartForUserLevel();
    if (! link.isObject())
        return;

    const auto caption = readText (link, "name");
    if (caption.isNotEmpty())
    {
        marketingLink.setButtonText (caption);
        marketingLink.url = readText (link, "link");
    }
    marketingLink.setVisible (caption.isNotEmpty());
    resized();
}

//======================================================================================================================
// Makes a button for each menu that the user may see. The old buttons are destroyed later, since a click on one of them may have led here.
void MainMenuComponent::rebuildMenuButtons()
{
    for (auto* list : { &leftEntries, &rightEntries })
    {
        for (auto& entry : *list)
            removeChildComponent (entry.button.get());
        destroyLater (std::exchange (*list, {}));
    }

    for (const auto& entry : MenuPropery::getInstance()->buildVisibleMenu())
    {
        const auto normal = loadImageFile (entry.pic_name + "_normal"), over = loadImageFile (entry.pic_name);
        if (! normal.isValid() || ! over.isValid())
            continue;                                    // the button needs both pictures

        auto button = std::make_unique<juce::ImageButton>();
        setPictures (*button, normal, over);
        button->onClick = [this, entry] { entryClicked (entry); };
        addAndMakeVisible (*button);

        const bool isRight = std::any_of (std::begin (rightGroups), std::end (rightGroups),
                                          [&] (ConstantText name) { return name == entry.menu_name; });
        (isRight ? rightEntries : leftEntries).push_back ({ entry, std::move (button) });
    }
}

// A click opens the menu of this entry, or closes the one that is open. An entry without a menu is a command itself.
void MainMenuComponent::entryClicked (const stMenuItem& entry)
{
    if (openMenuId != noMenu)
    {
        juce::PopupMenu::dismissAllActiveMenus();
        setOpenMenu (noMenu);
    }
    else if (! entry.children.empty())
        openMenu (entry);
    else if (listener != nullptr)
        listener->menuCommand (entry, {});
}

juce::Rectangle<int> MainMenuComponent::boundsOfEntry (int id) const
{
    for (const auto* list : { &leftEntries, &rightEntries })
        for (const auto& [entry, button] : *list)
            if (entry.id == id)
                return button->getBounds();
    return {};
}

// Opens the menu of an entry, right below its button.
void MainMenuComponent::openMenu (stMenuItem entry)
{
    juce::PopupMenu::dismissAllActiveMenus();
    setOpenMenu (entry.id);
    CBuriedPointMgr::getInstance()->addRecord (entry.menu_name);

    juce::PopupMenu menu;
    fillPopupMenu (menu, entry.children);
    const auto button = boundsOfEntry (entry.id);
    menu.showMenuAsync (juce::PopupMenu::Options().withTargetComponent (this)
                                                  .withTargetScreenArea (localAreaToGlobal (button.withY (0).withHeight (getHeight())))
                                                  .withMinimumWidth (button.getWidth())
                                                  .withStandardItemHeight (menuItemHeight),
                        toMessageThread (*this, [entry, menuNumber = openedMenus.startNew()] (MainMenuComponent& self, int result)
                        {
                            self.menuClosed (result, entry, menuNumber);
                        }));
}

// The menu of this entry has closed. The result is the id of the chosen command, or 0. Another menu may have opened in its place meanwhile.
void MainMenuComponent::menuClosed (int result, const stMenuItem& entry, int menuNumber)
{
    const bool isAnotherOpen = ! openedMenus.isLatest (menuNumber);
    if (! isAnotherOpen)
        setOpenMenu (noMenu);

    const auto path = result != 0 ? findMenuPath ({ entry }, result) : MenuItems();
    if (listener != nullptr && ! path.empty())
        listener->menuCommand (path.front(), path);
}

// Notes which entry's menu is open, or that none is. While one is open, the bar hears all moves of the mouse, for mouseMove.
void MainMenuComponent::setOpenMenu (int id)
{
    const bool wasOpen = openMenuId != noMenu, isOpen = id != noMenu;
    openMenuId = id;
    if (isOpen && ! wasOpen)
        juce::Desktop::getInstance().addGlobalMouseListener (this);
    else if (! isOpen)
        juce::Desktop::getInstance().removeGlobalMouseListener (this);
}

// A press on an entry has closed its menu. If the mouse had only just opened it, by a first click or on its way to this one, it opens again.
void MainMenuComponent::mouseDown (const juce::MouseEvent& event)
{
    const auto doubleClickTime = static_cast<juce::uint32> (juce::MouseEvent::getDoubleClickTimeout());
    const bool hasJustPassed = juce::Time::getMillisecondCounter() - timeOfPassing < doubleClickTime;
    const bool hasJustOpened = event.getNumberOfClicks() > 1 || hasJustPassed;
    if (! hasJustOpened)
        return;
    for (const auto* list : { &leftEntries, &rightEntries })
        for (const auto& [entry, button] : *list)
            if (entry.id == openMenuId && event.eventComponent == button.get())
                return openMenu (entry);
}

// A double click on the bar maximises the window, as on a title bar. Those on the entries of an open menu come here, too, and don't count.
void MainMenuComponent::mouseDoubleClick (const juce::MouseEvent& event)
{
    if (event.eventComponent == this)
        maximise.onClick();
}

// While a menu is open, the mouse opens that of another entry by passing over it.
void MainMenuComponent::mouseMove (const juce::MouseEvent& event)
{
    if (openMenuId == noMenu)
        return;
    const auto position = event.getEventRelativeTo (this).getPosition();
    for (const auto& [entry, button] : leftEntries)
        if (entry.id != openMenuId && ! entry.children.empty() && button->getBounds().contains (position))
        {
            openMenu (entry);
            timeOfPassing = juce::Time::getMillisecondCounter();
            return;
        }
}

//======================================================================================================================
int MainMenuComponent::placeWithRightEdge (juce::ImageButton& button, int right) const
{
    const auto size = button.getNormalImage().getBounds();
    button.setBounds (right - size.getWidth(), (getHeight() - size.getHeight()) / 2, size.getWidth(), size.getHeight());
    return button.getX();
}

// The link stands a gap behind the menus. If there is little room, it moves up to them. If there is too little even for that, it isn't in sight.
void MainMenuComponent::placeMarketingLink (int left, int right)
{
    constexpr int gap = 60, outOfSight = 10000;
    const int width = juce::jmin (widestLink, getTextWidth (marketingLink.getFont(), marketingLink.getButtonText()) + 12);
    const int room = right - left;
    int x = outOfSight;
    if (width + gap <= room)
        x = left + gap;
    else if (width <= room)
        x = left;
    marketingLink.setBounds (x, 2, width, getHeight() - 4);
}

void MainMenuComponent::resized()
{
    auto area = getLocalBounds().withTrimmedLeft (6);
    for (auto* button : { &logo, &back })
        button->setBounds (area.removeFromLeft (button->getNormalImage().getWidth()));
    for (auto& entry : leftEntries)
        entry.button->setBounds (area.removeFromLeft (entry.button->getNormalImage().getWidth()));

    const int size = close.getNormalImage().getWidth();
    auto windowButtons = area.removeFromTop (size);
    for (auto* button : { &close, &maximise, &minimise })
        button->setBounds (windowButtons.removeFromRight (size));
    windowButtons.removeFromRight (16);
    skin.setBounds (windowButtons.removeFromRight (skin.getNormalImage().getWidth()));

    const int loginWidth = getTextWidth (login.getFont(), login.getButtonText()) + 26;
    login.setBounds (skin.getX() - loginWidth - 14, 2, loginWidth, 26);

    const int nameWidth = getTextWidth (userName.getFont(), userName.getButtonText()) + 18;
    userName.setBounds ((login.isVisible() ? login.getX() : skin.getX() - 15) - nameWidth, 0, nameWidth, 30);

    constexpr int buttonGap = 8;
    int right = placeWithRightEdge (messages, userName.getX() - 5) - buttonGap;
    for (auto& entry : rightEntries)
        right = placeWithRightEdge (*entry.button, right) - buttonGap;

    if (marketingLink.isVisible())
        placeMarketingLink (area.getX(), right - 5);
}

// The background, and a line between the user's name and the buttons beside it.
void MainMenuComponent::paint (juce::Graphics& g)
{
    g.fillAll (findColour (skin::menuBar::background));
    g.setColour (findColour (skin::window::separator));
    const int lineX = login.isVisible() ? login.getX() - 1 : skin.getX() - 10;
    g.fillRect (lineX, 5, 1, 18);
}

void MainMenuComponent::lookAndFeelChanged() { updateUserState(); }
