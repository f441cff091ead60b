#include "runtime/HttpClient.h"

#include <algorithm>
#include <utility>

#include <curl/curl.h>

#include "runtime/Log.h"
#include "runtime/Text.h"

namespace runtime
{
constexpr size_t largestBody = 20'000'000;
constexpr int mostRedirects = 5;

// One request while it is under way.
struct HttpClient::Transfer
{
    HttpRequest request;
    Callback callback;
    Clock::time_point deadline;
    int redirectsFollowed = 0;
    std::string body;
    CURL* handle = nullptr;
    curl_slist* headers = nullptr;

    ~Transfer() { release(); }
    void release()
    {
        curl_easy_cleanup (std::exchange (handle, nullptr));
        curl_slist_free_all (std::exchange (headers, nullptr));
    }
};

HttpClient::HttpClient() = default;
HttpClient::~HttpClient() { stop(); }

// curl calls this with each part of an answer that arrives. It gives up the transfer when the result isn't the number of bytes that came.
static size_t receive (char* bytes, size_t, size_t count, void* target)
{
    auto& body = *static_cast<std::string*> (target);
    if (body.size() + count > largestBody)
        return 0;
    body.append (bytes, count);
    return count;
}

// "web.example" for "https://Web.example:443/a". Empty: it is no http address.
std::string hostOf (const std::string& base)
{
    const auto text = lowerCase (base);
    for (const std::string_view scheme : { "https://", "http://" })
        if (text.starts_with (scheme))
        {
            const auto begin = scheme.size();
            const auto host = text.substr (begin, text.find_first_of (":/", begin) - begin);
            const bool isHostName = std::all_of (host.begin(), host.end(), [] (char c)
            {
                return std::isalnum (static_cast<unsigned char> (c)) || c == '.' || c == '-';
            });
            return isHostName ? host : std::string();
        }
    return {};
}

// Addresses are ASCII without blanks: any other byte is written as "%" and two digits. What is written like that already stays.
static std::string encodedPath (const std::string& path)
{
    constexpr char digits[] = "0123456789ABCDEF";
    std::string result;
    for (const char c : path)
    {
        const auto byte = static_cast<unsigned char> (c);
        if (byte > 0x20 && byte < 0x7f)
            result += c;
        else
            result += { '%', digits[byte >> 4], digits[byte & 15] };
    }
    return result;
}

// One address from its parts: "https://host", a port or 0 for the usual one, and "/path?query". Empty: a part isn't what it should be.
std::string httpAddress (const std::string& base, unsigned port, const std::string& path)
{
    const auto host = hostOf (base);
    if (host.empty() || port > 65535 || ! path.starts_with ("/"))
        return {};

    std::string address = lowerCase (base).starts_with ("https") ? "https://" : "http://";
    address += host;
    if (port != 0)
        address += ":" + std::to_string (port);
    return address + encodedPath (path);
}

void HttpClient::send (HttpRequest request, Callback callback)
{
    auto transfer = std::make_unique<Transfer>();
    transfer->deadline = Clock::now() + request.limit;
    transfer->request = std::move (request);
    transfer->callback = std::move (callback);

    std::lock_guard lock (mutex);
    if (stopping)
        return;
    const bool isFirstRequest = curlTransfers == nullptr;
    if (isFirstRequest)
    {
        static std::once_flag once;
        std::call_once (once, [] { curl_global_init (CURL_GLOBAL_DEFAULT); });
        curlTransfers = curl_multi_init();
        thread = std::thread ([this] { runTransfers(); });
    }
    newTransfers.push_back (std::move (transfer));
    curl_multi_wakeup (curlTransfers);
}

// Requests that are under way are given up without an answer.
void HttpClient::stop()
{
    {
        std::lock_guard lock (mutex);
        const bool wasStopped = std::exchange (stopping, true), hasNeverRun = curlTransfers == nullptr;
        if (wasStopped || hasNeverRun)
            return;
        curl_multi_wakeup (curlTransfers);
    }
    thread.join();
    runningTransfers.clear();
    newTransfers.clear();
    curl_multi_cleanup (curlTransfers);
}

// The life of the client's thread: all transfers run side by side on it.
void HttpClient::runTransfers()
{
    for (;;)
    {
        std::vector<std::unique_ptr<Transfer>> toBegin;
        {
            std::lock_guard lock (mutex);
            if (stopping)
                break;
            toBegin.swap (newTransfers);
        }
        for (auto& transfer : toBegin)
            begin (std::move (transfer));

        int countOfRunning = 0, countOfMessages = 0;
        curl_multi_perform (curlTransfers, &countOfRunning);
        while (const auto* message = curl_multi_info_read (curlTransfers, &countOfMessages))
            if (message->msg == CURLMSG_DONE)
                transferEnded (message->easy_handle, message->data.result);

        constexpr int second = 1000, hour = 3'600'000;   // a new request ends the sleep
        curl_multi_poll (curlTransfers, nullptr, 0, runningTransfers.empty() ? hour : second, nullptr);
    }
    for (const auto& transfer : runningTransfers)
        curl_multi_remove_handle (curlTransfers, transfer->handle);
}

void HttpClient::begin (std::unique_ptr<Transfer> transfer)
{
    const auto timeLeft = std::chrono::duration_cast<Milliseconds> (transfer->deadline - Clock::now()).count();
    if (timeLeft <= 0)
    {
        transfer->callback ({});                         // no answer
        return;
    }

    auto* handle = transfer->handle = curl_easy_init();
    curl_easy_setopt (handle, CURLOPT_URL, transfer->request.url.c_str());
    curl_easy_setopt (handle, CURLOPT_PROTOCOLS_STR, "http,https");
    curl_easy_setopt (handle, CURLOPT_TIMEOUT_MS, static_cast<long> (timeLeft));
    curl_easy_setopt (handle, CURLOPT_NOSIGNAL, 1L);
    curl_easy_setopt (handle, CURLOPT_QUICK_EXIT, 1L);   // ending the program doesn't wait for a name server
    curl_easy_setopt (handle, CURLOPT_ACCEPT_ENCODING, "");                      // any compression that curl can undo
    curl_easy_setopt (handle, CURLOPT_WRITEFUNCTION, receive);
    curl_easy_setopt (handle, CURLOPT_WRITEDATA, &transfer->body);
    if (const auto& form = transfer->request.form)
    {
        curl_easy_setopt (handle, CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t> (form->size()));
        curl_easy_setopt (handle, CURLOPT_POSTFIELDS, form->data());
        if (transfer->request.json)
            transfer->headers = curl_slist_append (nullptr, "Content-Type: application/json; charset=utf-8");
        curl_easy_setopt (handle, CURLOPT_HTTPHEADER, transfer->headers);
    }
    curl_multi_add_handle (curlTransfers, handle);
    runningTransfers.push_back (std::move (transfer));
}

// curl has finished a transfer, with an answer or an error.
void HttpClient::transferEnded (void* handle, int result)
{
    const auto isThisOne = [handle] (const auto& transfer) { return transfer->handle == handle; };
    const auto found = std::find_if (runningTransfers.begin(), runningTransfers.end(), isThisOne);
    if (found == runningTransfers.end())
        return;
    auto transfer = std::move (*found);
    runningTransfers.erase (found);
    curl_multi_remove_handle (curlTransfers, handle);
    if (result != CURLE_OK)
    {
        log ("No answer from " + hostOf (transfer->request.url) + ": " + curl_easy_strerror (static_cast<CURLcode> (result)));
        transfer->callback ({});
        return;
    }

    const char* redirect = nullptr;
    curl_easy_getinfo (transfer->handle, CURLINFO_REDIRECT_URL, &redirect);
    const bool isGet = ! transfer->request.form;
    if (redirect != nullptr && isGet)
        return followRedirect (std::move (transfer), redirect);

    long status = 0;
    curl_easy_getinfo (transfer->handle, CURLINFO_RESPONSE_CODE, &status);
    transfer->callback ({ static_cast<int> (status), std::move (transfer->body) });
}

// A server has answered that the content is at another address. From a safe connection, only another safe one is followed.
void HttpClient::followRedirect (std::unique_ptr<Transfer> transfer, const std::string& address)
{
    const bool wasSafe = transfer->request.url.starts_with ("https:");
    const bool isAllowed = address.starts_with ("https:") || (! wasSafe && address.starts_with ("http:"));
    if (! isAllowed || transfer->redirectsFollowed >= mostRedirects)
    {
        constexpr int noAnswer = 0;
        transfer->callback ({ noAnswer, std::move (transfer->body) });
        return;
    }
    ++transfer->redirectsFollowed;
    transfer->release();
    transfer->body.clear();
    transfer->request.url = address;
    begin (std::move (transfer));
}
}
