#include "look_support.h"

#include "tests/support/FindChild.h"
#include "tests/support/MessageLoop.h"
#include "widgets/Bubble.h"
#include "widgets/Fonts.h"
#include "widgets/MessagePanels.h"
#include "widgets/Placeholders.h"

namespace
{
using LookDialogs = LookTest;

CQZCommonDialog* findDialog() { return dynamic_cast<CQZCommonDialog*> (juce::Component::getCurrentlyModalComponent()); }

juce::TextButton* findButton (juce::Component& parent, const juce::String& text)
{
    return findChild<juce::TextButton> (parent, [&] (auto& button) { return button.isVisible() && button.getButtonText() == text; });
}

// Waits for the dialog that the following modal call opens, then acts on it.
struct InDialog : private juce::Timer
{
    explicit InDialog (std::function<void (CQZCommonDialog&)> newAction) : action (std::move (newAction)) { startTimer (20); }

    void timerCallback() override
    {
        if (auto* dialog = findDialog())
        {
            stopTimer();
            action (*dialog);
        }
    }
    std::function<void (CQZCommonDialog&)> action;
};

void clickButton (CQZCommonDialog& dialog, const juce::String& text)
{
    auto* button = findButton (dialog, text);
    ASSERT_NE (button, nullptr) << text;
    if (button != nullptr)
        button->triggerClick();
}

void pressEscape (CQZCommonDialog& dialog)
{
    juce::Component* focused = juce::Component::getCurrentlyFocusedComponent();
    for (auto* target = focused != nullptr ? focused : &dialog; target != nullptr; target = target->getParentComponent())
        if (target->keyPressed (juce::KeyPress (juce::KeyPress::escapeKey)))
            return;
    dialog.exitModalState (-1);
}
}

TEST_F (LookDialogs, AnswersOfTheBoxes)
{
    const juce::String close;                            // pressed Escape
    const struct { const char* name; std::function<int()> show; juce::String button; int result; } cases[] = {
        { "ok", [] { return askOkOrCancel ("提示"_s, "消息"_s); }, "确 定"_s, dialogOk },
        { "cancel", [] { return askOkOrCancel ("提示"_s, "消息"_s); }, "取 消"_s, dialogCancel },
        { "escape", [] { return askOkOrCancel ("提示"_s, "消息"_s); }, close, dialogClosed },
        { "yes", [] { return showClearMessageBox ("提示"_s, "清空"_s); }, "是"_s, dialogOk },
        { "no", [] { return showClearMessageBox ("提示"_s, "清空"_s); }, "否"_s, dialogCancel },
        { "heading", [] { return showMessageComponentDialog ({ .heading = "标题"_s, .cancelText = "取消"_s }); }, "取 消"_s, dialogCancel },
        { "large", [] { return showMsgComponentDialog ({ .message = "消息"_s, .okText = "保存"_s }); }, "保存"_s, dialogOk },
        { "input",
          []
          {
              CInputComponent panel ("提示"_s, {});
              return runComponentInDialog (panel, "分组"_s);
          },
          close, dialogClosed },
    };
    for (auto& test : cases)
    {
        InDialog action ([&] (auto& dialog) { test.button.isEmpty() ? pressEscape (dialog) : clickButton (dialog, test.button); });
        EXPECT_EQ (test.show(), test.result) << test.name;
    }
}

TEST_F (LookDialogs, ReturnClosesAPromptWithoutAButton)
{
    bool taken = false;
    const InDialog press ([&] (CQZCommonDialog& dialog)
    {
        taken = dialog.getContentComponent()->keyPressed (juce::KeyPress (juce::KeyPress::returnKey));
        if (! taken)
            dialog.exitModalState (dialogClosed);
    });
    showPrompt ("消息"_s);
    EXPECT_TRUE (taken);
}

TEST_F (LookDialogs, PlacesOfTheButtons)
{
    CQZMessageBox one ("消息"_s), two ("消息"_s, PanelButtons::okAndCancel);
    EXPECT_EQ (findButton (one, "确 定"_s)->getBounds(), juce::Rectangle<int> (280, 165, 70, 30));
    EXPECT_EQ (findButton (one, "取 消"_s), nullptr);
    EXPECT_EQ (findButton (two, "确 定"_s)->getBounds(), juce::Rectangle<int> (200, 165, 70, 30));
    EXPECT_EQ (findButton (two, "取 消"_s)->getBounds(), juce::Rectangle<int> (280, 165, 70, 30));

    CMessageComponent centred ({ .message = "消息"_s, .centreSingleOk = true });
    EXPECT_EQ (findButton (centred, "确 定"_s)->getBounds(), juce::Rectangle<int> (145, 160, 70, 30));

    MsgComponent large ({ .message = "消息"_s, .okText = "保存"_s, .cancelText = "放弃"_s });
    EXPECT_EQ (findButton (large, "放弃"_s)->getBounds(), juce::Rectangle<int> (40, 284, 200, 36));
    EXPECT_EQ (findButton (large, "保存"_s)->getBounds(), juce::Rectangle<int> (260, 284, 200, 36));
}

TEST_F (LookDialogs, GroupNamesHaveTwelveCharacters)
{
    CInputComponent panel ({}, {});
    getChild<juce::TextEditor> (panel).insertTextAtCaret ("一二三四五六七八九十甲乙丙"_s);
    EXPECT_EQ (panel.getText(), "一二三四五六七八九十甲乙"_s);
}

TEST_F (LookDialogs, AnInputDialogIsReadyForTyping)
{
    CInputComponent panel ("提示"_s, {});
    InDialog action ([] (auto& dialog)
    {
        EXPECT_TRUE (waitUntil ([] { return dynamic_cast<juce::TextEditor*> (juce::Component::getCurrentlyFocusedComponent()) != nullptr; }));
        dialog.closeButtonPressed();
    });
    runComponentInDialog (panel, "分组"_s);
}

TEST_F (LookDialogs, NonModalDialogHidesAndMayBeDeletedByItsCallback)
{
    juce::Component content;
    content.setSize (200, 100);
    auto dialog = std::make_unique<CQZCommonDialog> ("标题"_s, &content);
    dialog->showNonModal();
    dialog->onClose = [&] { dialog = nullptr; };
    dialog->closeButtonPressed();
    EXPECT_EQ (dialog, nullptr);
}

TEST_F (LookDialogs, SkinChangesWhileADialogOverADialogIsOpen)
{
    InDialog outer ([] (auto& first)
    {
        juce::Timer::callAfterDelay (60, [] { CLookAndFeelMgr::getInstance()->setStyle (Skin::white); });
        juce::Timer::callAfterDelay (120, []
        {
            if (auto* top = findDialog())
                top->closeButtonPressed();
        });
        showQZMessageBox ("里面"_s, "消息"_s);
        first.closeButtonPressed();
    });
    PromptComp panel ("消息"_s);
    ShadowDialogEx dialog ("外面"_s, &panel);
    EXPECT_EQ (dialog.runModal(), dialogClosed);
    EXPECT_EQ (CLookAndFeelMgr::getInstance()->getStyle(), Skin::white);
}

TEST_F (LookDialogs, AMenuOpensBesideTheMouse)
{
    juce::PopupMenu menu;
    menu.addItem (1, "a");
    const auto screen = juce::Desktop::getInstance().getDisplays().getPrimaryDisplay()->totalArea;
    for (const double part : { 0.3, 0.7 })               // the menu opens down and to the right, or up and to the left
    {
        const auto mouse = screen.getRelativePoint (part, part);
        juce::Desktop::setMousePosition (mouse);
        menu.showMenuAsync ({});
        const auto* window = juce::Component::getCurrentlyModalComponent();
        ASSERT_NE (window, nullptr);
        EXPECT_FALSE (window->getScreenBounds().expanded (3).contains (mouse)) << "a held button that is let go would choose the entry there";
        juce::PopupMenu::dismissAllActiveMenus();
    }
}

TEST_F (LookDialogs, AListOfChoicesOpensBelowItsBox)
{
    juce::ComboBox box;
    box.addItemList ({ "a", "b", "c" }, 1);
    box.setSelectedId (2, juce::dontSendNotification);
    box.setBounds (300, 100, 120, 25);
    box.addToDesktop (0);
    box.setVisible (true);
    box.showPopup();
    const auto* list = juce::Component::getCurrentlyModalComponent();
    ASSERT_NE (list, nullptr);
    EXPECT_EQ (list->getScreenBounds().getTopLeft().toString(), box.getScreenBounds().getBottomLeft().toString());
    juce::PopupMenu::dismissAllActiveMenus();
}

TEST_F (LookDialogs, BubbleIsAsWideAsItsTextAndGoesTwoSecondsAfterTheLast)
{
    juce::Component owner;
    owner.setBounds (300, 300, 400, 300);
    owner.addToDesktop (0);
    auto findBubble = []() -> juce::Component*
    {
        auto& desktop = juce::Desktop::getInstance();
        for (int i = desktop.getNumComponents(); --i >= 0;)
            if (auto* component = desktop.getComponent (i); component->isVisible() && component->isAlwaysOnTop())
                return component;
        return nullptr;
    };
    showBubbleOver (owner, "已添加自选股"_s);
    ASSERT_NE (findBubble(), nullptr);
    EXPECT_EQ (findBubble()->getWidth(), getTextWidth (makeYaHeiFont (22.0f), "已添加自选股"_s) + 100);
    EXPECT_EQ (findBubble()->getY(), 450 - 40);
    runMessageLoop (1200);
    showBubble ("第二条"_s);
    runMessageLoop (1200);
    EXPECT_NE (findBubble(), nullptr);
    EXPECT_TRUE (waitUntil ([&] { return findBubble() == nullptr; }));
}

TEST_F (LookDialogs, TipsGoWithTheirTarget)
{
    juce::Component window;
    window.setBounds (0, 0, 400, 300);
    window.addToDesktop (0);
    window.setVisible (true);
    auto anchor = std::make_unique<juce::Component>();
    anchor->setBounds (380, 280, 10, 10);
    window.addAndMakeVisible (*anchor);

    TipComponentEx explanation ("说明"_s);
    explanation.showTip (*anchor, "一段很长的说明，它必须换行，否则窗口放不下这么多文字，用户也就看不到结尾。"_s);
    EXPECT_TRUE (window.getLocalBounds().contains (explanation.getBounds()));
    EXPECT_LE (explanation.getWidth(), 320);

    TipComponent tip;
    tip.showTip (nullptr, "提示"_s);
    tip.showTip (anchor.get(), {});
    EXPECT_FALSE (tip.isOnDesktop());
    tip.showTip (anchor.get(), "提示"_s);
    EXPECT_TRUE (tip.isVisible());
    EXPECT_EQ (tip.getTarget(), anchor.get());

    anchor = nullptr;
    EXPECT_TRUE (waitUntil ([&] { return ! tip.isVisible() && ! explanation.isVisible(); }));
}
