// Lets signals and later turns of the event loop call functions of an object, and pages run scripts.
#pragma once

#include <type_traits>

#include <webkit2/webkit2.h>

namespace browser_host
{
template <auto function, typename = decltype (function)> struct SignalHandler;
template <auto memberFunction, typename Owner, typename Result, typename... Arguments>
struct SignalHandler<memberFunction, Result (Owner::*) (Arguments...)>
{
    // GTK calls this for a signal. Calls a member function of the listener, which can return true so that nobody else hears of the signal.
    static gboolean handle (gpointer /*sender*/, Arguments... arguments, gpointer listener)
    {
        auto* object = static_cast<Owner*> (listener);
        if constexpr (std::is_same_v<Result, bool>)
            return (object->*memberFunction) (arguments...);
        (object->*memberFunction) (arguments...);
        return FALSE;
    }
};

// Has a signal call a member function: connect<&Browser::loadChanged> (webView, "load-changed", this). True: nobody else hears of the signal.
template <auto function, typename Owner> void connect (gpointer sender, const char* signal, Owner* owner)
{
    g_signal_connect (sender, signal, G_CALLBACK (SignalHandler<function>::handle), owner);
}

// Has each page run a script when it loads. The page can't reach the scripts of another "world".
inline void runInEachPage (WebKitWebView* view, const char* source, const char* world)
{
    auto* script = webkit_user_script_new_for_world (source, WEBKIT_USER_CONTENT_INJECT_TOP_FRAME, WEBKIT_USER_SCRIPT_INJECT_AT_DOCUMENT_START,
                                                     world, nullptr, nullptr);
    webkit_user_content_manager_add_script (webkit_web_view_get_user_content_manager (view), script);
    webkit_user_script_unref (script);
}

// Calls a member function of `owner` as soon as the event loop has nothing else to do.
template <auto function, typename Owner> void callLater (Owner* owner)
{
    g_idle_add ([] (gpointer self) -> gboolean
    {
        (static_cast<Owner*> (self)->*function)();
        return G_SOURCE_REMOVE;
    }, owner);
}
}
