#include "remote/DemoWindow.h"

#include "platform/desktop_windows/Screens.h"
#include "remote/RemoteDialogs.h"
#include "remote/RemoteRoom.h"
#include "widgets/Bubble.h"
#include "widgets/Callback.h"
#include "widgets/Fonts.h"

namespace
{
class URTCComponent final : public juce::Component
{
public:
    explicit URTCComponent (const RoomLogin& room)
    {
        setOpaque (true);
        setSize (640, 360);
        engine.onPicture = [this] (juce::Rectangle<int> changed)
        {
            message.clear();
            if (changed.isEmpty())
                repaint();
            else
                repaint (changed.toFloat().transformedBy (place).getSmallestIntegerContainer().expanded (1));
        };
        engine.onRoomEnded = [this]
        {
            showBubbleOver (*this, "远程演示已结束"_s);
            end ("远程演示已结束"_s);
        };
        engine.onJoinFailed = [this] { end ("无法连接远程演示，请联系您的专属客服"_s); };
        if (engine.joinRoom (room) != 0)
            engine.onJoinFailed();
    }

    void leaveRoom() { engine.leaveRoom(); }
    bool isOver() const { return over; }

    std::function<void()> onOver;

    void paint (juce::Graphics& g) override
    {
        g.fillAll (juce::Colours::black);
        if (! over)
            paintPicture (g);
        if (message.isEmpty())
            return;
        g.setColour (juce::Colours::white);
        g.setFont (makeYaHeiFont (20.0f));
        drawText (g, message, getLocalBounds(), juce::Justification::centred, true);
    }

private:
    void paintPicture (juce::Graphics& g)
    {
        engine.withPicture ([&] (const juce::Image& picture)
        {
            if (! picture.isValid())
                return;
            // Sharp at its own size; only what is larger than the window gets smaller.
            const juce::RectanglePlacement placement (juce::RectanglePlacement::centred | juce::RectanglePlacement::onlyReduceInSize);
            place = placement.getTransformToFit (picture.getBounds().toFloat(), getLocalBounds().toFloat());
            if (place.isOnlyTranslation())
                place = juce::AffineTransform::translation (std::round (place.getTranslationX()), std::round (place.getTranslationY()));
            g.drawImageTransformed (picture, place);
        });
    }

    void end (const juce::String& text)
    {
        engine.leaveRoom();
        over = true;
        message = text;
        repaint();
        runCallback (onOver);
    }

    URTCEngineImpl engine;
    juce::AffineTransform place;
    juce::String message { "正在连接远程演示..."_s };
    bool over = false;
};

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
        content.getView().onOver = [this] { closeRemoteAssistMessage (*this); }; // takes back the question whether to leave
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

    void closeButtonPressed() override
    {
        if (asking)
            return;
        asking = true;
        const SafePointer self (this);
        const bool leave = content.getView().isOver() || confirmLeaveRemoteDemo (*this);
        if (self == nullptr)
            return;
        asking = false;
        if (leave || content.getView().isOver())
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
    bool asking = false;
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
