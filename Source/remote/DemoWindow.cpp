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
    // In this window, the user watches the screen of an adviser. `changedPart` is where that screen has changed, and is
    // painted again. Without a value, the whole screen has changed.
    void pictureChanged (const std::optional<juce::Rectangle<int>>& changedPart)
    {
        // As long as there was no picture, a message stood in its place.
        message.clear();
        if (! changedPart)
            return repaint();
        const auto changedInWindow = changedPart->toFloat().transformedBy (pictureToWindow).getSmallestIntegerContainer();

        // If the picture is made smaller to fit into the window, changed pixels also change the colour of their
        // neighbours. So one more pixel on each side is painted again.
        repaint (changedInWindow.expanded (1));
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

    // Returns how the picture of an adviser's screen has to be moved and scaled to stand in the middle of this window.
    // Only a picture that is too large for the window is scaled.
    juce::AffineTransform fitIntoWindow (const juce::Image& picture) const
    {
        const juce::RectanglePlacement centredAndNotEnlarged (juce::RectanglePlacement::centred | juce::RectanglePlacement::onlyReduceInSize);
        const auto transform = centredAndNotEnlarged.getTransformToFit (picture.getBounds().toFloat(), getLocalBounds().toFloat());
        const bool isTooLarge = ! transform.isOnlyTranslation();
        if (isTooLarge)
            return transform;

        // A picture in its own size stays sharp if it begins at a whole pixel.
        const float left = std::round (transform.getTranslationX()), top = std::round (transform.getTranslationY());
        return juce::AffineTransform::translation (left, top);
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
    // An adviser can show the user his own screen, to demonstrate the program. This opens the window in which the user
    // watches that. `room` says where the picture comes from.
    explicit URTCWindow (const RoomLogin& room)
        : juce::DocumentWindow ("远程演示"_s, juce::Colour (0xff3a4053), maximiseButton | closeButton), content (room)
    {
        // The user may be considering whether to leave. When the demonstration ends, he needn't answer any more.
        content.getView().onEnded = [this] { cancelQuestionWhetherToLeave(); };
        setUsingNativeTitleBar (true);
        setTitleBarHeight (30);

        // If the user makes the window smaller later, it is as large as its content, in the middle of the screen.
        constexpr bool takesSizeOfContent = true;
        setContentNonOwned (&content, takesSizeOfContent);
        setResizable (true, true);
        centreWithSize (getWidth(), getHeight());

        // The toolkit opens windows on the primary screen, but the main window may be on another one.
        platform::moveToMainScreen (*this);

        // The window needs the keyboard, as the Escape key closes it.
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
    // The user watches a demonstration on an adviser's screen, and has closed its window. This asks him whether he
    // really wants to leave. If the demonstration ends before he answers, that counts as a yes.
    bool isLeavingConfirmed()
    {
        const SafePointer window (this);
        isQuestionOpen = true;
        const bool isAnswerYes = confirmLeaveRemoteDemo (*this);

        // While the question was open, the program may have deleted this window.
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
