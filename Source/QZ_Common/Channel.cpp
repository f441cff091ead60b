#include "QZ_Common/Channel.h"

#include <fstream>

#include <boost/property_tree/ini_parser.hpp>

#include "QZ_Common/Text.h"

// Where the user downloaded the program, as channel.ini beside the program says. Without this file, the usual channel is meant.
Channel readChannel()
{
    static const auto channel = []
    {
        Channel result;
        try
        {
            boost::property_tree::ptree file;
            std::ifstream stream ("channel.ini");
            boost::property_tree::read_ini (stream, file);

            result.name = decodeGbk (file.get ("channel.name", std::string()));
            const bool isCutOff = file.count ("run") == 0;           // without this last section, the id may lack digits, too
            if (! isCutOff)
                result.id = file.get ("channel.id", result.id);
        }
        catch (const boost::property_tree::ptree_error&)
        {
        }
        return result;
    }();
    return channel;
}
