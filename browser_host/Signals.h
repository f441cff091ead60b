// Lets signals and later turns of the event loop call functions of an object.
#pragma once

#include <type_traits>

#include <glib-object.h>

namespace browser_host
{
// The function that GTK calls for a signal. It hands over to a member function of `owner`, without the object that has sent the signal.
template <auto function, typename = decltype (function)> struct SignalHandler;
template <auto function, typename Owner, typename Result, typename... Arguments>
struct SignalHandler<function, Result (Owner::*) (Arguments...)>
{
    static gboolean handle (gpointer, Arguments... arguments, gpointer owner)
    {
        auto& object = *static_cast<Owner*> (owner);
        if constexpr (std::is_same_v<Result, bool>)
            return (object.*function) (arguments...);
        (object.*function) (arguments...);
        return FALSE;                                    // others hear of the signal, too
    }
};

// Has a signal call a member function: connect<&Browser::loadChanged> (webView, "load-changed", this). True: nobody else hears of the signal.
template <auto function, typename Owner> void connect (gpointer sender, const char* signal, Owner* owner)
{
    g_signal_connect (sender, signal, G_CALLBACK (SignalHandler<function>::handle), owner);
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
