// Lives in the process that runs the pages: gives each of them the object qzClient, which serves the program's own pages
// only, frame by frame.
#include <webkit2/webkit-web-extension.h>

#include <charconv>
#include <cmath>
#include <map>
#include <memory>
#include <string>

#include "browser_host/Addresses.h"
#include "browser_host/KeptTexts.h"
#include "browser_host/PageFunctions.h"

namespace
{
using host::Answer;

std::map<std::string, std::string> told;                 // by the program, with the names that Browser::obey gives
std::string keptTexts;                                   // the file of the texts that pages keep
std::unique_ptr<host::TrustedPlaces> places;
WebKitWebExtension* extension = nullptr;

template <typename Value> struct Unref { void operator() (Value* value) const { g_object_unref (value); } };
using ScriptValue = std::unique_ptr<JSCValue, Unref<JSCValue>>;

std::string taken (char* text)
{
    std::string result (text != nullptr ? text : "");
    g_free (text);
    return result;
}

// The value at a path of the user information, read by the page's own JSON reader.
ScriptValue readUserInfo (JSCContext* context, std::initializer_list<const char*> path)
{
    if (told["userInfo"].empty())
        return nullptr;
    ScriptValue value (jsc_value_new_from_json (context, told["userInfo"].c_str()));
    for (const auto* name : path)
    {
        if (value == nullptr || ! jsc_value_is_object (value.get()))
            break;
        value.reset (jsc_value_object_get_property (value.get(), name));
    }
    jsc_context_clear_exception (context);
    return value != nullptr && ! jsc_value_is_undefined (value.get()) && ! jsc_value_is_null (value.get()) ? std::move (value) : nullptr;
}

std::string userText (JSCContext* context, const char* group, const char* name)
{
    const auto value = readUserInfo (context, { group, name });
    return value != nullptr ? taken (jsc_value_to_string (value.get())) : std::string();
}

// ";" ends an argument, "@" an element of a list.
std::string withEscaped (std::string_view signs, const std::string& text)
{
    std::string result;
    for (const char c : text)
    {
        if (signs.find (c) != std::string_view::npos)
            result += '\\';
        result += c;
    }
    return result;
}

std::string textOf (JSCValue* value)
{
    if (jsc_value_is_boolean (value))
        return jsc_value_to_boolean (value) ? "1" : "0";
    if (jsc_value_is_number (value))
    {
        const double number = jsc_value_to_double (value);
        char text[400];
        const bool whole = std::isfinite (number) && std::floor (number) == number && std::abs (number) < 9007199254740992.0;    // 2^53
        // With a point, in any country.
        return { text, std::to_chars (text, std::end (text), number, std::chars_format::fixed, whole ? 0 : 4).ptr };
    }
    return jsc_value_is_string (value) ? taken (jsc_value_to_string (value)) : std::string();
}

std::string argumentOf (JSCValue* value)
{
    if (! jsc_value_is_array (value))
        return withEscaped (";\\", textOf (value));

    std::string list;
    const ScriptValue length (jsc_value_object_get_property (value, "length"));
    for (unsigned i = 0, count = static_cast<unsigned> (jsc_value_to_int32 (length.get())), used = 0; i < count; ++i)
        if (const ScriptValue element (jsc_value_object_get_property_at_index (value, i)); jsc_value_is_string (element.get()))
            list += (used++ > 0 ? "@" : "") + withEscaped (";\\@", taken (jsc_value_to_string (element.get())));
    return list;
}

// One function of qzClient in one document. Whether it may be called depends on that document alone: a page can hold the function while
// another comes into the frame.
struct Call
{
    const host::PageFunction* function;
    guint64 page;
    bool allowed;
};

std::string answerText (const std::string& name, JSCContext* context, GPtrArray* arguments)
{
    const auto argument = [&] (guint i) { return taken (jsc_value_to_string (static_cast<JSCValue*> (arguments->pdata[i]))); };
    const auto count = arguments->len;
    constexpr const char* messageKey = "qz_MessageInfo";

    if (name == "getUserInfo")    return told["userInfo"];
    if (name == "getMyStocks")    return told["myStocks"];
    if (name == "getUserEvent")   return told["userEvent"];
    if (name == "getLoginDetail") return userText (context, "login_detail", "detail");
    if (name == "getToken")       return userText (context, "user", "token");
    if (name == "getUserId")      return userText (context, "user", "userId");
    if (name == "getDistinctId")  return userText (context, "user", "distinctId");
    if (name == "getDeviceId")    return userText (context, "product", "macAddr");
    if (name == "getProductName") return userText (context, "product", "productName");
    if (name == "getAppVersion")  return userText (context, "product", "version");
    if (name == "getBrowserInfoWithUser" && count == 1)
        return host::findKeptText (keptTexts, argument (0), messageKey);
    if (name == "getTextWithKey" && count == 2)
        return host::findKeptText (keptTexts, argument (0), argument (1));

    const auto keep = [] (const std::string& user, const std::string& key, const std::string& text)
    {
        if (! user.empty() && ! key.empty() && ! text.empty() && ! host::keepText (keptTexts, user, key, text))
            g_warning ("A text of a page was not kept");
    };
    if (name == "saveBrowserInfoWithUser" && count == 2)
        keep (argument (0), messageKey, argument (1));
    if (name == "addTextWithKey" && count == 3)
        keep (argument (0), argument (1), argument (2));
    return {};
}

bool answerTruth (const std::string& name, JSCContext* context, GPtrArray* arguments)
{
    if (name == "isLogin")
    {
        const auto visitor = readUserInfo (context, { "user", "isVisitor" });
        return visitor != nullptr && ! jsc_value_to_boolean (visitor.get());
    }
    // inMyStock
    const auto code = arguments->len == 1 ? taken (jsc_value_to_string (static_cast<JSCValue*> (arguments->pdata[0]))) : std::string();
    return ! code.empty() && told["myStocks"].find (code) != std::string::npos;
}

bool forward (const Call& call, GPtrArray* arguments)
{
    auto* page = webkit_web_extension_get_page (extension, call.page);
    if (page == nullptr)
        return false;
    std::string text;
    for (guint i = 0; i < arguments->len; ++i)
        text += argumentOf (static_cast<JSCValue*> (arguments->pdata[i])) + ";";
    webkit_web_page_send_message_to_view (page,
        webkit_user_message_new (host::callMessage, g_variant_new ("(ss)", call.function->name, text.c_str())),
        nullptr, nullptr, nullptr);
    return true;
}

JSCValue* run (GPtrArray* arguments, gpointer pointer)
{
    const auto& call = *static_cast<Call*> (pointer);
    auto* context = jsc_context_get_current();
    switch (call.function->answer)
    {
        case Answer::text:    return jsc_value_new_string (context, call.allowed ? answerText (call.function->name, context, arguments).c_str() : "");
        case Answer::truth:   return jsc_value_new_boolean (context, call.allowed && answerTruth (call.function->name, context, arguments));
        case Answer::program: return jsc_value_new_boolean (context, call.allowed && forward (call, arguments));
        case Answer::number:                             // getChannel
        {
            const auto channel = call.allowed ? readUserInfo (context, { "product", "channel" }) : nullptr;
            return jsc_value_new_number (context, channel != nullptr ? jsc_value_to_double (channel.get()) : 0.0);
        }
    }
    return jsc_value_new_undefined (context);
}

void windowCleared (WebKitScriptWorld* world, WebKitWebPage* page, WebKitFrame* frame, gpointer)
{
    const std::unique_ptr<JSCContext, Unref<JSCContext>> context (webkit_frame_get_js_context_for_script_world (frame, world));
    const ScriptValue address (jsc_context_evaluate (context.get(), "location.href", -1));     // the frame may already name the page that comes next
    const bool trusted = places->isTrusted (taken (jsc_value_to_string (address.get())));
    const ScriptValue object (jsc_value_new_object (context.get(), nullptr, nullptr));
    for (const auto& function : host::pageFunctions)
    {
        auto* call = new Call { &function, webkit_web_page_get_id (page), trusted };       // the script engine deletes it
        const auto release = [] (gpointer pointer) { delete static_cast<Call*> (pointer); };
        const ScriptValue value (jsc_value_new_function_variadic (context.get(), function.name, G_CALLBACK (run), call, release, JSC_TYPE_VALUE));
        jsc_value_object_set_property (object.get(), function.name, value.get());
    }
    jsc_context_set_value (context.get(), "qzClient", object.get());
    // Pages may call it, nothing comes of it.
    const ScriptValue registration (jsc_context_evaluate (context.get(), "RegisterFunc = () => true", -1));
}

bool canType (WebKitWebPage* page)
{
    constexpr const char* script = "(e => !! e && (e.isContentEditable"
                                   " || ['INPUT', 'TEXTAREA', 'SELECT', 'IFRAME'].includes (e.tagName))) (document.activeElement)";
    G_GNUC_BEGIN_IGNORE_DEPRECATIONS                     // nothing else leads from a page to its frame
    const std::unique_ptr<JSCContext, Unref<JSCContext>> context (webkit_frame_get_js_context (webkit_web_page_get_main_frame (page)));
    G_GNUC_END_IGNORE_DEPRECATIONS
    const ScriptValue answer (jsc_context_evaluate (context.get(), script, -1));
    return jsc_value_to_boolean (answer.get());
}

gboolean messageArrived (WebKitWebPage* page, WebKitUserMessage* message, gpointer)
{
    if (std::strcmp (webkit_user_message_get_name (message), host::typingMessage) == 0)
    {
        webkit_user_message_send_reply (message, webkit_user_message_new (host::typingMessage, g_variant_new_boolean (canType (page))));
        return TRUE;
    }
    if (std::strcmp (webkit_user_message_get_name (message), host::dataMessage) != 0)
        return FALSE;
    const char *name, *value;
    g_variant_get (webkit_user_message_get_parameters (message), "(&s&s)", &name, &value);
    told[name] = value;
    return TRUE;
}

void pageCreated (WebKitWebExtension*, WebKitWebPage* page, gpointer)
{
    g_signal_connect (page, "user-message-received", G_CALLBACK (messageArrived), nullptr);
}
}

extern "C" G_MODULE_EXPORT void webkit_web_extension_initialize_with_user_data (WebKitWebExtension* itsExtension, GVariant* start)
{
    const char *hosts, *folder, *file, *name, *value;
    GVariantIter* data;
    g_variant_get (start, "(&s&s&sa{ss})", &hosts, &folder, &file, &data);
    while (g_variant_iter_next (data, "{&s&s}", &name, &value))
        told[name] = value;
    g_variant_iter_free (data);
    extension = itsExtension;
    keptTexts = file;
    places = std::make_unique<host::TrustedPlaces> (hosts, folder);

    g_signal_connect (webkit_script_world_get_default(), "window-object-cleared", G_CALLBACK (windowCleared), nullptr);
    g_signal_connect (extension, "page-created", G_CALLBACK (pageCreated), nullptr);
}
