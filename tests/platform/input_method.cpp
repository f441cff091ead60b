#include <thread>

#include <gtest/gtest.h>

#include "platform/input_method/InputMethod.h"
#include "tests/support/MessageLoop.h"

#include <X11/Xatom.h>
#include <X11/Xlib.h>
#undef KeyPress
#undef None

namespace
{
// Announces itself like any input method, and answers nothing: from the beginning, or once it is connected.
class SilentMethod
{
public:
    explicit SilentMethod (bool connects) : canConnect (connects)
    {
        XChangeProperty (display, root, servers, XA_ATOM, 32, PropModeReplace, reinterpret_cast<const unsigned char*> (&name), 1);
        XSetSelectionOwner (display, name, window, CurrentTime);
        XSync (display, False);
        answers = std::thread ([this] { describe(); });
    }

    ~SilentMethod()
    {
        XEvent end {};
        end.xclient.type = ClientMessage;
        end.xclient.format = 32;
        auto* other = XOpenDisplay (nullptr);            // the thread waits on the first one
        XSendEvent (other, window, False, NoEventMask, &end);
        XCloseDisplay (other);
        answers.join();
        XDeleteProperty (display, root, servers);
        XCloseDisplay (display);
    }

    std::atomic<bool> isReached = false;

private:
    Atom intern (const char* text) { return XInternAtom (display, text, False); }

    // Says which languages it knows and how it is reached, until somebody reaches it.
    void describe()
    {
        for (XEvent event; XNextEvent (display, &event), event.type != ClientMessage;)
        {
            if (event.type != SelectionRequest || ! canConnect)
                continue;
            const auto& question = event.xselectionrequest;
            const std::string answer = question.target == locales ? "@locale=zh_CN,zh,C,en" : question.target == transport ? "@transport=X/" : "";
            XChangeProperty (display, question.requestor, question.property, question.target, 8, PropModeReplace,
                             reinterpret_cast<const unsigned char*> (answer.c_str()), (int) answer.size() + 1);
            XEvent reply {};
            reply.xselection = { SelectionNotify, 0, False, display, question.requestor, question.selection, question.target, question.property, question.time };
            XSendEvent (display, question.requestor, False, NoEventMask, &reply);
            XFlush (display);
            isReached = question.target == transport;
        }
    }

    const bool canConnect;
    ::Display* display = XOpenDisplay (nullptr);
    const Window root = DefaultRootWindow (display), window = XCreateSimpleWindow (display, root, 0, 0, 1, 1, 0, 0, 0);
    const Atom servers = intern ("XIM_SERVERS"), name = intern ("@server=silent"), locales = intern ("LOCALES"), transport = intern ("TRANSPORT");
    std::thread answers;
};

struct TextWindow : juce::Component
{
    TextWindow()
    {
        setSize (100, 100);
        addAndMakeVisible (editor);
        addToDesktop (0);
        setVisible (true);
    }

    bool hasKeys()                                       // once the server shows it
    {
        editor.grabKeyboardFocus();
        return editor.hasKeyboardFocus (false);
    }

    juce::TextEditor editor;
};
}

TEST (InputMethod, OneThatDoesNotAnswerEndsNoTyping)
{
    setenv ("XMODIFIERS", "@im=silent", 1);
    for (const bool canConnect : { false, true })
    {
        SilentMethod silent (canConnect);
        platform::InputMethod method;
        TextWindow window;
        ASSERT_TRUE (waitUntil ([&] { return window.hasKeys() && silent.isReached == canConnect; }));
        runMessageLoop (100);

        auto* display = XOpenDisplay (nullptr);
        XEvent event {};
        event.xkey.type = 2;                             // a key goes down
        event.xkey.window = (Window) window.getPeer()->getNativeHandle();
        event.xkey.root = DefaultRootWindow (display);
        event.xkey.same_screen = True;
        event.xkey.keycode = XKeysymToKeycode (display, 'a');
        XSendEvent (display, event.xkey.window, False, KeyPressMask, &event);
        XCloseDisplay (display);

        EXPECT_TRUE (waitUntil ([&] { return window.editor.getText() == "a"; })) << canConnect;
        EXPECT_FALSE (method.isConnected());
    }
    unsetenv ("XMODIFIERS");
}
