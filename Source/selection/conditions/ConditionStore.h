// The conditions that the program comes with and the combinations that users saved: a file each in Formula/condition/, the
// same for all users. Loaded at first use.
#pragma once

#include <optional>

#include "selection/conditions/Conditions.h"

class combine_condition_mgr
{
public:
    explicit combine_condition_mgr (const juce::File& conditionFolder);
    static combine_condition_mgr& getInstance();

    const std::vector<select_stock_combine_condition>& getAll() const { return combinations; }
    const select_stock_combine_condition* findByName (const juce::String& name) const;       // null: there is none

    bool save (const select_stock_combine_condition& combination);                           // replaces one of that name. False: all is as it was
    bool remove (const juce::String& name);              // its file, too. False: it is still there

private:
    void loadAll();
    juce::File getFile (const juce::String& name) const { return folder.getChildFile (name.replaceCharacters ("/\\", "__") + ".sc"); }

    const juce::File folder;
    std::vector<select_stock_combine_condition> combinations;
};

// The form of the files: texts in GBK, numbers separated by blanks.
std::string writeCombination (const select_stock_combine_condition& combination);
std::optional<select_stock_combine_condition> readCombination (const std::string& content);  // none: damaged, or from a newer program
