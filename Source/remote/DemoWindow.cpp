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
        engine.onPicture = [this] (const std::optional<juce::Rectangle<int>>& changedPart)
        {
            message.clear();
            if (changedPart)
                repaint (changedPart->toFloat().transformedBy (pictureToWindow).getSmallestIntegerContainer().expanded (1));
            else
                repaint();
        };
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
    // Sharp at its own size. Only a picture that is larger than the window is made smaller.
    void paintPicture (juce::Graphics& g)
    {
        engine.withPicture ([&] (const juce::Image& picture)
        {
            if (! picture.isValid())
                return;
            const juce::RectanglePlacement placement (juce::RectanglePlacement::centred | juce::RectanglePlacement::onlyReduceInSize);
            auto& toWindow = pictureToWindow;
            toWindow = placement.getTransformToFit (picture.getBounds().toFloat(), getLocalBounds().toFloat());
            const bool hasOwnSize = toWindow.isOnlyTranslation();
            if (hasOwnSize)                              // on whole pixels
                toWindow = juce::AffineTransform::translation (std::round (toWindow.getTranslationX()), std::round (toWindow.getTranslationY()));
            g.drawImageTransformed (picture, toWindow);
        });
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
    explicit URTCWindow (const RoomLogin& room)
        : juce::DocumentWindow ("远程演示"_s, juce::Colour (0xff3a4053), maximiseButton | closeButton), content (room)
    {
        content.getView().onEnded = [this] { closeRemoteAssistMessage (*this); };        // the question whether to leave: it is over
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

    ~URTCWindow() override { closeRemoteAssistMessage (*this); }

    // Release 8 of the toolkit leaves out that the window can be resized, and window managers don't maximise one that can't.
    int getDesktopWindowStyleFlags() const override { return DocumentWindow::getDesktopWindowStyleFlags() | juce::ComponentPeer::windowIsResizable; }

    // Asks whether to leave the demonstration, unless it has ended, perhaps while the question was open.
    void closeButtonPressed() override
    {
        if (isQuestionOpen)
            return;
        isQuestionOpen = true;
        const SafePointer self (this);
        const bool wantsToLeave = content.getView().hasEnded() || confirmLeaveRemoteDemo (*this);
        const bool wasClosedMeanwhile = self == nullptr;
        if (wasClosedMeanwhile)
            return;

        isQuestionOpen = false;
        if (wantsToLeave || content.getView().hasEnded())
        {
            content.getView().leaveRoom();
            setVisible (false);
        }
    }

    bool keyPressed (const juce::KeyPress& key) override
    {
        if (key != juce::KeyPress (juce::KeyPress::escapeKey))
            return juce::DocumentWindow::keyPressed (key);
        closeButtonPressed();
        return true;
    }

private:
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
