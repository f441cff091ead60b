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

constexpr ConstantText marketDataCaption = "行情连接";

juce::String millisecondsSince (double start) { return juce::String (juce::roundToInt (juce::Time::getMillisecondCounterHiRes() - start)) + " 毫秒"_s; }

// Looks up the address of a server and connects to the server, which can take seconds. Returns what to tell the user.
juce::String checkHost (const juce::String& host, int port)
{
    if (host.isEmpty())
        return "未配置"_s;
    const bool isPartOfProgram = host.endsWithIgnoreCase (".test");              // no network has such servers
    if (isPartOfProgram)
        return "由程序自带的数据服务应答"_s;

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
    for (auto& address : juce::IPAddress::getAllAddresses())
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
        setOkText ("保存"_s);                            // closes the window, and the caller saves the results in a file
        setCancelText ("关闭"_s);

        const auto stillChecking = "检测中..."_s;
        rows.push_back ({ "本机地址"_s, getLocalAddresses() });
        for (auto& server : hostChecks)
            rows.push_back ({ server.caption, stillChecking });
        rows.push_back ({ marketDataCaption, stillChecking });
        checkMarketData();
        checkServers();
    }

    ~CNetCheckComponent() override { *isClosed = true; }

    // The results as a text that the user can send to the support.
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
                panel->showResult (marketDataCaption, connected ? "正常，"_s + millisecondsSince (start) : "无法连接"_s);
        });
    }

    // Checks the servers in the background until the window closes, and shows each result there.
    void checkServers()
    {
        const auto showInWindow = toMessageThread (*this, std::mem_fn (&CNetCheckComponent::showResult));
        std::thread ([showInWindow, isWindowClosed = isClosed]
        {
            for (const auto& server : hostChecks)
                if (! *isWindowClosed)
                    showInWindow (juce::String (server.caption), checkHost (getServerHost (server.host), server.port));
        }).detach();
    }

    void showResult (const juce::String& caption, const juce::String& result)
    {
        for (auto& row : rows)
            if (row.caption == caption)
                row.result = result;
        repaint();
    }

    std::vector<Row> rows;
    std::shared_ptr<std::atomic<bool>> isClosed = std::make_shared<std::atomic<bool>> (false);           // shared with the thread, which lives longer
};

std::function<void()> endProgram = platform::quitProgram;
}

// Checks the network, and shows the results in a window. The button "保存" saves them in a file.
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

void setQuitFunction (std::function<void()> quit) { endProgram = std::move (quit); }

// Changes between the default and the backup network if the user agrees. The program ends, and uses the other network from its next start on.
void switchNetwork()
{
    if (showMessageComponentDialog ({ .title = "网络切换"_s, .message = "切换网络需要关闭程序，确定现在切换吗？"_s, .cancelText = "取消"_s }) != dialogOk)
        return;

    changeNetwork();
    endProgram();
}
