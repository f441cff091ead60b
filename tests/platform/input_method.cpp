#include <thread>

#include <gtest/gtest.h>

#include "platform/desktop_windows/DesktopWindows.h"
#include "platform/desktop_windows/WindowManager.h"
#include "platform/input_method/InputMethod.h"
#include "tests/support/MessageLoop.h"

#include <X11/Xatom.h>
#include <X11/Xlib.h>
#include <X11/Xutil.h>
#include <X11/keysym.h>
#include <xcb-imdkit/imdkit.h>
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
            reply.xselection = { SelectionNotify, 0, False, display, question.requestor,
                                 question.selection, question.target, question.property, question.time };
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

// Makes a star of each letter, takes the Return that ends a word, and gives other Returns and Escape back, nothing else.
class StarMethod
{
public:
    StarMethod()
    {
        const auto root = xcb_setup_roots_iterator (xcb_get_setup (display)).data->root;
        xcb_create_window (display, 0, window, root, 0, 0, 1, 1, 0, XCB_WINDOW_CLASS_INPUT_OUTPUT, 0, 0, nullptr);
        xcb_im_open_im (method);
        answers = std::thread ([this]
        {
            for (; ! ends; std::this_thread::sleep_for (std::chrono::milliseconds (1)))
                while (auto* event = xcb_poll_for_event (display))
                {
                    xcb_im_filter_event (method, event);
                    free (event);
                }
        });
    }

    ~StarMethod()
    {
        ends = true;
        answers.join();
        xcb_im_close_im (method);
        xcb_im_destroy (method);
        xcb_disconnect (display);
    }

    static inline std::atomic<int> contexts = 0;         // each remembers whether Chinese is typed

private:
    static void answer (xcb_im_t* method, xcb_im_client_t*, xcb_im_input_context_t* context,
                        const xcb_im_packet_header_fr_t* question, void*, void* event, void*)
    {
        contexts += question->major_opcode == XCB_XIM_CREATE_IC ? 1 : 0;
        if (question->major_opcode != XCB_XIM_FORWARD_EVENT)
            return;
        constexpr int escape = 9, enter = 36;
        auto* key = static_cast<xcb_key_press_event_t*> (event);
        static bool isWord = false;
        if (key->detail == escape || (key->detail == enter && ! std::exchange (isWord, false)))
            xcb_im_forward_event (method, context, key);
        else if (key->detail != enter && (key->response_type & 127) == XCB_KEY_PRESS)
        {
            isWord = true;
            xcb_im_commit_string (method, context, XCB_XIM_LOOKUP_CHARS, "*", 1, 0);
        }
    }

    xcb_connection_t* display = xcb_connect (nullptr, nullptr);
    const xcb_window_t window = xcb_generate_id (display);
    static constexpr uint32_t keys = XCB_EVENT_MASK_KEY_PRESS | XCB_EVENT_MASK_KEY_RELEASE;
    uint32_t style = XIMPreeditNothing | XIMStatusNothing;
    const xcb_im_styles_t styles { 1, &style };
    char encoding[14] = "COMPOUND_TEXT", *encodingName = encoding;
    const xcb_im_encodings_t encodings { 1, &encodingName };
    xcb_im_t* method = xcb_im_create (display, 0, window, "stars", "C,en,zh", &styles, nullptr, nullptr, &encodings, keys, answer, nullptr);
    std::atomic<bool> ends = false;
    std::thread answers;
};

struct TextWindow : juce::Component
{
    static constexpr int down = 2, up = 3;

    TextWindow()
    {
        setSize (100, 100);
        addAndMakeVisible (editor);
        addToDesktop (0);
        setVisible (true);
    }

    bool hasKeys()                                       // once the display shows the window
    {
        editor.grabKeyboardFocus();
        return editor.hasKeyboardFocus (false);
    }

    bool keyPressed (const juce::KeyPress& key) override                         // a letter opens the field
    {
        if (key.getTextCharacter() < 'a' || editor.hasKeyboardFocus (false))
            return false;
        editor.grabKeyboardFocus();
        EXPECT_TRUE (platform::InputMethod::offerLatestKey());
        return true;
    }

    void mouseDown (const juce::MouseEvent&) override { juce::Thread::sleep (100); }         // a busy moment

    void click()
    {
        auto* display = XOpenDisplay (nullptr);
        XEvent event {};
        event.xbutton.type = ButtonPress;
        event.xbutton.window = (Window) getPeer()->getNativeHandle();
        event.xbutton.button = Button1;
        XSendEvent (display, event.xbutton.window, False, ButtonPressMask, &event);
        XCloseDisplay (display);
    }

    // The server repeats a held key by releasing and pressing it at the same time.
    void type (KeySym symbol, const std::vector<int>& actions = { down, up })
    {
        static Time time = 1000;
        auto* display = XOpenDisplay (nullptr);
        XEvent event {};
        event.xkey.window = (Window) getPeer()->getNativeHandle();
        event.xkey.root = DefaultRootWindow (display);
        event.xkey.same_screen = True;
        event.xkey.keycode = XKeysymToKeycode (display, symbol);
        for (const int action : actions)
        {
            event.xkey.time = action == down && event.xkey.type == up ? time : ++time;
            event.xkey.type = action;
            XSendEvent (display, event.xkey.window, False, KeyPressMask, &event);
        }
        XCloseDisplay (display);
    }

    // As a window manager tells it.
    void minimise()
    {
        auto* display = XOpenDisplay (nullptr);
        const auto window = (Window) getPeer()->getNativeHandle();
        const Atom state = XInternAtom (display, "_NET_WM_STATE", False), older = XInternAtom (display, "WM_STATE", False);
        const Atom hidden = XInternAtom (display, "_NET_WM_STATE_HIDDEN", False), iconic[] = { IconicState, 0 };
        XChangeProperty (display, window, older, older, 32, PropModeReplace, reinterpret_cast<const unsigned char*> (iconic), 2);
        XChangeProperty (display, window, state, XA_ATOM, 32, PropModeReplace, reinterpret_cast<const unsigned char*> (&hidden), 1);
        XCloseDisplay (display);
    }

    void minimisationStateChanged (bool isNow) override { isMinimised = isNow; }

    juce::TextEditor editor;
    bool isMinimised = false;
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

        window.type ('a');
        EXPECT_TRUE (waitUntil ([&] { return window.editor.getText() == "a"; })) << canConnect;
        EXPECT_FALSE (method.isConnected());
    }
    unsetenv ("XMODIFIERS");
}

TEST (InputMethod, GetsTheKeysOfAFieldAlsoTheOneThatOpensIt)
{
    setenv ("XMODIFIERS", "@im=stars", 1);
    StarMethod stars;
    const platform::DesktopWindows windows;
    const platform::InputMethod method;
    TextWindow window;
    window.setWantsKeyboardFocus (true);
    ASSERT_TRUE (waitUntil ([&] { window.grabKeyboardFocus(); return method.isConnected(); }));      // connected before a field has the keyboard
    ASSERT_TRUE (waitUntil ([&] { return window.hasKeys(); }));

    window.editor.onEscapeKey = [&] { window.grabKeyboardFocus(); };
    window.type (XK_Escape, { window.down, window.up, window.down, window.up });
    ASSERT_TRUE (waitUntil ([&] { return window.hasKeyboardFocus (false); }));
    runMessageLoop (100);                                // until the method has given all keys back
    window.type (XK_Shift_L, { window.down });
    window.type (XK_p);
    window.type (XK_Shift_L, { window.up });
    for (const auto key : std::initializer_list<KeySym> { XK_f, XK_y, XK_h })
        window.type (key);
    EXPECT_TRUE (waitUntil ([&] { return window.editor.getText() == "****"; })) << window.editor.getText();
    EXPECT_FALSE (juce::ModifierKeys::currentModifiers.isShiftDown());

    TextWindow other;
    for (auto* next : { &other, &window })
    {
        ASSERT_TRUE (waitUntil ([&] { return next->hasKeys(); }));
        next->type (XK_a);
        EXPECT_TRUE (waitUntil ([&] { return next->editor.getText() == (next == &window ? "*****" : "*"); })) << next->editor.getText();
    }
    EXPECT_EQ (stars.contexts, 2) << "one for each window";

    window.setMouseClickGrabsKeyboardFocus (false);
    int returns = 0;
    window.editor.onReturnKey = [&] { ++returns; };
    window.type (XK_Return);
    window.type (XK_Return);
    window.click();                                      // the method gives the second Return back meanwhile
    EXPECT_TRUE (waitUntil ([&] { return returns == 1; }));

    window.minimise();
    EXPECT_TRUE (waitUntil ([&] { return window.isMinimised; }));
    unsetenv ("XMODIFIERS");
}

TEST (InputMethod, TypesSignsThatTakeADeadKeyAlsoIntoPasswords)
{
    const platform::DesktopWindows windows;
    const platform::InputMethod method;
    TextWindow window;
    ASSERT_TRUE (waitUntil ([&] { return window.hasKeys(); }));
    window.editor.setPasswordCharacter ('*');

    auto* display = platform::getDisplay();
    int first = 0, last = 0;
    XDisplayKeycodes (display, &first, &last);
    const auto setKey = [&] (int place, KeySym symbol)
    {
        XChangeKeyboardMapping (display, last - place, 1, &symbol, 1);
        XSync (display, False);
        XMappingEvent change { MappingNotify, 0, False, display, 0, MappingKeyboard, last - place, 1 };
        XRefreshKeyboardMapping (&change);
    };
    setKey (0, XK_dead_diaeresis);
    setKey (1, XK_dead_acute);
    for (const auto key : std::initializer_list<KeySym> { XK_dead_diaeresis, XK_space, XK_dead_acute, XK_space,
                                                          XK_dead_acute, XK_e, XK_dead_acute, XK_t,
                                                          XK_dead_acute, XK_BackSpace, XK_e })
        window.type (key);
    EXPECT_TRUE (waitUntil ([&] { return window.editor.getText() == "\"'éte"_s; })) << window.editor.getText();
    setKey (0, NoSymbol);
    setKey (1, NoSymbol);
}
