#include "QZ_Common/WebImage.h"

#include <dvex/http.h>

#include "QZ_Common/MessageThread.h"
#include "QZ_Common/ProgramReceiver.h"

void loadWebImage (const juce::String& address, std::function<void (const juce::Image&)> onLoaded)
{
    const juce::URL url (address);
    const auto scheme = url.getScheme();
    auto path = address.fromFirstOccurrenceOf ("://", false, false).fromFirstOccurrenceOf ("/", true, false);
    const int port = url.getPort() != 0 ? url.getPort() : scheme == "http" ? 80 : 443;
    dvex::QZdata_get ((scheme + "://" + url.getDomain()).toStdString(), static_cast<unsigned> (port), path.toStdString(),
                      toMessageThread (getProgramReceiver(), [onLoaded = std::move (onLoaded)] (auto&, const std::string& body, const std::string&, dvex::getter_indicator status)
    {
        onLoaded (status == dvex::getter_indicator::failed ? juce::Image() : juce::ImageFileFormat::loadFrom (body.data(), body.size()));
    }));
}
