#include "platform/input_method/InputMethod.h"

#include <algorithm>
#include <map>
#include <mutex>
#include <optional>

#include "platform/desktop_windows/WindowKeys.h"
#include "platform/desktop_windows/WindowManager.h"
#include "platform/input_method/DeadKeys.h"
#include "platform/input_method/Utf8Locale.h"

namespace platform
{

namespace
{
constexpr Window noWindow = 0, noProperty = 0;

// Limits how long the program waits for an answer of the input method.
class AnswerLimit final : private juce::HighResolutionTimer
{
public:
    explicit AnswerLimit (Window anyWindow) : hiddenWindow (anyWindow) {}
    ~AnswerLimit() override { stopTimer(); }

    // Calls a function that waits for an answer of the input method. Meanwhile, a timer on another thread counts
    // `secondsWaited`. When that exceeds `longestWait`, the timer sends a false answer, so that the function returns.
    // False: this was necessary.
    template <typename Function> bool call (Function function)
    {
        startTimeLimit();
        function();
        stopTimeLimit();
        return secondsWaited <= longestWait;
    }

private:
    // From now on, the timer counts how many seconds the program waits for the input method.
    void startTimeLimit()
    {
        const std::scoped_lock lock (mutex);
        isWaitingForInputMethod = true;
        secondsWaited = 0;
        if (! isTimerRunning())
            startTimer (1000);                           // once a second; it isn't stopped after a wait, because to start it anew takes longer
    }

    void stopTimeLimit() { const std::scoped_lock lock (mutex); isWaitingForInputMethod = false; }

    // Called once a second, on a thread of its own. Ends a wait for the input method that takes too long.
    void hiResTimerCallback() override
    {
        const std::scoped_lock lock (mutex);
        if (isWaitingForInputMethod && ++secondsWaited > longestWait)
            endWait();
    }

    // Xlib, the library for X, waits for an answer of the input method, which hangs. Xlib waits for one of two types of
    // answers. This sends a wrong answer of each type, so that Xlib gives up in any case, and the program can go on.
    void endWait() const
    {
        // The program's usual connection to X is blocked while Xlib waits.
        auto* newConnection = XOpenDisplay (nullptr);
        if (newConnection == nullptr)
            return;

        // Xlib waits for this type while it connects with the input method. A right answer would name a window of the
        // input method.
        const Window wrongWindow = DefaultRootWindow (newConnection);
        sendAnswer (newConnection, "_XIM_XCONNECT", { wrongWindow });

        // Xlib waits for this type at all other times. The answer tells how long a text is, and under which name Xlib
        // finds the text. Here, both are invented: there is no text of this name.
        constexpr unsigned long textLength = 4;
        const Atom missingText = XInternAtom (newConnection, "_XIM_NO_ANSWER", False);
        sendAnswer (newConnection, "_XIM_PROTOCOL", { textLength, missingText });
        XCloseDisplay (newConnection);
    }

    // Xlib, the library for X, waits for an answer of the input method, which hangs. This sends an answer in place of
    // the input method: Xlib doesn't check who has sent it. Meanwhile, the program's usual connection to X is blocked,
    // so the answer is sent over a new one.
    void sendAnswer (::Display* newConnection, const char* type, std::initializer_list<unsigned long> content) const
    {
        // The answer must arrive at the usual connection, where Xlib waits. So it goes to a window of that connection.
        constexpr int bitsPerNumber = 32;
        XEvent event {};
        event.xclient = { .type = ClientMessage, .window = hiddenWindow, .message_type = XInternAtom (newConnection, type, False),
                          .format = bitsPerNumber };
        std::copy (content.begin(), content.end(), event.xclient.data.l);
        XSendEvent (newConnection, hiddenWindow, False, NoEventMask, &event);
    }

    static constexpr int longestWait = 3;                // seconds
    const Window hiddenWindow;                           // of the connection that waits
    std::mutex mutex;
    bool isWaitingForInputMethod = false;
    int secondsWaited = 0;
};

// The focused component, if it is an editor whose text the input method may write: no password, and no field for numbers and codes.
juce::TextInputTarget* findEditorForInputMethod (juce::Component* focused)
{
    auto* editor = dynamic_cast<juce::TextInputTarget*> (focused);
    const bool isForAnyText = editor != nullptr && editor->isTextInputActive() && editor->getKeyboardType() == juce::TextInputTarget::textKeyboard;
    const auto* textEditor = dynamic_cast<juce::TextEditor*> (focused);
    const bool isPassword = textEditor != nullptr && textEditor->getPasswordCharacter() != 0;
    return isForAnyText && ! isPassword ? editor : nullptr;
}
}

// Shows events to the input method before the toolkit sees them, and puts the text that it makes of them into the focused editor.
struct InputMethod::Bridge : private juce::Timer
{
    Bridge() { instance = this; startTimer (usualInterval); }

    // The connection with the input method ends with the program. To close it here would wait for the method, which may have ended as well.
    ~Bridge() override { instance = nullptr; }

    // Reads the next event, such as a key, for the toolkit, which calls this in place of the X function XNextEvent. If
    // the event is used to type a Chinese character or an é, the toolkit gets an empty one.
    int readEvent (::Display* connection, XEvent* event)
    {
        // The program has replaced XNextEvent twice. `formerFunction` is the first replacement. It reads an event, and
        // empties the event if the toolkit should ignore it: a key that is repeated by mistake, for instance.
        const int result = xNextEvent.formerFunction (connection, event);

        // If a key opens a text field, repeatLatestKey() types the key there, too. So the latest event is kept.
        latestEvent = *event;

        const bool isEmpty = event->type == 0;
        if (! isEmpty && isUsedForTyping (*event))
            *event = {};
        return result;
    }

    // Whether an event is used for typing, so that the toolkit must not see it. The input method makes Chinese
    // characters of keys, and the dead keys make signs such as é, of ' and e.
    bool isUsedForTyping (XEvent& event)
    {
        if (isFromUser (event))
            noteThatUserIsActive();

        // The event may tell that an input method has started or ended.
        updateConnection (event);

        // Keys are offered to the input method, if one runs, and to the dead keys, which need no input method.
        if (isKey (event))
            return offerKey (event);

        // Events that aren't keys may be messages of the input method, if one runs.
        return inputMethod != nullptr && doesInputMethodUse (event);
    }

    // Offers a key to the input method, which makes Chinese characters of keys, or else to the dead keys, which make
    // signs such as é, of ' and e. False: the toolkit should handle the key.
    bool offerKey (XEvent& event)
    {
        // The input method also needs to know of released keys.
        const bool isUsed = inputMethod != nullptr && offerToInputMethod (event);

        // The toolkit must see each released key, or it would believe that the user still holds it.
        if (event.type == keyRelease)
            return false;
        return isUsed || offerToDeadKeys (event);
    }

    static bool isKey (const XEvent& event) { return event.type == keyPress || event.type == keyRelease; }
    static bool isFromUser (const XEvent& event) { return event.type >= keyPress && event.type <= FocusOut; }    // keys, mouse and focus

    void noteThatUserIsActive() { lastUseTime = juce::Time::getMillisecondCounter(); setTimerInterval (usualInterval); }

    // Whether an event holds text from the input method. Such text comes as a key without a number.
    static bool isTextFromInputMethod (const XEvent& event) { return event.type == keyPress && event.xkey.keycode == 0; }

    // Connects with the input method when it answers, and looks for another one when it closes.
    void updateConnection (const XEvent& event)
    {
        if (inputMethod == nullptr && event.type == SelectionNotify && isAnswer (event.xselection))
            connect();
        if (isEndOfMethod (event))
            lookForMethodAgain();
    }

    bool isEndOfMethod (const XEvent& event) const { return event.type == DestroyNotify && event.xdestroywindow.window == askedMethodWindow; }
    bool isAnswer (const XSelectionEvent& event) const { return event.requestor == hiddenWindow && event.property != noProperty; }

    // Offers a key to the input method, which makes Chinese characters of the user's keys while he is in a text field.
    // True: the key was used, and the toolkit shouldn't handle it.
    bool offerToInputMethod (XEvent& event)
    {
        tellInputMethodAboutFocus();
        if (windowWithTextField == noWindow)
            return false;
        lastKeyTime = juce::Time::getMillisecondCounter();

        // A key that the input method uses presses no button. So a Return that follows at once mustn't be ignored.
        const bool isUsed = doesInputMethodUse (event);
        if (isUsed)
            acceptReturnAfter (event);

        // An event that the input method doesn't use may hold finished text, which the input method has sent.
        return isUsed || insertText (event);
    }

    // A second Return or Space that comes too soon is ignored, as the first one may have pressed a button. But a key
    // that only writes text presses no button, so the next Return or Space counts.
    static void acceptReturnAfter (const XEvent& event)
    {
        if (event.type == keyPress)
            WindowKeys::acceptNextCommand();
    }

    // Shows an event to the input method, which makes Chinese characters of the user's keys. Returns whether the input
    // method uses the event.
    bool doesInputMethodUse (XEvent& event)
    {
        // A key counts for the window in which the user types. noWindow stands for the window that the event names.
        const Window window = isKey (event) ? contextWindow : noWindow;

        // A key with the code 0 doesn't come from the user: the input method sends finished text that way.
        const bool isKeyOfUser = isKey (event) && event.xkey.keycode != 0;

        // Xlib, the library for X, may still wait for a key from a text field that has closed. It would take the first key
        // in the next field for that, and not pass it on. So if the first attempt to show this key has no effect, there
        // is a second one.
        const bool isFirstKey = isNewField && isKeyOfUser;
        if (isFirstKey)
            isNewField = false;
        const int attempts = isFirstKey ? 2 : 1;

        // XFilterEvent waits for the input method, which may hang.
        bool isUsed = false;
        callWithTimeLimit ([&]
        {
            for (int i = 0; i < attempts && ! isUsed; ++i)
                isUsed = XFilterEvent (&event, window) != 0;
        });
        return isUsed;
    }

    // The text in which the user types, which may also be a password. Null: he is in no text.
    static juce::TextInputTarget* findFocusedText()
    {
        auto* text = dynamic_cast<juce::TextInputTarget*> (juce::Component::getCurrentlyFocusedComponent());
        return text != nullptr && text->isTextInputActive() ? text : nullptr;
    }

    // Some signs take several keys: on some keyboards, ' and then e make é. Writes such a sign after its last key.
    // False: the key belongs to no such sign.
    bool offerToDeadKeys (const XEvent& event)
    {
        auto* text = findFocusedText();
        if (text == nullptr || isTextFromInputMethod (event))
            return false;
        juce::String finishedSign;
        if (! deadKeys.take (event, finishedSign))
            return false;

        // The key has pressed no button. So a Return that follows at once mustn't be ignored.
        acceptReturnAfter (event);
        if (finishedSign.isNotEmpty())
            text->insertTextAtCaret (finishedSign);
        return true;
    }

    // Has Xlib report the latest key again: it has opened a text field, and is now typed there. False: no key, text field or input method is there.
    bool repeatLatestKey()
    {
        const bool isInTextField = findEditorForInputMethod (juce::Component::getCurrentlyFocusedComponent()) != nullptr;
        if (latestEvent.type != keyPress || ! isInTextField || inputMethod == nullptr)
            return false;
        XPutBackEvent (display, &latestEvent);
        return true;
    }

    // Calls a function that waits for the input method. If the method doesn't answer, it is left alone for a minute.
    template <typename Function>
    void callWithTimeLimit (Function function)
    {
        if (answerLimit.call (function))
            return;
        forgetMethod();
        juce::Timer::callAfterDelay (pauseAfterSilence, [] { if (instance != nullptr) instance->lookForMethodAgain(); });
    }

    // The input method, which makes Chinese characters of the user's keys, has ended or doesn't answer. This forgets
    // the input method, and the "context" that it had for each window. The contexts aren't closed, because Xlib (the
    // library for X) would wait for the input method to close them.
    void forgetMethod()
    {
        inputMethod = nullptr;
        context = nullptr;
        contexts.clear();
        contextWindow = windowWithTextField = noWindow;
    }

    // Puts text from the input method into the focused editor. False: the event holds no text.
    bool insertText (XEvent& event)
    {
        if (! isTextFromInputMethod (event) || context == nullptr)
            return false;
        std::string text (256, 0);
        KeySym symbol = 0;
        Status status = 0;
        int length = Xutf8LookupString (context, &event.xkey, text.data(), static_cast<int> (text.size()), &symbol, &status);
        if (status == XBufferOverflow)
        {
            text.resize (static_cast<size_t> (length));
            length = Xutf8LookupString (context, &event.xkey, text.data(), static_cast<int> (text.size()), &symbol, &status);
        }
        if (status != XLookupChars && status != XLookupBoth)
            return false;
        if (auto* editor = findEditorForInputMethod (juce::Component::getCurrentlyFocusedComponent()))
            editor->insertTextAtCaret (juce::String::fromUTF8 (text.data(), length));
        return true;
    }

    // Called several times a second. The input method is a program that makes Chinese characters of the user's keys. If
    // none is connected yet, this looks for one. Otherwise, this tells the input method where the user types.
    void timerCallback() override
    {
        handleWaitingEvents();

        // The timer calls less often while the user does nothing.
        setTimerInterval (isUserAway() ? restingInterval : usualInterval);
        if (inputMethod == nullptr)
            return lookForMethod();
        tellInputMethodAboutFocus();

        // The place of the caret is told only when the user pauses. A message between two letters that he types quickly
        // could make them arrive in the wrong order.
        if (! isTyping())
            tellPlaceOfCaret();
    }

    void lookForMethodAgain() { askedMethodWindow = noWindow; }
    bool isUserAway() const { return juce::Time::getMillisecondCounter() - lastUseTime > awayAfter; }
    bool isTyping() const { return juce::Time::getMillisecondCounter() - lastKeyTime <= typingPause; }

    // Handles the events that Xlib has read while it waited for an answer. The toolkit itself would only handle them when the next event comes.
    void handleWaitingEvents()
    {
        if (XQLength (display) > 0)
            juce::LinuxEventLoopInternal::invokeEventLoopCallbackForFd (XConnectionNumber (display));
    }

    void setTimerInterval (int interval) { if (getTimerInterval() != interval) startTimer (interval); }

    juce::String getName (Atom atom) const { auto* text = XGetAtomName (display, atom); const juce::String name (text); XFree (text); return name; }

    // The name of the input method, "@im=fcitx" for instance: from the environment, else from the input method that has announced itself.
    juce::String findMethodName() const
    {
        const juce::String fromEnvironment (std::getenv ("XMODIFIERS"));
        if (fromEnvironment.contains ("@im="))
            return fromEnvironment;
        for (const Atom server : getWindowProperty (DefaultRootWindow (display), "XIM_SERVERS", XA_ATOM))
        {
            const bool isRunning = XGetSelectionOwner (display, server) != noWindow;
            const auto name = isRunning ? getName (server) : juce::String();     // "@server=fcitx"
            if (name.startsWith ("@server="))
                return "@im=" + name.fromFirstOccurrenceOf ("=", false, false);
        }
        return {};
    }

    // Looks for the desktop's input method once a second. Asks each new one whether it works, and the X server to report when it closes.
    void lookForMethod()
    {
        if (! canUserType() || ! isTimeToLook())
            return;
        lastLookTime = juce::Time::getMillisecondCounter();
        const Atom methodId = findMethodId();
        const Window methodWindow = XGetSelectionOwner (display, methodId);
        const bool isNewMethod = methodWindow != noWindow && methodWindow != askedMethodWindow;
        if (! isNewMethod)
            return;
        askedMethodWindow = methodWindow;
        requestReportWhenClosed (methodWindow);
        askWhetherItWorks (methodId);
    }

    static bool canUserType() { return juce::Component::getCurrentlyFocusedComponent() != nullptr; }
    bool isTimeToLook() const { return juce::Time::getMillisecondCounter() - lastLookTime >= lookInterval; }
    void requestReportWhenClosed (Window window) const { XSelectInput (display, window, StructureNotifyMask); }

    // The number under which the desktop knows its input method.
    Atom findMethodId() const
    {
        const auto name = findMethodName().fromFirstOccurrenceOf ("@im=", false, false);
        return XInternAtom (display, ("@server=" + name).toRawUTF8(), False);
    }

    // Asks the input method for its languages, only to see whether it answers: to connect with one that hangs would block the program.
    void askWhetherItWorks (Atom methodId) const
    {
        const Atom languages = XInternAtom (display, "LOCALES", False);
        XConvertSelection (display, methodId, languages, languages, hiddenWindow, CurrentTime);
    }

    // Connects with the input method, and asks Xlib to report when the method closes.
    void connect()
    {
        const ScopedUtf8Locale locale;
        XSetLocaleModifiers (findMethodName().toRawUTF8());
        callWithTimeLimit ([this] { inputMethod = XOpenIM (display, nullptr, nullptr, nullptr); });
        if (inputMethod == nullptr)
            return;
        static XIMCallback callWhenClosed { nullptr, methodEnded };
        callWithTimeLimit ([this] { XSetIMValues (inputMethod, XNDestroyCallback, &callWhenClosed, nullptr); });
    }

    // Called by Xlib, which has freed the input method and its contexts itself.
    static void methodEnded (XIM endedMethod, XPointer, XPointer)
    {
        if (instance != nullptr && instance->inputMethod == endedMethod)
            instance->forgetMethod();
    }

    // Tells the input method when the user enters or leaves a text field.
    void tellInputMethodAboutFocus()
    {
        const Window window = findWindowWithTextField();
        if (inputMethod == nullptr || window == windowWithTextField)
            return;
        windowWithTextField = window;
        if (window == noWindow)
            return callWithTimeLimit ([this] { leaveContext(); });
        isNewField = true;
        callWithTimeLimit ([&] { enterContext (window); });
        tellPlaceOfCaret();
    }

    // The window in which a text field has the focus, or noWindow.
    static Window findWindowWithTextField()
    {
        auto* focused = juce::Component::getCurrentlyFocusedComponent();
        const auto* peer = findEditorForInputMethod (focused) != nullptr ? focused->getPeer() : nullptr;
        return peer != nullptr ? getWindow (*peer) : noWindow;
    }

    void leaveContext() const { if (context != nullptr) XUnsetICFocus (context); }

    // Tells the input method that the user is in a text field of this window.
    void enterContext (Window window)
    {
        const bool isOpen = context != nullptr && contextWindow == window;
        if (! isOpen)
        {
            leaveContext();
            closeContextsOfClosedWindows();
            contextWindow = window;
            context = getContext (window);
            toldPlaceOfCaret = {};
        }
        if (context != nullptr)
            XSetICFocus (context);
    }

    void closeContextsOfClosedWindows()
    {
        std::erase_if (contexts, [] (const auto& entry)
        {
            const auto& [window, contextOfWindow] = entry;
            const bool isClosed = findPeer (window) == nullptr;
            if (isClosed && contextOfWindow != nullptr)
                XDestroyIC (contextOfWindow);
            return isClosed;
        });
    }

    // Each window has a context of its own, in which the input method remembers whether the user types Chinese there.
    XIC getContext (Window window)
    {
        if (contexts[window] == nullptr)
        {
            const ScopedUtf8Locale locale;
            contexts[window] = XCreateIC (inputMethod, XNInputStyle, XIMPreeditNothing | XIMStatusNothing,
                                          XNClientWindow, window, XNFocusWindow, window, nullptr);
        }
        return contexts[window];
    }

    // Tells the input method where the caret is, so that its list of Chinese characters opens there.
    void tellPlaceOfCaret()
    {
        const auto place = context != nullptr ? findCaret() : std::nullopt;
        if (! place.has_value() || place == toldPlaceOfCaret)
            return;
        toldPlaceOfCaret = *place;
        XPoint point { static_cast<short> (place->x), static_cast<short> (place->y) };
        auto* settings = XVaCreateNestedList (0, XNSpotLocation, &point, nullptr);
        if (settings == nullptr)
            return;
        callWithTimeLimit ([&] { XSetICValues (context, XNPreeditAttributes, settings, nullptr); });
        XFree (settings);
    }

    // Finds the lower end of the caret, in pixels of its window. There, the input method opens its list of Chinese
    // characters. The result is empty if no text field has the focus.
    static std::optional<juce::Point<int>> findCaret()
    {
        // As an editor, the focused component knows its caret. A peer is the toolkit's object for a window.
        auto* focused = juce::Component::getCurrentlyFocusedComponent();
        auto* editor = findEditorForInputMethod (focused);
        auto* peer = focused != nullptr ? focused->getPeer() : nullptr;
        if (editor == nullptr || peer == nullptr)
            return {};
        const auto caretInEditor = editor->getCaretRectangleForCharIndex (editor->getCaretPosition());
        const auto caretInWindow = peer->getComponent().getLocalArea (focused, caretInEditor);

        // The program's own units are larger than pixels by this factor.
        const auto lowerEnd = caretInWindow.getBottomLeft().toFloat();
        const auto scale = focused->getDesktopScaleFactor();
        return (lowerEnd * scale).roundToInt();
    }

    static constexpr juce::uint32 lookInterval = 1000, typingPause = 150, awayAfter = 2000;      // milliseconds
    static constexpr int usualInterval = 30, restingInterval = 250, pauseAfterSilence = 60'000;
    static inline Bridge* instance = nullptr;

    ::Display* const display = getDisplay();
    const Window hiddenWindow = XCreateSimpleWindow (display, DefaultRootWindow (display), 0, 0, 1, 1, 0, 0, 0);
    AnswerLimit answerLimit { hiddenWindow };
    DeadKeys deadKeys { hiddenWindow };
    XIM inputMethod = nullptr;
    XIC context = nullptr;
    std::map<Window, XIC> contexts;
    Window contextWindow = noWindow;                     // of the present context
    Window askedMethodWindow = noWindow;                 // the input method's own window, which was asked whether it is there
    Window windowWithTextField = noWindow;               // the input method was told that a text field in this window has the focus
    bool isNewField = false;                             // no key has come since
    XEvent latestEvent {};
    juce::Point<int> toldPlaceOfCaret;
    juce::uint32 lastLookTime = 0, lastKeyTime = 0, lastUseTime = 0;

    Replaced<juce::X11Symbols::XNextEvent> xNextEvent { juce::X11Symbols::getInstance()->xNextEvent,
        [] (::Display* connection, XEvent* event) { return instance->readEvent (connection, event); } };
};

InputMethod::InputMethod() : bridge (std::make_unique<Bridge>()) {}
InputMethod::~InputMethod() = default;

bool InputMethod::isConnected() const { return bridge->inputMethod != nullptr; }
bool InputMethod::offerLatestKey() { return Bridge::instance != nullptr && Bridge::instance->repeatLatestKey(); }

}
