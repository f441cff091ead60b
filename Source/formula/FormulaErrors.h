// Why a formula doesn't compile or run. FormulaMessages.cpp has the text of each code, and of some that nothing here gives.
#pragma once

namespace formula_errors
{
enum Code : int
{
    noOutput = 2, syntaxError = 3, semicolonMissing = 4, bracketMissing = 6, quoteMissing = 8, tooManyParameters = 11, repeatedName = 12,
    wrongType = 15, badNumber = 16, wrongArgumentCount = 17, reservedWord = 19, nameTooLong = 20, unreadableName = 21, undefinedName = 22,
    alreadyDefined = 23, unknownPeriod = 27, unknownReference = 29, defaultOutOfRange = 31, stepTooSmall = 32, severalConditions = 34,
    functionNameMissing = 35, notASignal = 38, dataMissing = 39, textTooLong = 40, drawingNotAllowed = 41, wrongOutputType = 42,
    tooManyReferences = 45, tooManyLimits = 46, wrongElementType = 48, notAnArray = 49, variableExpected = 50,
    refersToItself = 51,

    // Of a run
    formulaMissing = 101, dayBarsOnly = 105, runFailed = 108, outOfRange = 114, stackFull = 115
};
}
