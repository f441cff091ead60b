// Lives in the process that runs the pages: gives each of them the object qzClient, which serves the main program's own pages only, frame by frame.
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

std::map<std::string, std::string> mainProgramData;      // what the main program lets its pages know, with the names that handleMessage gives
std::string keptTextsFile;                               // where pages keep texts beyond their life
std::unique_ptr<browser_host::TrustedPages> trustedPages;
WebKitWebExtension* extension = nullptr;

template <typename Value> struct Unref { void operator() (Value* value) const { g_object_unref (value); } };
using ScriptContext = std::unique_ptr<JSCContext, Unref<JSCContext>>;
using ScriptValue = std::unique_ptr<JSCValue, Unref<JSCValue>>;

// The text of a JavaScript value.
std::string toText (JSCValue* value)
{
    char* text = jsc_value_to_string (value);
    std::string result (text != nullptr ? text : "");
    g_free (text);
    return result;
}

// Finds a member of a JavaScript object. Null: the value is no object, or has no such member.
ScriptValue findMember (const ScriptValue& object, const char* name)
{
    if (object == nullptr || ! jsc_value_is_object (object.get()))
        return nullptr;
    ScriptValue member (jsc_value_object_get_property (object.get(), name));
    const bool isThere = member != nullptr && ! jsc_value_is_undefined (member.get()) && ! jsc_value_is_null (member.get());
    return isThere ? std::move (member) : nullptr;
}

// Finds a value that describes the user of the main program, for a web page that asks for it. The main program has sent
// all these values as one JSON text. In {"user":{"token":"abc"}}, the group "user" and the name "token" lead to "abc".
// Null: the text has no value for this group and name.
ScriptValue findUserInfo (JSCContext* context, const char* group, const char* name)
{
    const auto& userInfo = mainProgramData["userInfo"];
    if (userInfo.empty())
        return nullptr;

    const ScriptValue groups (jsc_value_new_from_json (context, userInfo.c_str()));
    auto value = findMember (findMember (groups, group), name);

    // If the text isn't valid JSON, reading it has caused an error in the page. The page mustn't notice this error.
    jsc_context_clear_exception (context);
    return value;
}

std::string findUserText (JSCContext* context, const char* group, const char* name)
{
    const auto value = findUserInfo (context, group, name);
    return value != nullptr ? toText (value.get()) : std::string();
}

// Puts a backslash before each of these signs in a text.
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

// Writes a number for the main program: whole numbers without decimals, all others with four.
std::string toDecimalText (double number)
{
    constexpr double largestSafeInteger = 9'007'199'254'740'991;                 // of JavaScript
    const bool isInteger = std::floor (number) == number && std::abs (number) <= largestSafeInteger;
    const int decimals = isInteger ? 0 : 4;
    char text[400];                                      // the largest number has 309 digits
    const auto end = std::to_chars (text, std::end (text), number, std::chars_format::fixed, decimals).ptr;
    return { text, end };
}

// Writes the texts in a JavaScript list for the main program, with "@" between them.
std::string joinTexts (JSCValue* list)
{
    std::string joined;
    const ScriptValue length (jsc_value_object_get_property (list, "length"));
    const auto count = static_cast<unsigned> (jsc_value_to_int32 (length.get()));
    for (unsigned i = 0; i < count; ++i)
    {
        const ScriptValue element (jsc_value_object_get_property_at_index (list, i));
        if (jsc_value_is_string (element.get()))
            joined += escapeSigns (";\\@", toText (element.get())) + "@";
    }
    if (! joined.empty())
        joined.pop_back();
    return joined;
}

// Writes a JavaScript value as a text for the main program.
std::string toArgument (JSCValue* value)
{
    if (jsc_value_is_boolean (value))
        return jsc_value_to_boolean (value) ? "1" : "0";
    if (jsc_value_is_number (value))
        return toDecimalText (jsc_value_to_double (value));
    if (jsc_value_is_string (value))
        return escapeSigns (";\\", toText (value));
    return jsc_value_is_array (value) ? joinTexts (value) : std::string();
}

// A function of the object qzClient. It belongs to the page that got it, even if another page has come since.
struct PageFunctionCall
{
    const browser_host::PageFunction* function;
    guint64 pageId;
    bool isPageTrusted;
};

// Keeps a text that a page wants to find again later by the same user and key.
void keepTextForPage (const std::string& user, const std::string& key, const std::string& text)
{
    if (user.empty() || key.empty() || text.empty())
        return;
    if (! browser_host::keepText (keptTextsFile, user, key, text))
        g_warning ("A text of a page was not kept");
}

std::string getText (GPtrArray* arguments, guint index) { return toText (static_cast<JSCValue*> (arguments->pdata[index])); }

// Web pages can have the program keep texts for them, for example which messages the user has read.
// A page has called a function that saves such a text under a user and a key, or finds it again by them.
std::string keepOrFindText (const std::string& function, GPtrArray* arguments)
{
    // The functions "...BrowserInfoWithUser" have no argument for the key, and always use this one.
    constexpr const char* usualKey = "qz_MessageInfo";

    // The arguments are the user, the key if the function has one, and the text if it is to be saved.
    const auto count = arguments->len;
    if (function == "saveBrowserInfoWithUser" && count == 2)
        keepTextForPage (getText (arguments, 0), usualKey, getText (arguments, 1));
    if (function == "addTextWithKey" && count == 3)
        keepTextForPage (getText (arguments, 0), getText (arguments, 1), getText (arguments, 2));
    if (function == "getBrowserInfoWithUser" && count == 1)
        return browser_host::findKeptText (keptTextsFile, getText (arguments, 0), usualKey);
    if (function == "getTextWithKey" && count == 2)
        return browser_host::findKeptText (keptTextsFile, getText (arguments, 0), getText (arguments, 1));
    return {};
}

// Gives a page a text about the user or the program. A page can also store texts of its own here, and get them back.
std::string getTextForPage (const std::string& function, JSCContext* context, GPtrArray* arguments)
{
    if (function == "getUserInfo")    return mainProgramData["userInfo"];
    if (function == "getMyStocks")    return mainProgramData["myStocks"];
    if (function == "getUserEvent")   return mainProgramData["userEvent"];
    if (function == "getLoginDetail") return findUserText (context, "login_detail", "detail");
    if (function == "getToken")       return findUserText (context, "user", "token");
    if (function == "getUserId")      return findUserText (context, "user", "userId");
    if (function == "getDistinctId")  return findUserText (context, "user", "distinctId");
    if (function == "getDeviceId")    return findUserText (context, "product", "macAddr");
    if (function == "getProductName") return findUserText (context, "product", "productName");
    if (function == "getAppVersion")  return findUserText (context, "product", "version");
    return keepOrFindText (function, arguments);
}

// Answers a yes-or-no question of a web page: whether the user has signed in, or whether a share is on his watch list.
bool getTruthForPage (const std::string& function, JSCContext* context, GPtrArray* arguments)
{
    // Somebody who uses the program without signing in is a visitor.
    if (function == "isLogin")
    {
        const auto isVisitor = findUserInfo (context, "user", "isVisitor");
        return isVisitor != nullptr && ! jsc_value_to_boolean (isVisitor.get());
    }

    // The other question has one argument, the code of the share.
    if (arguments->len != 1)
        return false;
    const auto shareCode = getText (arguments, 0);

    // The codes on the watch list are one text, such as "SH600000,SZ000001".
    const auto& watchListCodes = mainProgramData["myStocks"];
    return ! shareCode.empty() && watchListCodes.find (shareCode) != std::string::npos;
}

// Hands a call of a page on to the main program, which carries it out. False: the page is gone.
bool sendToMainProgram (const PageFunctionCall& call, GPtrArray* arguments)
{
    auto* page = webkit_web_extension_get_page (extension, call.pageId);
    if (page == nullptr)
        return false;
    std::string text;
    for (guint i = 0; i < arguments->len; ++i)
        text += toArgument (static_cast<JSCValue*> (arguments->pdata[i])) + ";";
    auto* message = webkit_user_message_new (browser_host::callMessage, g_variant_new ("(ss)", call.function->name, text.c_str()));
    webkit_web_page_send_message_to_view (page, message, nullptr, nullptr, nullptr);
    return true;
}

// The number of the sales channel from which this copy of the program comes.
double findChannelNumber (JSCContext* context)
{
    const auto channel = findUserInfo (context, "product", "channel");
    return channel != nullptr ? jsc_value_to_double (channel.get()) : 0.0;
}

// A web page has called a function of the JavaScript object qzClient, through which pages talk to the program.
// Only the main program's own pages are trusted. For others, nothing happens, and the answer is empty, false or 0.
JSCValue* answerPage (GPtrArray* arguments, gpointer pointerToCall)
{
    const auto& call = *static_cast<PageFunctionCall*> (pointerToCall);
    const auto* function = call.function->name;
    const bool isTrusted = call.isPageTrusted;
    auto* context = jsc_context_get_current();
    switch (call.function->answer)
    {
        case Answer::text:          return jsc_value_new_string (context, isTrusted ? getTextForPage (function, context, arguments).c_str() : "");
        case Answer::truth:         return jsc_value_new_boolean (context, isTrusted && getTruthForPage (function, context, arguments));
        case Answer::channelNumber: return jsc_value_new_number (context, isTrusted ? findChannelNumber (context) : 0.0);

        // The main program carries out the call. The page only learns whether the call was sent there.
        case Answer::isForwarded:   return jsc_value_new_boolean (context, isTrusted && sendToMainProgram (call, arguments));
    }
    return jsc_value_new_undefined (context);
}

// Adds the function RegisterFunc, which pages expect. It does nothing.
void addRegisterFunc (JSCContext* context) { g_object_unref (jsc_context_evaluate (context, "RegisterFunc = () => true", -1)); }

// Adds a function to a JavaScript object. When a page calls it, answerPage() runs.
void addFunction (JSCContext* context, JSCValue* object, const PageFunctionCall& call)
{
    const auto* name = call.function->name;
    const auto deleteCall = [] (gpointer pointer) { delete static_cast<PageFunctionCall*> (pointer); };
    const ScriptValue function (jsc_value_new_function_variadic (context, name, G_CALLBACK (answerPage), new PageFunctionCall (call), deleteCall,
                                                                 JSC_TYPE_VALUE));
    jsc_value_object_set_property (object, name, function.get());
}

// Gives a new web page, or a frame in it, the JavaScript object qzClient, whose functions call the program.
void addPageObject (WebKitScriptWorld* world, WebKitWebPage* page, WebKitFrame* frame, gpointer)
{
    const ScriptContext context (webkit_frame_get_js_context_for_script_world (frame, world));

    // The functions serve only trusted pages, the main program's own. A script asks the page for its address,
    // because webkit_web_page_get_uri() may already return the address of the next page.
    const ScriptValue address (jsc_context_evaluate (context.get(), "location.href", -1));
    const bool isTrusted = trustedPages->isTrusted (toText (address.get()));

    const ScriptValue qzClient (jsc_value_new_object (context.get(), nullptr, nullptr));
    for (const auto& function : browser_host::pageFunctions)
        addFunction (context.get(), qzClient.get(), { .function = &function, .pageId = webkit_web_page_get_id (page), .isPageTrusted = isTrusted });
    jsc_context_set_value (context.get(), "qzClient", qzClient.get());
    addRegisterFunc (context.get());
}

// Whether the keyboard focus of a page is in a field where the user can type. A frame of the page may have such a field, so it counts as one.
bool canUserType (WebKitWebPage* page)
{
    constexpr const char* script = "(element => !! element && (element.isContentEditable"
                                   " || ['INPUT', 'TEXTAREA', 'SELECT', 'IFRAME'].includes (element.tagName))) (document.activeElement)";
    G_GNUC_BEGIN_IGNORE_DEPRECATIONS                     // there is no newer function that finds the main frame of a page
    const ScriptContext context (webkit_frame_get_js_context (webkit_web_page_get_main_frame (page)));
    G_GNUC_END_IGNORE_DEPRECATIONS
    const ScriptValue answer (jsc_context_evaluate (context.get(), script, -1));
    return jsc_value_to_boolean (answer.get());
}

// The browser asks whether the user can type in the page, or has new data of the main program for it.
gboolean messageArrived (WebKitWebPage* page, WebKitUserMessage* message, gpointer)
{
    const std::string messageName = webkit_user_message_get_name (message);
    if (messageName == browser_host::typingMessage)
    {
        auto* answer = webkit_user_message_new (browser_host::typingMessage, g_variant_new_boolean (canUserType (page)));
        webkit_user_message_send_reply (message, answer);
        return TRUE;
    }
    if (messageName != browser_host::dataMessage)
        return FALSE;
    const char *name, *value;
    g_variant_get (webkit_user_message_get_parameters (message), "(&s&s)", &name, &value);
    mainProgramData[name] = value;
    return TRUE;
}

void pageCreated (WebKitWebExtension*, WebKitWebPage* page, gpointer)
{
    g_signal_connect (page, "user-message-received", G_CALLBACK (messageArrived), nullptr);
}
}

// WebKit runs web pages in processes of their own, and loads this library into each of them.
// There it calls this function once, with the data that the browser has for the pages.
extern "C" G_MODULE_EXPORT void webkit_web_extension_initialize_with_user_data (WebKitWebExtension* newExtension, GVariant* data)
{
    extension = newExtension;

    // The data are pairs of texts: a name and a value.
    GVariantIter iterator;
    g_variant_iter_init (&iterator, data);
    const char *name, *value;
    while (g_variant_iter_next (&iterator, "{&s&s}", &name, &value))
        mainProgramData[name] = value;

    // Only the main program's own pages may ask for the user's data. They come from these hosts and this folder.
    trustedPages = std::make_unique<browser_host::TrustedPages> (mainProgramData["trustedHosts"], mainProgramData["folderOfLocalPages"]);

    // The same pages, and no others, can keep texts in this file.
    keptTextsFile = mainProgramData["keptTextsFile"];

    // From now on, each new page gets functions by which it can call the program, and messages from the browser.
    g_signal_connect (webkit_script_world_get_default(), "window-object-cleared", G_CALLBACK (addPageObject), nullptr);
    g_signal_connect (extension, "page-created", G_CALLBACK (pageCreated), nullptr);
}
