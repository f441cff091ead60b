#include "runtime/Folder.h"

#include <filesystem>

namespace runtime
{
static std::filesystem::path& startFolder()
{
    static auto* const folder = new std::filesystem::path;       // never destroyed: the log outlives static objects
    return *folder;
}

void stayInFolder()
{
    std::error_code error;
    startFolder() = std::filesystem::current_path (error);
}

std::string absolute (const std::string& path) { return startFolder() / path; }
}
