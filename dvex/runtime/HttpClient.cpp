#include "runtime/HttpClient.h"

#include <algorithm>
#include <utility>

#include <curl/curl.h>

#include "runtime/Log.h"
#include "runtime/Text.h"

namespace runtime
{
// One request while it is under way.
struct HttpClient::Transfer
{
    HttpRequest request;
    Callback callback;
    Clock::time_point deadline = Clock::now() + request.limit;
    int redirectsLeft = 5;
    std::string body;
    CURL* handle = nullptr;
    curl_slist* headers = nullptr;

    ~Transfer()
    {
        curl_easy_cleanup (handle);
        curl_slist_free_all (headers);
    }
};

HttpClient::HttpClient() = default;
HttpClient::~HttpClient() { stop(); }

// curl calls this with each part of an answer that arrives. When the result isn't the number of bytes, curl gives up the request.
static size_t receive (char* bytes, size_t, size_t byteCount, void* target)
{
    constexpr size_t largestBody = 20'000'000;
    auto& body = *static_cast<std::string*> (target);
    if (body.size() + byteCount > largestBody)
        return 0;
    body.append (bytes, byteCount);
    return byteCount;
}

// "web.example" for "https://Web.example:443/a". Empty: this is no http address.
std::string hostOf (const std::string& address)
{
    const auto text = lowerCase (address);
    const std::string scheme = text.starts_with ("https://") ? "https://" : "http://";
    if (! text.starts_with (scheme))
        return {};
    const auto host = text.substr (scheme.size(), text.find_first_of (":/", scheme.size()) - scheme.size());
    const auto isAllowed = [] (unsigned char c) { return std::isalnum (c) || c == '.' || c == '-'; };
    return std::all_of (host.begin(), host.end(), isAllowed) ? host : std::string();
}

// Writes a path as web addresses have it: a blank or a byte outside ASCII becomes a code such as "%20". Codes that are there already stay.
static std::string encodedPath (const std::string& path)
{
    constexpr char digits[] = "0123456789ABCDEF";
    std::string result;
    for (const char c : path)
    {
        const auto byte = static_cast<unsigned char> (c);
        const bool isVisibleAscii = byte > 0x20 && byte < 0x7f;
        if (isVisibleAscii)
            result += c;
        else
            result += { '%', digits[byte >> 4], digits[byte & 15] };
    }
    return result;
}

// Makes one address of "https://host", a port, and "/path?query". With port 0, the address has no port. Empty: a part isn't what it should be.
std::string httpAddress (const std::string& base, unsigned port, const std::string& path)
{
    constexpr unsigned largestPort = 65535;
    const auto host = hostOf (base);
    if (host.empty() || port > largestPort || ! path.starts_with ("/"))
        return {};
    std::string address = lowerCase (base).starts_with ("https") ? "https://" : "http://";
    address += host;
    if (port != 0)
        address += ":" + std::to_string (port);
    return address + encodedPath (path);
}

// Sends a request. The callback gets the answer on the client's own thread.
void HttpClient::send (HttpRequest request, Callback callback)
{
    auto transfer = std::make_unique<Transfer> (std::move (request), std::move (callback));
    std::lock_guard lock (mutex);
    if (stopping)
        return;
    const bool isFirstRequest = curlTransfers == nullptr;
    if (isFirstRequest)
    {
        static std::once_flag isCurlReady;
        std::call_once (isCurlReady, [] { curl_global_init (CURL_GLOBAL_DEFAULT); });
        curlTransfers = curl_multi_init();
        thread = std::thread ([this] { runTransfers(); });
    }
    newTransfers.push_back (std::move (transfer));
    curl_multi_wakeup (curlTransfers);
}

// Gives up all requests. Their callbacks aren't called any more.
void HttpClient::stop()
{
    std::unique_lock lock (mutex);
    const bool isRunning = curlTransfers != nullptr && ! stopping;
    stopping = true;
    if (! isRunning)
        return;
    curl_multi_wakeup (curlTransfers);
    lock.unlock();
    thread.join();
    runningTransfers.clear();
    newTransfers.clear();
    curl_multi_cleanup (curlTransfers);
}

// Sends all requests side by side and takes the answers, until the client is stopped. A transfer is a request with its
// answer, and curl is the library that carries out the transfers.
void HttpClient::runTransfers()
{
    while (beginNewTransfersUnlessStopped())
    {
        // curl sends and receives what is possible without waiting.
        int runningCount = 0, messageCount = 0;
        curl_multi_perform (curlTransfers, &runningCount);

        // Finish the transfers that have ended: their callbacks get the answers, unless these redirect to another address.
        while (const auto* message = curl_multi_info_read (curlTransfers, &messageCount))
            if (message->msg == CURLMSG_DONE)
                transferEnded (message->easy_handle, message->data.result);

        // Sleep until data or a new request comes, but at most for a second while transfers run, and for an hour
        // otherwise. Times are in milliseconds.
        constexpr int second = 1000, hour = 3'600'000;
        const int longestSleep = runningTransfers.empty() ? hour : second;
        curl_multi_poll (curlTransfers, nullptr, 0, longestSleep, nullptr);
    }

    // The client was stopped, so curl gives up the transfers that still run.
    for (const auto& [handle, transfer] : runningTransfers)
        curl_multi_remove_handle (curlTransfers, handle);
}

// Begins the requests that have come since the last time. False: the client is stopped.
bool HttpClient::beginNewTransfersUnlessStopped()
{
    std::unique_lock lock (mutex);
    if (stopping)
        return false;
    auto transfers = std::exchange (newTransfers, {});
    lock.unlock();
    for (auto& transfer : transfers)
        begin (std::move (transfer));
    return true;
}

void HttpClient::begin (std::unique_ptr<Transfer> transfer)
{
    const auto& request = transfer->request;
    auto* handle = curl_easy_init();
    transfer->handle = handle;
    curl_easy_setopt (handle, CURLOPT_URL, request.url.c_str());
    curl_easy_setopt (handle, CURLOPT_PROTOCOLS_STR, "http,https");
    const auto timeLeft = std::chrono::duration_cast<Milliseconds> (transfer->deadline - Clock::now()).count();
    curl_easy_setopt (handle, CURLOPT_TIMEOUT_MS, static_cast<long> (std::max<int64_t> (timeLeft, 1)));
    curl_easy_setopt (handle, CURLOPT_NOSIGNAL, 1L);
    curl_easy_setopt (handle, CURLOPT_QUICK_EXIT, 1L);   // the end of the program doesn't wait for a name server
    curl_easy_setopt (handle, CURLOPT_ACCEPT_ENCODING, "");                      // any compression that curl knows
    curl_easy_setopt (handle, CURLOPT_WRITEFUNCTION, receive);
    curl_easy_setopt (handle, CURLOPT_WRITEDATA, &transfer->body);
    if (request.body)
    {
        curl_easy_setopt (handle, CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t> (request.body->size()));
        curl_easy_setopt (handle, CURLOPT_POSTFIELDS, request.body->data());
        if (request.json)
            transfer->headers = curl_slist_append (nullptr, "Content-Type: application/json; charset=utf-8");
        curl_easy_setopt (handle, CURLOPT_HTTPHEADER, transfer->headers);
    }
    curl_multi_add_handle (curlTransfers, handle);
    runningTransfers[handle] = std::move (transfer);
}

// curl has finished a request, with an answer or an error.
void HttpClient::transferEnded (void* handle, int result)
{
    const auto transfer = std::move (runningTransfers.at (handle));
    runningTransfers.erase (handle);
    curl_multi_remove_handle (curlTransfers, handle);
    if (result != CURLE_OK)
    {
        log ("No answer from " + hostOf (transfer->request.url) + ": " + curl_easy_strerror (static_cast<CURLcode> (result)));
        return transfer->callback ({});
    }
    const char* newAddress = nullptr;
    curl_easy_getinfo (handle, CURLINFO_REDIRECT_URL, &newAddress);
    const bool isGet = ! transfer->request.body;
    if (isGet && newAddress != nullptr)
        return followRedirect (*transfer, newAddress);
    long status = 0;
    curl_easy_getinfo (handle, CURLINFO_RESPONSE_CODE, &status);
    transfer->callback ({ static_cast<int> (status), std::move (transfer->body) });
}

// A server has answered that the content is at another address. A safe connection may only lead to another safe one.
void HttpClient::followRedirect (const Transfer& transfer, const std::string& newAddress)
{
    const bool wasSafe = transfer.request.url.starts_with ("https:");
    const bool isAllowed = newAddress.starts_with ("https:") || (newAddress.starts_with ("http:") && ! wasSafe);
    if (! isAllowed || transfer.redirectsLeft == 0)
        return transfer.callback ({});
    begin (std::make_unique<Transfer> (HttpRequest { .url = newAddress }, transfer.callback, transfer.deadline, transfer.redirectsLeft - 1));
}
}
