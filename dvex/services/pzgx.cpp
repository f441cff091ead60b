// Data files of the program that are newer than the ones it has. There are none unless somebody announces them.
#include <dvex/pzgx.h>

#include "services/Service.h"

static service::Feed newFiles { "pzgx" };

// Which data files are newer than those of the program's version. There are none: the simulated exchange has nothing to update.
void pzgx::get (const std::string& version, JsonCallback callback)
{
    service::answer ("pzgx::get", service::ForLog { version }, std::move (callback), [version] (service::Library&)
    {
        return service::dataAnswer (json::Object { { "version", version }, { "files", json::Array() } });
    });
}

// Tells the program when newer data files are announced for its version.
void pzgx::subscribe (const std::string& version, JsonCallback callback) { newFiles.subscribe ({ version }, std::move (callback)); }
void pzgx::unsubscribe (const std::string& version) { newFiles.unsubscribe ({ version }); }
