#include "shell/NetworkDialogs.h"

#include <thread>

#include <netdb.h>

#include "QZ_Common/Files.h"
#include "QZ_Common/MessageThread.h"
#include "QZ_Common/Network.h"
#include "constants/Product.h"
#include "constants/Servers.h"
#include "platform/paths/Paths.h"
#include "platform/quit/Quit.h"
#include "widgets/Dialogs.h"
#include "widgets/Fonts.h"

namespace
{
struct HostCheck { ServerHost host; ConstantText caption; int port; };

constexpr HostCheck hostChecks[] =
{
    { ServerHost::account, "账户服务器", 443 },
    { ServerHost::update, "更新服务器", 443 },
    { ServerHost::web, "网页服务器", 443 },
    { ServerHost::news, "资讯服务器", 80 },
    { ServerHost::live, "直播服务器", 80 },
    { ServerHost::f10, "个股资料服务器", 80 },
};

juce::String millisecondsSince (double start) { return juce::String (juce::roundToInt (juce::Time::getMillisecondCounterHiRes() - start)) + " 毫秒"_s; }

// Looks the server's address up and connects to it, which can take seconds. Returns what to tell the user.
juce::String checkHost (const juce::String& host, int port)
{
    if (host.isEmpty())
        return "未配置"_s;
    if (host.endsWithIgnoreCase (".test"))
        return "由程序自带的数据服务应答"_s;             // such a host exists in no network

    const auto lookUpStart = juce::Time::getMillisecondCounterHiRes();
    addrinfo* found = nullptr;
    if (::getaddrinfo (host.toRawUTF8(), nullptr, nullptr, &found) != 0)
        return "域名解析失败"_s;
    ::freeaddrinfo (found);
    const auto lookUpTime = millisecondsSince (lookUpStart);

    const auto connectionStart = juce::Time::getMillisecondCounterHiRes();
    constexpr int longestWait = 3000;                    // milliseconds
    juce::StreamingSocket socket;
    if (! socket.connect (host, port, longestWait))
        return "解析 "_s + lookUpTime + "，连接失败"_s;
    return "解析 "_s + lookUpTime + "，连接 "_s + millisecondsSince (connectionStart);
}

// This computer's addresses in its networks. 127.0.0.1, which each computer has, is left out.
juce::String getLocalAddresses()
{
    juce::StringArray addresses;
    for (auto& address : juce::IPAddress::getAllAddresses (false))
        if (address != juce::IPAddress::local())
            addresses.add (address.toString());
    return addresses.isEmpty() ? "没有网络连接"_s : addresses.joinIntoString (", ");
}

// A few lines that tell a user, or the support he calls, which part of the way is broken.
class CNetCheckComponent final : public CBaseMessageComponent
{
public:
    CNetCheckComponent() : CBaseMessageComponent (PanelButtons::okAndCancel)
    {
        setOkText ("保存"_s);
        setCancelText ("关闭"_s);
        setSize (600, 370);

        // The rows of the window: this computer's addresses, the servers, the market data.
        rows.push_back ({ "本机地址"_s, getLocalAddresses() });
        for (auto& check : hostChecks)
            rows.push_back ({ check.caption, "检测中..."_s });
        rows.push_back ({ "行情连接"_s, "检测中..."_s });
        checkMarketData();
        checkServers();
    }

    ~CNetCheckComponent() override { *isClosed = true; }

    // The rows as a text that the user can send to the support.
    juce::String getReport() const
    {
        juce::StringArray lines { juce::Time::getCurrentTime().formatted ("%Y-%m-%d %H:%M:%S"), juce::String (ProgramVersion) };
        for (auto& row : rows)
            lines.add (row.caption + ": " + row.result);
        return lines.joinIntoString ("\n") + "\n";
    }

    void paint (juce::Graphics& g) override
    {
        CBaseMessageComponent::paint (g);
        g.setFont (makeYaHeiFont (16.0f));
        auto area = getLocalBounds().reduced (26, 20);
        for (auto& row : rows)
        {
            auto line = area.removeFromTop (34);
            g.setColour (juce::Colour (0xff999999));
            drawText (g, row.caption, line.removeFromLeft (140), juce::Justification::centredLeft);
            g.setColour (juce::Colour (0xff333333));
            drawText (g, row.result, line, juce::Justification::centredLeft);
        }
    }

private:
    struct Row { juce::String caption, result; };

    void checkMarketData()
    {
        const auto start = juce::Time::getMillisecondCounterHiRes();
        connectMarketForCurrentUser ([panel = SafePointer<CNetCheckComponent> (this), start] (bool connected)
        {
            if (panel != nullptr)
                panel->showResult (panel->rows.size() - 1, connected ? "正常，"_s + millisecondsSince (start) : "无法连接"_s);
        });
    }

    // On a thread of its own, since each check can take seconds. The thread ends after the window, once the check that is running is over.
    void checkServers()
    {
        const auto showOnMessageThread = toMessageThread (*this, [] (CNetCheckComponent& self, size_t row, const juce::String& text)
        {
            self.showResult (row, text);
        });
        std::thread ([showOnMessageThread, isClosed = isClosed]
        {
            constexpr size_t firstRow = 1;               // below this computer's addresses
            for (size_t i = 0; i < std::size (hostChecks) && ! *isClosed; ++i)
                showOnMessageThread (firstRow + i, checkHost (getServerHost (hostChecks[i].host), hostChecks[i].port));
        }).detach();
    }

    void showResult (size_t row, const juce::String& text)
    {
        rows[row].result = text;
        repaint();
    }

    std::vector<Row> rows;
    std::shared_ptr<std::atomic<bool>> isClosed = std::make_shared<std::atomic<bool>> (false);           // shared with the thread, which lives longer
};

// How switchNetwork ends the program.
std::function<void()>& getQuitFunction()
{
    static std::function<void()> quit = platform::quitProgram;
    return quit;
}
}

// Checks the network in a window, whose button "保存" writes what it says to a file.
void showNetCheck()
{
    if (showMessageComponentDialog ({ .message = "将检测您的网络环境，是否继续？"_s, .cancelText = "取消"_s }) != dialogOk)
        return;

    CNetCheckComponent panel;
    if (runComponentInDialog (panel, "网络检测"_s, { 600, 400 }) != dialogOk)
        return;

    const auto file = platform::fileInRunFolder ("UserCustom/net_check.txt");
    if (replaceFile (file, panel.getReport()))
        showOkTip ("已保存到 "_s + file.getFullPathName());
    else
        showWarningTip ("保存失败"_s);
}

void setQuitFunction (std::function<void()> quit) { getQuitFunction() = std::move (quit); }

void switchNetwork()
{
    if (showMessageComponentDialog ({ .title = "网络切换"_s, .message = "切换网络需要关闭程序，确定现在切换吗？"_s, .cancelText = "取消"_s }) != dialogOk)
        return;

    changeNetwork();                                     // stored: the next start uses the other network
    const auto quit = getQuitFunction();
    quit();
}
