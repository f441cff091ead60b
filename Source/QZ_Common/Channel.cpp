#include "QZ_Common/Channel.h"

#include <boost/property_tree/ini_parser.hpp>

#include "QZ_Common/Text.h"

namespace
{
// Whether the end of the file is missing. A whole file has the section "run" after the id.
bool isCutOff (const boost::property_tree::ptree& file) { return file.count ("run") == 0; }

// Reads from channel.ini where the user downloaded the program. Without this file, the usual channel is meant.
Channel readChannelFile()
{
    boost::property_tree::ptree file;
    try
    {
        boost::property_tree::read_ini ("channel.ini", file);
    }
    catch (const boost::property_tree::ptree_error&)
    {
        return {};
    }
    Channel channel;
    channel.name = decodeGbk (file.get ("channel.name", std::string()));
    if (! isCutOff (file))                               // A file that was cut off may contain only the first digits of the id.
        channel.id = file.get ("channel.id", channel.id);
    return channel;
}
}

Channel readChannel() { static const auto channel = readChannelFile(); return channel; }
