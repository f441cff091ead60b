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

void fillPopupMenu (juce::PopupMenu& menu, const MenuItems& entries)
{
    bool afterSeparator = true;                          // no separator at the top, and never two in a row
    for (const auto& entry : entries)
    {
        const bool isSeparator = entry.menu_name == "separator";
        if (isSeparator && ! afterSeparator)
            menu.addSeparator();
        afterSeparator = isSeparator;
        if (isSeparator)
            continue;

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
    MenuPropery::getInstance()->onChanged = [this] { updateUserState(); };
    updateUserState();
}

MainMenuComponent::~MainMenuComponent()
{
    setOpenMenu (-1);
    if (auto* menu = MenuPropery::getInstanceWithoutCreating())
        menu->onChanged = nullptr;
}

void MainMenuComponent::setListener (Listener* newListener)
{
    listener = newListener;
    updateBackButton();
}

//======================================================================================================================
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
    setMessageState (user != nullptr && user->hasUnread);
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

void MainMenuComponent::updateUserName (const juce::String& name)
{
    auto& users = *CUserMgr::getInstance();
    auto shown = name;
    if (auto* user = users.getCurrentUser())
    {
        if (users.isVisitor() || name.isEmpty())
            shown = user->nickName;
        if (shown.isEmpty())
            shown = user->userName;
        user->nickName = shown;
    }
    userName.setButtonText (isPhoneNumber (shown) ? maskPhoneNumber (shown) : shown);
    resized();
}

// The bar has no place for a portrait; the user's record keeps it for the pages that do.
void MainMenuComponent::updateUserPortrait (const juce::String& picture)
{
    if (auto* user = CUserMgr::getInstance()->getCurrentUser(); user != nullptr && picture.isNotEmpty())
        user->portrait = picture;
}

void MainMenuComponent::setMessageState (bool unread) { setPictures (messages, unread ? newMessagePicture : messagePicture); }

void MainMenuComponent::updateBackButton()
{
    const auto images = findPictures (backPicture);
    if (listener == nullptr || images.size() < 2)
        return;
    const auto& image = images[listener->backButtonIdle() ? 0 : 1];
    setPictures (back, image, image);
}

void MainMenuComponent::updateMaximiseButton()
{
    const auto* window = findParentComponentOfClass<juce::DocumentWindow>();
    setPictures (maximise, window != nullptr && window->isFullScreen() ? restorePicture : maximisePicture);
}

void MainMenuComponent::dataArrived()
{
    const auto link = news.getUserPart();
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
void MainMenuComponent::rebuildMenuButtons()
{
    // One of the old buttons may have brought us here.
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

void MainMenuComponent::entryClicked (const stMenuItem& entry)
{
    if (openMenuId >= 0)
    {
        juce::PopupMenu::dismissAllActiveMenus();
        setOpenMenu (-1);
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

void MainMenuComponent::openMenu (const stMenuItem& entry)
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
                        toMessageThread (*this, [entry, number = menus.startNew()] (MainMenuComponent& self, int result)
                        {
                            self.menuClosed (result, entry, number);
                        }));
}

void MainMenuComponent::menuClosed (int result, const stMenuItem& entry, int number)
{
    if (menus.isLatest (number))                         // no other menu has taken its place
        setOpenMenu (-1);
    const auto path = result != 0 ? findMenuPath ({ entry }, result) : MenuItems();
    if (listener != nullptr && ! path.empty())
        listener->menuCommand (path.front(), path);
}

// While a menu is open, the mouse opens its neighbours by passing over them.
void MainMenuComponent::setOpenMenu (int id)
{
    if (std::exchange (openMenuId, id) < 0 && id >= 0)
        juce::Desktop::getInstance().addGlobalMouseListener (this);
    else if (id < 0)
        juce::Desktop::getInstance().removeGlobalMouseListener (this);
}

// A press on its entry closes the menu, unless that has only just opened: by the first half of a double click, or by the mouse
// on its way to this press.
void MainMenuComponent::mouseDown (const juce::MouseEvent& event)
{
    const bool hasJustPassed = juce::Time::getMillisecondCounter() - passedAt < static_cast<juce::uint32> (juce::MouseEvent::getDoubleClickTimeout());
    for (const auto* list : { &leftEntries, &rightEntries })
        for (const auto& [entry, button] : *list)
            if (entry.id == openMenuId && event.eventComponent == button.get() && (event.getNumberOfClicks() > 1 || hasJustPassed))
                return openMenu (stMenuItem (entry));
}

// Only on the bar itself: while a menu is open, double clicks on its entries come here, too.
void MainMenuComponent::mouseDoubleClick (const juce::MouseEvent& event)
{
    if (event.eventComponent == this)
        maximise.onClick();
}

void MainMenuComponent::mouseMove (const juce::MouseEvent& event)
{
    if (openMenuId < 0)
        return;
    const auto position = event.getEventRelativeTo (this).getPosition();
    for (const auto& [entry, button] : leftEntries)
        if (entry.id != openMenuId && ! entry.children.empty() && button->getBounds().contains (position))
        {
            openMenu (stMenuItem (entry));
            passedAt = juce::Time::getMillisecondCounter();
            return;
        }
}

//======================================================================================================================
int MainMenuComponent::placeAtRight (juce::ImageButton& button, int right) const
{
    const auto size = button.getNormalImage().getBounds();
    button.setBounds (right - size.getWidth(), (getHeight() - size.getHeight()) / 2, size.getWidth(), size.getHeight());
    return size.getWidth();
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

    int right = userName.getX() - 5;
    right -= placeAtRight (messages, right) + 8;
    for (auto& entry : rightEntries)
        right -= placeAtRight (*entry.button, right) + 8;

    if (marketingLink.isVisible())
    {
        const int width = juce::jmin (widestLink, getTextWidth (marketingLink.getFont(), marketingLink.getButtonText()) + 12);
        const int room = right - 5 - area.getX();
        constexpr int gap = 60, outOfSight = 10000;      // the gap behind the menus is given up first
        const int x = width + gap <= room ? area.getX() + gap : width <= room ? area.getX() : outOfSight;
        marketingLink.setBounds (x, 2, width, getHeight() - 4);
    }
}

void MainMenuComponent::paint (juce::Graphics& g)
{
    g.fillAll (findColour (skin::menuBar::background));
    g.setColour (findColour (skin::window::separator));
    g.fillRect (login.isVisible() ? login.getX() - 1 : skin.getX() - 10, 5, 1, 18);
}

void MainMenuComponent::lookAndFeelChanged() { updateUserState(); }
