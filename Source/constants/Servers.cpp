#include "constants/Servers.h"

#include "constants/Product.h"

namespace
{
struct HostSetting { ServerHost host; ConstantText key; };
constexpr HostSetting hostSettings[] { { ServerHost::account, "account" }, { ServerHost::update, "update" }, { ServerHost::web, "web" },
                                       { ServerHost::news, "news" }, { ServerHost::live, "live" }, { ServerHost::liveapi, "liveapi" },
                                       { ServerHost::f10, "f10" }, { ServerHost::home, "home" }, { ServerHost::company, "company" },
                                       { ServerHost::chat, "chat" }, { ServerHost::analytics, "analytics" } };

bool isHostName (const juce::String& text)
{
    return text.isNotEmpty() && text.containsOnly ("abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789.-:");
}

using Settings = std::map<juce::String, juce::String>;

// The settings below one heading of servers.ini, such as "[hosts]".
Settings readSection (const juce::String& heading)
{
    juce::StringArray lines;
    juce::File::getCurrentWorkingDirectory().getChildFile (juce::String (SystemFolder) + "servers.ini").readLines (lines);

    Settings settings;
    juce::String latestHeading;
    for (const auto& line : lines)
    {
        const auto text = line.trim();
        const bool isRemark = text.startsWithChar (';');
        if (text.startsWithChar ('['))
            latestHeading = text;
        else if (latestHeading == heading && text.containsChar ('=') && ! isRemark)
        {
            const auto key = text.upToFirstOccurrenceOf ("=", false, false).trim();
            settings[key] = text.fromFirstOccurrenceOf ("=", false, false).trim();
        }
    }
    return settings;
}

// A value that is no host name counts as not configured.
std::map<ServerHost, juce::String> readHosts()
{
    std::map<ServerHost, juce::String> hosts;
    for (const auto& [key, name] : readSection ("[hosts]"))
    {
        const auto* setting = findRow (hostSettings, &HostSetting::key, key);
        if (setting != nullptr && isHostName (name))
            hosts[setting->host] = name;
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

// A telephone number of the company, by its name in servers.ini: "hotline", "complaints" or "service". Empty: not configured.
juce::String getContactNumber (const juce::String& name)
{
    static const auto contacts = readSection ("[contact]");
    const auto found = contacts.find (name);
    return found != contacts.end() ? found->second : juce::String();
}

// Empty: no host is configured for the usage analytics.
juce::String getAnalyticsUrl()
{
    const auto address = AnalyticsCollectUrl.toString();
    return address.isEmpty() ? address : address + "&token=" + readSection ("[analytics]")["token"];
}

juce::String ServerAddress::toString() const
{
    const auto name = getServerHost (host);
    return name.isEmpty() ? juce::String() : juce::String (scheme) + name + juce::String (path);
}
