#include "remote/RemoteDialogs.h"

#include "QZ_Common/Text.h"
#include "constants/Product.h"
#include "platform/desktop_windows/DesktopWindows.h"
#include "platform/desktop_windows/Screens.h"
#include "widgets/AccidentalInputGuard.h"
#include "widgets/Callback.h"
#include "widgets/Fonts.h"
#include "widgets/MessagePanels.h"
#include "widgets/Pictures.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr juce::uint32 greyText = 0xff999999;
constexpr int titleTop = 21;
constexpr int closePicture = 4, consentPicture = 83, phonePicture = 85, helpPicture = 86, invitationPicture = 87;

void setUpCloseButton (juce::Component& owner, juce::ImageButton& button)
{
    setPictures (button, closePicture);
    button.onClick = [&owner] { endDialog (owner, dialogClosed); };
    button.setWantsKeyboardFocus (false);
    owner.addAndMakeVisible (button);
}

void placeCloseButton (const juce::Component& owner, juce::ImageButton& button)
{
    const int side = findPicture (closePicture).getWidth();
    button.setBounds (owner.getWidth() - side, 0, side, side);
}

// The white dialogs have no title bar: the user drags them by their content.
struct WhiteDialog : ShadowDialogEx
{
    WhiteDialog (juce::Component& form, int width, int height) : ShadowDialogEx (ProductDisplayName, &form)
    {
        form.setSize (width, height);
        setTitleBarHeight (0);
        setContentComponentSize (width, height);
        centreWithSize (getWidth(), getHeight());
        dragFromContent = true;
    }
};

// Asks the user a question, which he can't answer by accident while he is typing.
int askInWhiteDialog (juce::Component& question, int width, int height)
{
    WhiteDialog dialog (question, width, height);
    dialog.setWantsKeyboardFocus (true);
    const AccidentalInputGuard inputGuard (dialog);
    return dialog.runModal();
}

void paintFramed (juce::Graphics& g, juce::Rectangle<int> area)
{
    g.setColour (juce::Colours::white);
    g.fillRoundedRectangle (area.toFloat(), 3.0f);
    g.setColour (juce::Colour (0xff808080));
    g.drawRoundedRectangle (area.toFloat().reduced (0.5f), 3.0f, 1.0f);
}

// A warning mark over one line, with small buttons.
class RemoteAssistMessageComponent final : public MsgComponent
{
public:
    explicit RemoteAssistMessageComponent (const MessageText& text) : MsgComponent (text)
    {
        label.setFont (makeYaHeiFont (18.0f));
        ok.setFont (makeYaHeiFont (18.0f));
        showText (text.message);
    }

    bool keyPressed (const juce::KeyPress& key) override
    {
        if (key != juce::KeyPress (juce::KeyPress::escapeKey))
            return MsgComponent::keyPressed (key);
        endDialog (*this, dialogClosed);
        return true;
    }

    void resized() override
    {
        constexpr int buttonWidth = 80, bothButtonsWidth = 180;
        const int buttonsTop = getHeight() - 48;
        const int margin = (getWidth() - bothButtonsWidth) / 2;
        cancel.setBounds (margin, buttonsTop, buttonWidth, 30);
        ok.setBounds (cancel.isVisible() ? getWidth() - margin - buttonWidth : (getWidth() - buttonWidth) / 2, buttonsTop, buttonWidth, 30);
        label.setBounds (0, getHeight() / 2 + 10, getWidth(), 25);
    }

    void paint (juce::Graphics& g) override
    {
        g.fillAll (juce::Colours::white);
        if (icon.isValid())
            g.drawImageWithin (icon, (getWidth() - 60) / 2, 33, 60, 60, juce::RectanglePlacement::centred);
    }
};
}

RemoteAssist::RemoteAssist (const RemotePrompt& prompt)
    : title (prompt.title), content (prompt.content), picture (findPicture (prompt.pictureId)), logo (findPicture (productPicture)),
      contentFont (makeYaHeiFont (18.0f)), titleFont (makeYaHeiFont (20.0f)), accept (prompt.acceptText), decline (prompt.declineText)
{
    accept.styleAsMainButton();
    accept.onClick = [this] { endDialog (*this, dialogOk); };
    accept.setWantsKeyboardFocus (false);
    addAndMakeVisible (accept);

    decline.setFont (makeYaHeiFont (22.0f));
    decline.setCornerSize (3.0f);
    decline.setMouseCursor (juce::MouseCursor::PointingHandCursor);
    decline.setColour (skin::button::text, juce::Colours::white);
    decline.setColour (skin::button::fill, juce::Colour (greyText));
    decline.setColour (skin::button::fillHover, juce::Colour (0xff898989));
    decline.setColour (skin::button::fillOn, juce::Colour (0xff898989));
    decline.onClick = [this] { endDialog (*this, dialogClosed); };
    decline.setWantsKeyboardFocus (false);
    addAndMakeVisible (decline);

    setUpCloseButton (*this, close);
    setSize (600, 480);
}

// Finds out how large the picture above the text is. layOut() then gives the picture its place.
void RemoteAssist::measurePicture()
{
    const juce::Rectangle sizeWithoutPicture (384, 124);
    pictureArea = picture.isValid() ? picture.getBounds() : sizeWithoutPicture;
}

void RemoteAssist::resized()
{
    measurePicture();
    isTextCentred = getTextWidth (contentFont, content) <= pictureArea.getWidth();           // as it fits into one line
    layOut ({ .contentWidth = pictureArea.getWidth(), .buttonWidth = 116, .bothButtonsWidth = 277 });
}

// Places the picture, the text and the two buttons in the middle of the room below the title.
void RemoteAssist::layOut (const Measures& measures)
{
    constexpr int lineGap = 3, pictureToText = 20, textToButtons = 30, buttonHeight = 45;
    const int numLines = getTextWidth (contentFont, content) / measures.contentWidth + 1;
    const int textHeight = static_cast<int> (static_cast<float> (numLines) * contentFont.getHeight()) + lineGap * numLines;
    const int titleBottom = titleTop + static_cast<int> (titleFont.getHeight());

    const int heightOfAll = pictureArea.getHeight() + pictureToText + textHeight + textToButtons + buttonHeight;
    const int spaceAbove = (getHeight() - titleBottom - heightOfAll) / 2;
    pictureArea.setPosition ((getWidth() - pictureArea.getWidth()) / 2, titleBottom + spaceAbove);
    contentArea = { (getWidth() - measures.contentWidth) / 2, pictureArea.getBottom() + pictureToText, measures.contentWidth, textHeight };

    const int buttonsTop = contentArea.getBottom() + textToButtons;
    const int margin = (getWidth() - measures.bothButtonsWidth) / 2;
    decline.setBounds (margin, buttonsTop, measures.buttonWidth, buttonHeight);
    accept.setBounds (getWidth() - margin - measures.buttonWidth, buttonsTop, measures.buttonWidth, buttonHeight);
    placeCloseButton (*this, close);
}

void RemoteAssist::paint (juce::Graphics& g)
{
    g.setColour (juce::Colours::white);
    g.fillRoundedRectangle (getLocalBounds().toFloat(), 3.0f);
    g.drawImageWithin (logo, 20, 20, 19, 19, juce::RectanglePlacement::stretchToFit);
    g.drawImageAt (picture, pictureArea.getX(), pictureArea.getY());

    constexpr int titleMargin = 46;                      // for the logo at the left, and as much at the right
    g.setColour (juce::Colours::black);
    g.setFont (titleFont);
    drawText (g, title, titleMargin, titleTop, getWidth() - 2 * titleMargin, static_cast<int> (titleFont.getHeight()),
              juce::Justification::centredLeft, false);

    const auto lines = wrapText (contentFont, content, static_cast<float> (contentArea.getWidth()));
    g.setColour (juce::Colour (greyText));
    g.setFont (contentFont);
    drawLines (g, lines, contentArea, isTextCentred ? juce::Justification::centredTop : juce::Justification::topLeft);
}

// This dialog invites the user to a demonstration by an adviser. Places its picture, its text and its two buttons.
void RemoteDisplayApply::resized()
{
    // The text may be as wide as the dialog, except for a margin of 21 pixels at each side.
    constexpr int bothMargins = 42;
    measurePicture();
    isTextCentred = true;
    layOut ({ .contentWidth = getWidth() - bothMargins, .buttonWidth = 170, .bothButtonsWidth = 366 });
}

RemoteAssist_Apply::RemoteAssist_Apply (const juce::String& number, std::function<bool()> maySendNumber) : maySend (std::move (maySendNumber))
{
    picture.setImage (findPicture (phonePicture), juce::RectanglePlacement::centred);
    addAndMakeVisible (picture);
    setUpCloseButton (*this, close);

    phone.setFont (makeYaHeiFont (20.0f));
    phone.setColour (juce::TextEditor::backgroundColourId, juce::Colours::white);
    phone.setColour (juce::TextEditor::textColourId, juce::Colours::black);
    phone.setColour (juce::TextEditor::outlineColourId, juce::Colour (0xffe1e1e1));
    phone.setColour (juce::TextEditor::focusedOutlineColourId, juce::Colour (0xff029df7));
    phone.setColour (juce::CaretComponent::caretColourId, juce::Colours::black);

    phone.showsHintWhileFocused = true;
    phone.setPopupMenuEnabled (false);
    phone.setTextToShowWhenEmpty ("请输入手机号"_s, juce::Colour (0xff808080));
    phone.setInputRestrictions (11);
    phone.setExplicitFocusOrder (1);                     // gets the keyboard when the form opens
    phone.setEscapeAndReturnKeysConsumed (false);        // Escape closes the dialog
    phone.onReturnKey = [this] { ok.triggerClick(); };
    phone.setText (number);
    phone.selectAll();
    addAndMakeVisible (phone);

    ok.styleAsMainButton();
    ok.setEnabled (maySend());
    ok.onClick = [this] { confirm(); };
    addAndMakeVisible (ok);

    setSize (600, 480);
    startTimer (200);                                    // milliseconds, to see whether the user may still send his number
}

// Closes the form if the user has typed a phone number, or else tells him what is wrong.
void RemoteAssist_Apply::confirm()
{
    const auto number = getPhoneNumber();
    if (isPhoneNumber (number))
        return endDialog (*this, dialogOk);
    const SafePointer form (this);
    if (number.isEmpty())
        tip.showTip (&phone, "手机号为空"_s);
    else
        showInvalidPhoneNotice();
    const bool isFormStillOpen = form != nullptr;
    if (isFormStillOpen)
        phone.grabKeyboardFocus();
}

void RemoteAssist_Apply::paint (juce::Graphics& g)
{
    paintFramed (g, getLocalBounds());
    const auto font = makeYaHeiFont (18.0f);
    g.setFont (font);
    g.setColour (juce::Colour (greyText));
    drawLines (g, wrapText (font, "请确认输入手机号为您的注册手机号,专属客服收到该手机号将向您发起远程协助申请。"_s, 364.0f), { 120, 263, 364, 48 }, juce::Justification::topLeft);
    drawText (g, "请与您的专属客服确认远程协助时间后再提交手机号哦~"_s, 120, 401, 440, 24, juce::Justification::centredLeft, false);
}

void RemoteAssist_Apply::resized()
{
    picture.setBounds (192, 30, 216, 136);
    phone.setBounds (120, 211, 360, 40);
    ok.setBounds (120, 346, 360, 46);
    placeCloseButton (*this, close);
}

bool askRemoteOperationConsent()
{
    RemoteAssist panel ({ consentPicture, "塔恩维克远程协助"_s, "在客服远程操作期间,请不要离开您的电脑！"_s, "取消"_s, "同意"_s });
    return askInWhiteDialog (panel, 600, 480) == dialogOk;
}

bool showRemoteDemoInvitation()
{
    RemoteDisplayApply panel ({ invitationPicture, "塔恩维克远程演示申请"_s, "远程演示开始咯,您的专属客服将为您远程演示软件操作。专属客服邀请您进入远程演示。"_s, "取消"_s, "进入直播间"_s });
    return askInWhiteDialog (panel, 406, 314) == dialogOk;
}

struct MessageDialog final : CQZCommonDialog
{
    MessageDialog (juce::Component& panel, juce::Component* itsAsker) : CQZCommonDialog ("提示"_s, &panel, { .buttons = 0 }), asker (itsAsker) {}

    const SafePointer<juce::Component> asker;            // none, or the window that may take the question back
};

bool showRemoteAssistMessage (const juce::String& content, const juce::String& okText, const juce::String& cancelText, juce::Component* asker)
{
    RemoteAssistMessageComponent panel ({ .message = content, .okText = okText, .cancelText = cancelText });
    MessageDialog dialog (panel, asker);
    dialog.centreWithSize (360, 236);
    return dialog.runModal() == dialogOk;
}

// Closes the question of this window, if it is open, as the answer doesn't matter any more.
void closeQuestionOf (const juce::Component& asker)
{
    auto& manager = *juce::ModalComponentManager::getInstance();
    for (int i = manager.getNumModalComponents() - 1; i >= 0; --i)
        if (auto* dialog = dynamic_cast<MessageDialog*> (manager.getModalComponent (i)); dialog != nullptr && dialog->asker == &asker)
            dialog->exitModalState (dialogClosed);
}

bool confirmRemoteAssistDisconnect (juce::Component& asker) { return showRemoteAssistMessage ("确定要断开远程协助吗？"_s, "确定"_s, "取消"_s, &asker); }
bool confirmLeaveRemoteDemo (juce::Component& asker) { return showRemoteAssistMessage ("确定要离开远程演示直播间吗？"_s, "确定"_s, "取消"_s, &asker); }
void showInvalidPhoneNotice() { showRemoteAssistMessage ("手机号码不正确"_s, "确 定"_s); }

// Asks somebody who needs help for his phone number. He can send it only while maySendNumber() is true. Empty: he has closed the form.
juce::String askForPhoneNumber (std::function<bool()> maySendNumber)
{
    static juce::String lastNumber;
    RemoteAssist_Apply form (lastNumber, std::move (maySendNumber));
    WhiteDialog dialog (form, 600, 480);
    if (dialog.runModal() != dialogOk)
        return {};
    lastNumber = form.getPhoneNumber();
    return lastNumber;
}

namespace
{
class RemoteAssist_Suspension final : public juce::Component
{
public:
    // The content of the small window that is open while an adviser can see the user's screen. Its button ends the help.
    RemoteAssist_Suspension()
    {
        end.styleAsMainButton();
        addAndMakeVisible (end);
        setSize (168, 172);
    }

    void paint (juce::Graphics& g) override
    {
        paintFramed (g, getLocalBounds());
        g.drawImageWithin (icon, 64, 15, 40, 40, juce::RectanglePlacement::centred);
        const auto font = makeYaHeiFont (18.0f);
        g.setFont (font);
        g.setColour (juce::Colour (greyText));
        drawLines (g, wrapText (font, "塔恩维克专属客服远程协助中"_s, 130.0f), { 19, 60, 130, 46 }, juce::Justification::centred);
    }

    void resized() override { end.setBounds (26, 112, 116, 45); }

    GradientHvButton end { "结束"_s };

private:
    const juce::Image icon = findPicture (helpPicture);
};

class SuspensionWindow final : public CQZCommonDialog, public WindowBesideDialogs, private juce::Timer
{
public:
    // The small window in the corner of the screen with which the user can end the help at any time.
    explicit SuspensionWindow (std::function<void()> whenEnded)
        : CQZCommonDialog (ProductDisplayName, nullptr, { .border = false }), onEnd (std::move (whenEnded))
    {
        setTitleBarHeight (0);
        setContentNonOwned (&panel, true);
        escapeCloses = false;
        setAlwaysOnTop (true);
        panel.addMouseListener (this, false);            // The user can drag the window by its panel.
        panel.end.onClick = [this] { askWhetherToEnd(); };
        setTopLeftPosition (platform::getWorkArea().getBottomRight().translated (-getWidth() - 30, -getHeight() - 30));
        showNonModal();
        startTimer (300);                                // milliseconds, to stay above windows that open later
    }

    ~SuspensionWindow() override
    {
        panel.removeMouseListener (this);
        closeQuestionOf (*this);                         // The user needn't say any more whether to end the help.
    }

    // What the adviser types must not end up here. The window manager would let lists and menus cover the window.
    int getDesktopWindowStyleFlags() const override
    {
        return CQZCommonDialog::getDesktopWindowStyleFlags() | juce::ComponentPeer::windowIgnoresKeyPresses | juce::ComponentPeer::windowIsTemporary;
    }

    void mouseDown (const juce::MouseEvent& event) override { dragger.startDraggingComponent (this, event.getEventRelativeTo (this)); }
    void mouseDrag (const juce::MouseEvent& event) override { dragger.dragComponent (this, event.getEventRelativeTo (this), nullptr); }

private:
    void timerCallback() override { platform::DesktopWindows::raise (*this); }

    void askWhetherToEnd()
    {
        setVisible (false);                              // This window must not cover the question.
        const SafePointer self (this);
        const bool wantsToEnd = confirmRemoteAssistDisconnect (*this);
        const bool wasClosedMeanwhile = self == nullptr; // The adviser has left.
        if (wasClosedMeanwhile)
            return;
        if (wantsToEnd)
            runCallback (onEnd);
        else
            setVisible (true);
    }

    const std::function<void()> onEnd;
    RemoteAssist_Suspension panel;
    juce::ComponentDragger dragger;
};
}

std::shared_ptr<juce::Component> showRemoteAssistSuspension (std::function<void()> onEnd)
{
    return std::make_shared<SuspensionWindow> (std::move (onEnd));
}
