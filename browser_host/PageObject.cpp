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
using browser_host::Answer;

std::map<std::string, std::string> programData;          // what the program lets its pages know, with the names that Browser::obey gives
std::string keptTextsFile;                               // where pages keep texts beyond their life
std::unique_ptr<browser_host::TrustedPlaces> trustedPlaces;
WebKitWebExtension* extension = nullptr;

template <typename Value> struct Unref { void operator() (Value* value) const { g_object_unref (value); } };
using ScriptValue = std::unique_ptr<JSCValue, Unref<JSCValue>>;

// For texts that the script engine hands over to their receiver.
std::string copyAndFree (char* text)
{
    std::string result (text != nullptr ? text : "");
    g_free (text);
    return result;
}

// A value of the user information, which is JSON: { "user", "token" } leads to the member "token" of the member "user". Null: there is none.
ScriptValue readUserInfo (JSCContext* context, std::initializer_list<const char*> path)
{
    if (programData["userInfo"].empty())
        return nullptr;
    ScriptValue value (jsc_value_new_from_json (context, programData["userInfo"].c_str()));
    for (const auto* name : path)
    {
        if (value == nullptr || ! jsc_value_is_object (value.get()))
            break;
        value.reset (jsc_value_object_get_property (value.get(), name));
    }
    jsc_context_clear_exception (context);
    const bool isThere = value != nullptr && ! jsc_value_is_undefined (value.get()) && ! jsc_value_is_null (value.get());
    return isThere ? std::move (value) : nullptr;
}

std::string userText (JSCContext* context, const char* group, const char* name)
{
    const auto value = readUserInfo (context, { group, name });
    return value != nullptr ? copyAndFree (jsc_value_to_string (value.get())) : std::string();
}

// With a backslash before each of these signs.
std::string escapeSigns (std::string_view signs, const std::string& text)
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

// True and false are "1" and "0". Numbers that aren't whole have four decimals.
std::string textOf (JSCValue* value)
{
    if (jsc_value_is_boolean (value))
        return jsc_value_to_boolean (value) ? "1" : "0";
    if (jsc_value_is_number (value))
    {
        const double number = jsc_value_to_double (value);
        constexpr double largestExact = 9007199254740992.0;                      // 2^53: from there on, not every whole number can be had
        const bool isWhole = std::isfinite (number) && std::floor (number) == number && std::abs (number) < largestExact;
        char text[400];
        const auto end = std::to_chars (text, std::end (text), number, std::chars_format::fixed, isWhole ? 0 : 4).ptr;
        return { text, end };
    }
    return jsc_value_is_string (value) ? copyAndFree (jsc_value_to_string (value)) : std::string();
}

// The program gets all arguments of a call in one text: ";" ends an argument, and "@" divides the elements of a list.
std::string argumentOf (JSCValue* value)
{
    if (! jsc_value_is_array (value))
        return escapeSigns (";\\", textOf (value));

    std::string list;
    bool isFirst = true;
    const ScriptValue length (jsc_value_object_get_property (value, "length"));
    const auto count = static_cast<unsigned> (jsc_value_to_int32 (length.get()));
    for (unsigned i = 0; i < count; ++i)
    {
        const ScriptValue element (jsc_value_object_get_property_at_index (value, i));
        if (! jsc_value_is_string (element.get()))
            continue;
        if (! isFirst)
            list += "@";
        isFirst = false;
        list += escapeSigns (";\\@", copyAndFree (jsc_value_to_string (element.get())));
    }
    return list;
}

// One function of qzClient in one document. Whether it may be called depends on that document alone: a page can hold the function while
// another comes into the frame.
struct Call
{
    const browser_host::PageFunction* function;
    guint64 page;
    bool allowed;
};

// What a function of qzClient answers whose answer is a text. Some of them keep a text for the page, or find it again.
std::string answerText (const std::string& name, JSCContext* context, GPtrArray* arguments)
{
    const auto argument = [&] (guint i) { return copyAndFree (jsc_value_to_string (static_cast<JSCValue*> (arguments->pdata[i]))); };
    const auto count = arguments->len;
    constexpr const char* messageKey = "qz_MessageInfo";

    if (name == "getUserInfo")    return programData["userInfo"];
    if (name == "getMyStocks")    return programData["myStocks"];
    if (name == "getUserEvent")   return programData["userEvent"];
    if (name == "getLoginDetail") return userText (context, "login_detail", "detail");
    if (name == "getToken")       return userText (context, "user", "token");
    if (name == "getUserId")      return userText (context, "user", "userId");
    if (name == "getDistinctId")  return userText (context, "user", "distinctId");
    if (name == "getDeviceId")    return userText (context, "product", "macAddr");
    if (name == "getProductName") return userText (context, "product", "productName");
    if (name == "getAppVersion")  return userText (context, "product", "version");
    if (name == "getBrowserInfoWithUser" && count == 1)
        return browser_host::findKeptText (keptTextsFile, argument (0), messageKey);
    if (name == "getTextWithKey" && count == 2)
        return browser_host::findKeptText (keptTextsFile, argument (0), argument (1));

    const auto keep = [] (const std::string& user, const std::string& key, const std::string& text)
    {
        if (! user.empty() && ! key.empty() && ! text.empty() && ! browser_host::keepText (keptTextsFile, user, key, text))
            g_warning ("A text of a page was not kept");
    };
    if (name == "saveBrowserInfoWithUser" && count == 2)
        keep (argument (0), messageKey, argument (1));
    if (name == "addTextWithKey" && count == 3)
        keep (argument (0), argument (1), argument (2));
    return {};
}

// The answer of isLogin, whether the user has signed in, or of inMyStock, whether a share is in his watch list.
bool answerTruth (const std::string& name, JSCContext* context, GPtrArray* arguments)
{
    if (name == "isLogin")
    {
        const auto visitor = readUserInfo (context, { "user", "isVisitor" });
        return visitor != nullptr && ! jsc_value_to_boolean (visitor.get());
    }
    const auto code = arguments->len == 1 ? copyAndFree (jsc_value_to_string (static_cast<JSCValue*> (arguments->pdata[0]))) : std::string();
    const auto& codesOfWatchList = programData["myStocks"];                      // one text
    return ! code.empty() && codesOfWatchList.find (code) != std::string::npos;
}

// False: the page has gone.
bool sendToProgram (const Call& call, GPtrArray* arguments)
{
    auto* page = webkit_web_extension_get_page (extension, call.page);
    if (page == nullptr)
        return false;
    std::string text;
    for (guint i = 0; i < arguments->len; ++i)
        text += argumentOf (static_cast<JSCValue*> (arguments->pdata[i])) + ";";
    webkit_web_page_send_message_to_view (page,
        webkit_user_message_new (browser_host::callMessage, g_variant_new ("(ss)", call.function->name, text.c_str())),
        nullptr, nullptr, nullptr);
    return true;
}

// A page calls a function of the object qzClient. Only the program's own pages get an answer.
JSCValue* run (GPtrArray* arguments, gpointer pointer)
{
    const auto& call = *static_cast<Call*> (pointer);
    auto* context = jsc_context_get_current();
    switch (call.function->answer)
    {
        case Answer::text:    return jsc_value_new_string (context, call.allowed ? answerText (call.function->name, context, arguments).c_str() : "");
        case Answer::truth:   return jsc_value_new_boolean (context, call.allowed && answerTruth (call.function->name, context, arguments));
        case Answer::program: return jsc_value_new_boolean (context, call.allowed && sendToProgram (call, arguments));
        case Answer::number:                             // getChannel
        {
            const auto channel = call.allowed ? readUserInfo (context, { "product", "channel" }) : nullptr;
            return jsc_value_new_number (context, channel != nullptr ? jsc_value_to_double (channel.get()) : 0.0);
        }
    }
    return jsc_value_new_undefined (context);
}

// Each new document gets the object qzClient before its own scripts run.
void windowCleared (WebKitScriptWorld* world, WebKitWebPage* page, WebKitFrame* frame, gpointer)
{
    const std::unique_ptr<JSCContext, Unref<JSCContext>> context (webkit_frame_get_js_context_for_script_world (frame, world));
    const ScriptValue address (jsc_context_evaluate (context.get(), "location.href", -1));     // the frame may already name the page that comes next
    const bool trusted = trustedPlaces->isTrusted (copyAndFree (jsc_value_to_string (address.get())));
    const ScriptValue object (jsc_value_new_object (context.get(), nullptr, nullptr));
    for (const auto& function : browser_host::pageFunctions)
    {
        auto* call = new Call { &function, webkit_web_page_get_id (page), trusted };       // the script engine deletes it
        const auto release = [] (gpointer pointer) { delete static_cast<Call*> (pointer); };
        const ScriptValue value (jsc_value_new_function_variadic (context.get(), function.name, G_CALLBACK (run), call, release, JSC_TYPE_VALUE));
        jsc_value_object_set_property (object.get(), function.name, value.get());
    }
    jsc_context_set_value (context.get(), "qzClient", object.get());
    // Pages may call this function, too. Nothing comes of it.
    const ScriptValue registration (jsc_context_evaluate (context.get(), "RegisterFunc = () => true", -1));
}

// Whether the cursor is in a field of the page, or in a frame, which may have one.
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

// The host asks whether one can type in the page, or has new data of the program.
gboolean messageArrived (WebKitWebPage* page, WebKitUserMessage* message, gpointer)
{
    if (std::strcmp (webkit_user_message_get_name (message), browser_host::typingMessage) == 0)
    {
        webkit_user_message_send_reply (message, webkit_user_message_new (browser_host::typingMessage, g_variant_new_boolean (canType (page))));
        return TRUE;
    }
    if (std::strcmp (webkit_user_message_get_name (message), browser_host::dataMessage) != 0)
        return FALSE;
    const char *name, *value;
    g_variant_get (webkit_user_message_get_parameters (message), "(&s&s)", &name, &value);
    programData[name] = value;
    return TRUE;
}

void pageCreated (WebKitWebExtension*, WebKitWebPage* page, gpointer)
{
    g_signal_connect (page, "user-message-received", G_CALLBACK (messageArrived), nullptr);
}
}

// The engine calls this once in each process that runs pages. `start` comes from Browser::pageProcessStarts.
extern "C" G_MODULE_EXPORT void webkit_web_extension_initialize_with_user_data (WebKitWebExtension* itsExtension, GVariant* start)
{
    const char *hosts, *folder, *file, *name, *value;
    GVariantIter* data;
    g_variant_get (start, "(&s&s&sa{ss})", &hosts, &folder, &file, &data);
    while (g_variant_iter_next (data, "{&s&s}", &name, &value))
        programData[name] = value;
    g_variant_iter_free (data);
    extension = itsExtension;
    keptTextsFile = file;
    trustedPlaces = std::make_unique<browser_host::TrustedPlaces> (hosts, folder);

    g_signal_connect (webkit_script_world_get_default(), "window-object-cleared", G_CALLBACK (windowCleared), nullptr);
    g_signal_connect (extension, "page-created", G_CALLBACK (pageCreated), nullptr);
}
