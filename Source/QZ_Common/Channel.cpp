#include "QZ_Common/Channel.h"

#include <fstream>

#include <boost/property_tree/ini_parser.hpp>

#include "QZ_Common/Text.h"

// Where this installation came from, as channel.ini beside the program says. The file is read once.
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

            const auto& section = file.get_child ("channel");
            result.name = decodeGbk (section.get ("name", std::string()));
            const int id = section.get ("id", result.id);
            file.get_child ("run");                      // without it the file is incomplete and its id not trusted
            result.id = id;
        }
        catch (const boost::property_tree::ptree_error&)
        {
        }
        return result;
    }();
    return channel;
}
