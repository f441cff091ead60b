#include "browser_host/PageKeys.h"

#include "browser_host/PageFunctions.h"

namespace browser_host
{
// This process shows a web page for the main program. When the user presses a key in the page, a PageKeys object offers
// the key to the page. If the page has no use for the key, the main program may get it.
PageKeys::PageKeys (WebKitWebView* view, GtkWidget* windowOfPage, MainProgram& program)
    : webView (view), pageWindow (windowOfPage), mainProgram (program)
{
    // The toolkit gives each key to the window around the page. keyPressed() then offers the key to the page.
    connect<&PageKeys::keyPressed> (pageWindow, "key-press-event", this);

    // A click may lead to a field where the user can type. The main program is told whether it does.
    connect<&PageKeys::mouseReleased> (webView, "button-release-event", this);
}

// Offers a key to the page, and then to the program. False: neither has used it, and a dialog is open, which gets it then.
bool PageKeys::keyPressed (GdkEventKey* key)
{
    const bool isUsed = (mayPageGet (*key) && offerToPage (*key)) || useOutsidePage (*key);
    return isUsed || ! isDialogOpen();
}

// Escape always leads back from a page that hangs or isn't the main program's own. Such a page doesn't get the key.
bool PageKeys::mayPageGet (const GdkEventKey& key) const
{
    return key.keyval != GDK_KEY_Escape || (! isForeignPageOnShow() && webkit_web_view_get_is_web_process_responsive (webView));
}

// Offers a key that the user has pressed to the web page. False: the page has no use for it.
bool PageKeys::offerToPage (GdkEventKey& key)
{
    bool isTaken = gtk_window_propagate_key_event (GTK_WINDOW (pageWindow), &key);

    // WebKit, which shows the page, sometimes misses a key that was just pressed. So the page gets a second offer.
    if (! isTaken && isNewKeyPress (key))
        isTaken = gtk_window_propagate_key_event (GTK_WINDOW (pageWindow), &key);

    // WebKit takes a key before it knows whether the page uses it. If the page doesn't, WebKit sends the same key to
    // this function again. By the time noted here, isNewKeyPress() then knows that the page needs no second offer.
    if (isTaken)
        lastTakenKeyTime = key.time;
    return isTaken;
}

// Whether the user has just pressed this key. Otherwise, WebKit gives it back because the page didn't use it.
bool PageKeys::isNewKeyPress (const GdkEventKey& key) const
{
    const auto millisecondsSinceLastKey = static_cast<gint32> (key.time - lastTakenKeyTime);
    return key.time != GDK_CURRENT_TIME && millisecondsSinceLastKey > 0;
}

// The main program gets some of the keys that a web page has no use for. This is the number by which it knows such a
// key. 0: the main program has no use for the key either.
static guint32 numberForMainProgram (const GdkEventKey& key)
{
    // Letters and digits have the number of their ASCII character, which is below 128.
    const auto character = gdk_keyval_to_unicode (key.keyval);
    const bool isLetterOrDigit = character < 128 && g_ascii_isalnum (static_cast<char> (character));
    if (isLetterOrDigit)
        return character;
    const bool isUsed = key.keyval == GDK_KEY_F1 || key.keyval == GDK_KEY_F2 || key.keyval == GDK_KEY_F5;
    return isUsed ? key.keyval : 0;
}

// Uses a key that the page has no use for: Escape goes back, Control+Z undoes what the user has typed (with Shift, it
// brings this back), and the main program gets letters, digits and some others. False: the key has no use here either.
bool PageKeys::useOutsidePage (const GdkEventKey& key)
{
    const bool isControlDown = (key.state & GDK_CONTROL_MASK) != 0;
    const bool isShiftDown = (key.state & GDK_SHIFT_MASK) != 0;
    const bool isAltDown = (key.state & GDK_MOD1_MASK) != 0;

    // 0: the main program has no use for the key.
    const auto number = numberForMainProgram (key);
    if (key.keyval == GDK_KEY_Escape)
        goBack();
    else if (isControlDown && gdk_keyval_to_lower (key.keyval) == GDK_KEY_z)
        webkit_web_view_execute_editing_command (webView, isShiftDown ? WEBKIT_EDITING_COMMAND_REDO : WEBKIT_EDITING_COMMAND_UNDO);
    else if (number != 0 && ! isControlDown && ! isAltDown)
        mainProgram.tell ("qzKey=" + std::to_string (number));
    else
        return false;
    return true;
}

// Asks the web page whether the user can type where he has clicked, and tells the main program. If he can, the main
// program gives the keyboard to the page.
void PageKeys::reportWhetherUserCanType()
{
    const auto pageAnswered = [] (GObject* view, GAsyncResult* result, gpointer self)
    {
        // There is no answer if the page has crashed, for example.
        auto* answer = webkit_web_view_send_message_to_page_finish (WEBKIT_WEB_VIEW (view), result, nullptr);
        if (answer == nullptr)
            return;
        const bool canUserType = g_variant_get_boolean (webkit_user_message_get_parameters (answer));
        static_cast<PageKeys*> (self)->mainProgram.tell (canUserType ? "qzTyping" : "qzClicked");
        g_object_unref (answer);
    };

    // Sends the question to the process that runs the page, where canUserType() answers. To run a script in the page
    // would be simpler, but then WebKit wouldn't let this click open a full-screen video any more.
    webkit_web_view_send_message_to_page (webView, webkit_user_message_new (typingMessage, nullptr), nullptr, pageAnswered, this);
}

// Presses and releases a key in the web page, although the main program has the keyboard. `modifiers` tells whether
// Shift is held down.
void PageKeys::pressKey (unsigned keyValue, unsigned modifiers)
{
    // Tab leads to the next link. Pages mark this link only while they have the keyboard focus.
    if (keyValue == GDK_KEY_Tab)
        pretendFocus (true);

    // WebKit, which shows the page, sometimes misses a key. Then the key is pressed once more.
    if (! sendKeyToPage (GDK_KEY_PRESS, keyValue, modifiers))
        sendKeyToPage (GDK_KEY_PRESS, keyValue, modifiers);
    sendKeyToPage (GDK_KEY_RELEASE, keyValue, modifiers);
}

// The number by which the keyboard knows a key. 0: it has no such key.
static guint16 findKeyCode (GdkKeymap* keyboard, unsigned keyValue)
{
    GdkKeymapKey* keys = nullptr;
    int keyCount = 0;
    gdk_keymap_get_entries_for_keyval (keyboard, keyValue, &keys, &keyCount);
    const auto code = keyCount > 0 ? keys[0].keycode : 0;
    g_free (keys);
    return static_cast<guint16> (code);
}

// Presses or releases a key in the web page, as if the user did it on the keyboard. False: the page doesn't accept it.
bool PageKeys::sendKeyToPage (GdkEventType type, unsigned keyValue, unsigned modifiers)
{
    // A key has two numbers: `keyValue` says what it means, such as Tab, and `keyCode` which key of the keyboard it is.
    auto* display = gtk_widget_get_display (pageWindow);
    const auto keyCode = findKeyCode (gdk_keymap_get_for_display (display), keyValue);

    // The keyboard has no such key.
    if (keyCode == 0)
        return false;

    // Makes the same event as a real key. It holds a reference to the window, which gdk_event_free() releases.
    auto* event = gdk_event_new (type);
    g_set_object (&event->key.window, gtk_widget_get_window (GTK_WIDGET (webView)));
    event->key.keyval = keyValue;
    event->key.state = modifiers;
    event->key.hardware_keycode = keyCode;
    event->key.time = GDK_CURRENT_TIME;
    gdk_event_set_device (event, gdk_seat_get_keyboard (gdk_display_get_default_seat (display)));
    const bool isAccepted = gtk_widget_event (GTK_WIDGET (webView), event);
    gdk_event_free (event);
    return isAccepted;
}

// The main program can press Tab in a web page that doesn't have the keyboard focus. Tab leads to a link, but the page
// marks this link only while it has the focus. So this makes the page believe that it has got it, or lost it again.
void PageKeys::pretendFocus (bool hasFocus)
{
    // The page really has the focus, so there is nothing to pretend.
    if (gtk_window_has_toplevel_focus (GTK_WINDOW (pageWindow)))
        return;
    auto* event = gdk_event_new (GDK_FOCUS_CHANGE);

    // gdk_event_free() releases the window of the event. So the event gets a reference of its own to it.
    g_set_object (&event->focus_change.window, gtk_widget_get_window (GTK_WIDGET (webView)));
    event->focus_change.in = hasFocus;
    gtk_widget_send_focus_change (GTK_WIDGET (webView), event);
    gdk_event_free (event);
}
}
