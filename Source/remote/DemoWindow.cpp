#include "remote/DemoWindow.h"

#include "platform/desktop_windows/Screens.h"
#include "remote/RemoteDialogs.h"
#include "remote/RemoteRoom.h"
#include "widgets/Bubble.h"
#include "widgets/Callback.h"
#include "widgets/Fonts.h"

namespace
{
// The picture of the adviser's screen or, while there is none, a text that says why.
class URTCComponent final : public juce::Component
{
public:
    explicit URTCComponent (const RoomLogin& room)
    {
        setOpaque (true);
        setSize (640, 360);
        engine.onPicture = [this] (const std::optional<juce::Rectangle<int>>& changedPart) { pictureChanged (changedPart); };
        engine.onRoomEnded = [this]
        {
            showBubbleOver (*this, "远程演示已结束"_s);
            end ("远程演示已结束"_s);
        };
        engine.onJoinFailed = [this] { end ("无法连接远程演示，请联系您的专属客服"_s); };
        if (! engine.joinRoom (room))
            engine.onJoinFailed();
    }

    void leaveRoom() { engine.leaveRoom(); }
    bool hasEnded() const { return ended; }

    std::function<void()> onEnded;

    void paint (juce::Graphics& g) override
    {
        g.fillAll (juce::Colours::black);
        if (! ended)
            paintPicture (g);
        if (message.isEmpty())
            return;
        g.setColour (juce::Colours::white);
        g.setFont (makeYaHeiFont (20.0f));
        drawText (g, message, getLocalBounds(), juce::Justification::centred, true);
    }

private:
    // Paints the part of the window where the adviser's screen has changed. Without changedPart, the whole screen has changed.
    void pictureChanged (const std::optional<juce::Rectangle<int>>& changedPart)
    {
        message.clear();
        if (! changedPart)
            return repaint();
        const auto changedInWindow = changedPart->toFloat().transformedBy (pictureToWindow).getSmallestIntegerContainer();
        repaint (changedInWindow.expanded (1));          // In a picture that is made smaller, changed pixels blur their neighbours.
    }

    void paintPicture (juce::Graphics& g)
    {
        engine.withPicture ([&] (const juce::Image& picture)
        {
            if (! picture.isValid())
                return;
            pictureToWindow = fitIntoWindow (picture);
            g.drawImageTransformed (picture, pictureToWindow);
        });
    }

    // Puts the picture into the middle of the window. Only a picture that is too large changes its size; any other stays sharp, on whole pixels.
    juce::AffineTransform fitIntoWindow (const juce::Image& picture) const
    {
        const juce::RectanglePlacement centredAndNotEnlarged (juce::RectanglePlacement::centred | juce::RectanglePlacement::onlyReduceInSize);
        const auto transform = centredAndNotEnlarged.getTransformToFit (picture.getBounds().toFloat(), getLocalBounds().toFloat());
        const bool isTooLarge = ! transform.isOnlyTranslation();
        if (isTooLarge)
            return transform;
        return juce::AffineTransform::translation (std::round (transform.getTranslationX()), std::round (transform.getTranslationY()));
    }

    // The demonstration is over. The text takes the place of the picture.
    void end (const juce::String& text)
    {
        engine.leaveRoom();
        ended = true;
        message = text;
        repaint();
        runCallback (onEnded);
    }

    URTCEngineImpl engine;
    juce::AffineTransform pictureToWindow;
    juce::String message { "正在连接远程演示..."_s };
    bool ended = false;
};

// The picture with a black margin below.
class URTCDlgComponent final : public juce::Component
{
public:
    explicit URTCDlgComponent (const RoomLogin& room) : view (room)
    {
        addAndMakeVisible (view);
        setSize (640, 410);
    }

    URTCComponent& getView() { return view; }
    void resized() override { view.setBounds (getLocalBounds().withTrimmedBottom (40)); }
    void paint (juce::Graphics& g) override { g.fillAll (juce::Colours::black); }

private:
    URTCComponent view;
};

class URTCWindow final : public juce::DocumentWindow
{
public:
    // Opens a window that fills the screen with a remote demonstration.
    explicit URTCWindow (const RoomLogin& room)
        : juce::DocumentWindow ("远程演示"_s, juce::Colour (0xff3a4053), maximiseButton | closeButton), content (room)
    {
        content.getView().onEnded = [this] { cancelQuestionWhetherToLeave(); };
        setUsingNativeTitleBar (true);
        setTitleBarHeight (30);
        setContentNonOwned (&content, true);
        setResizable (true, true);
        centreWithSize (getWidth(), getHeight());
        platform::moveToMainScreen (*this);
        setWantsKeyboardFocus (true);
        setVisible (true);
        setFullScreen (true);
        toFront (true);
    }

    ~URTCWindow() override { cancelQuestionWhetherToLeave(); }
    void cancelQuestionWhetherToLeave() { closeQuestionOf (*this); }

    // Release 8 of the toolkit leaves out that the window can be resized, and window managers don't maximise one that can't.
    int getDesktopWindowStyleFlags() const override { return DocumentWindow::getDesktopWindowStyleFlags() | juce::ComponentPeer::windowIsResizable; }

    // Leaves the demonstration and closes the window. While the demonstration goes on, the user is asked first.
    void closeButtonPressed() override
    {
        if (isQuestionOpen)
            return;
        if (! content.getView().hasEnded() && ! isLeavingConfirmed())
            return;
        content.getView().leaveRoom();
        setVisible (false);
    }

    bool keyPressed (const juce::KeyPress& key) override
    {
        if (key != juce::KeyPress (juce::KeyPress::escapeKey))
            return juce::DocumentWindow::keyPressed (key);
        closeButtonPressed();
        return true;
    }

private:
    // Asks the user whether he wants to leave the demonstration. If it ends before he answers, that counts as a yes.
    bool isLeavingConfirmed()
    {
        const SafePointer window (this);
        isQuestionOpen = true;
        const bool isAnswerYes = confirmLeaveRemoteDemo (*this);
        if (window == nullptr)
            return false;
        isQuestionOpen = false;
        return isAnswerYes || content.getView().hasEnded();
    }

    URTCDlgComponent content;
    bool isQuestionOpen = false;
};

std::unique_ptr<URTCWindow>& getWindow()
{
    static std::unique_ptr<URTCWindow> window;
    return window;
}
}

void showRemoteDemoWindow (const RoomLogin& room)
{
    closeRemoteDemo();                                   // leaves the former room before the next one is joined
    getWindow() = std::make_unique<URTCWindow> (room);
}

void closeRemoteDemo() { getWindow() = nullptr; }
