#include "constants/Servers.h"

#include "constants/Product.h"

namespace
{
struct HostSetting
{
    ServerHost host;
    ConstantText key;
};

constexpr HostSetting hostSettings[] =
{
    { ServerHost::account, "account" },
    { ServerHost::update, "update" },
    { ServerHost::web, "web" },
    { ServerHost::news, "news" },
    { ServerHost::live, "live" },
    { ServerHost::liveapi, "liveapi" },
    { ServerHost::f10, "f10" },
    { ServerHost::home, "home" },
    { ServerHost::company, "company" },
    { ServerHost::analytics, "analytics" },
};

bool isHostName (const juce::String& text)
{
    return text.isNotEmpty() && text.containsOnly ("abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789.-:");
}

// The section [hosts]; a value that is no host name counts as not configured.
std::map<ServerHost, juce::String> readHosts()
{
    juce::StringArray lines;
    juce::File::getCurrentWorkingDirectory().getChildFile (juce::String (SystemFolder) + "servers.ini").readLines (lines);

    std::map<ServerHost, juce::String> hosts;
    juce::String section;
    for (auto& line : lines)
    {
        const auto text = line.trim();
        if (text.startsWithChar ('['))
            section = text;
        else if (auto* setting = findRow (hostSettings, &HostSetting::key, text.upToFirstOccurrenceOf ("=", false, false).trim());
                 setting != nullptr && section == "[hosts]")
        {
            const auto name = text.fromFirstOccurrenceOf ("=", false, false).trim();
            if (isHostName (name))
                hosts[setting->host] = name;
        }
    }
    return hosts;
}

const std::map<ServerHost, juce::String>& getHosts()
{
    static const auto hosts = readHosts();
    return hosts;
}
}

juce::String getServerHost (ServerHost host)
{
    const auto found = getHosts().find (host);
    return found != getHosts().end() ? found->second : juce::String();
}

bool isConfiguredHost (const juce::String& hostName)
{
    return std::any_of (getHosts().begin(), getHosts().end(), [&] (auto& host) { return host.second.equalsIgnoreCase (hostName); });
}

juce::String ServerAddress::toString() const
{
    const auto name = getServerHost (host);
    return name.isEmpty() ? juce::String() : juce::String (scheme) + name + juce::String (path);
}
