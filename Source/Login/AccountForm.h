// Forms of the account dialogs: fields with their errors beside them, verification codes, and one button that sends.
#pragma once

#include <map>

#include "QZ_Common/AccountRequests.h"
#include "QZ_Common/MessageThread.h"
#include "widgets/Buttons.h"
#include "widgets/LookAndFeels.h"
#include "widgets/TextEditors.h"

// One line to fill in, and below it what is wrong with it.
class FormField : public juce::Component
{
public:
    explicit FormField (const juce::String& placeholder, bool isPassword = false);

    juce::String getText() const { return editor.getText().trim(); }
    juce::String getPassword() const { return editor.getText(); }                // blanks may belong to it
    void setText (const juce::String& text) { editor.setText (text, false); }
    bool isTyped() const { return wasTypedIn; }          // by the user, even if he took it back
    void setError (const juce::String& text);                                    // empty: none
    void setNotice (const juce::String& text);                                   // in the error's place
    void focus();
    virtual bool holdsCaptcha() const { return false; }  // true: the form can't be sent before askForCode was called
    virtual void askForCode() {}                         // has a verification code sent to the user's phone
    void reportProblem (const juce::String& problem) { setError (problem), focus(); }
    void focusForRetyping();                             // the next key replaces a whole password or code
    CCustomTextEditor& getEditor() { return editor; }

    void resized() override;

protected:
    bool isRetypedAsWhole;                               // a password or a code: nobody corrects a part of it

    virtual juce::Rectangle<int> placeButtonsAndGetRest (juce::Rectangle<int> line) { return line; }

private:
    struct Editor final : CCustomTextEditor
    {
        using CCustomTextEditor::CCustomTextEditor;

        // If the user comes to the field by Tab, his first key replaces what stands there. Otherwise, he may be typing already.
        void focusGained (FocusChangeType cause) override
        {
            CCustomTextEditor::focusGained (cause);
            if (cause == focusChangedByTabKey)
                selectAll();
        }
    };

    Editor editor;
    juce::Label error;
    bool wasTypedIn = false;
};

// A verification code with the button that asks for it. The server may want the digits of a picture first.
class CodeField final : public FormField, private juce::Timer
{
public:
    enum class Purpose { login, recover, bind, registration };

    CodeField (FormField& phone, Purpose purpose);

    bool holdsCaptcha() const override { return needsCaptcha; }
    void askForCode() override;

private:
    juce::Rectangle<int> placeButtonsAndGetRest (juce::Rectangle<int> line) override;
    void timerCallback() override;
    bool canAskForCode();
    juce::String getCaptcha() const { return getText(); }                        // the user types it where the code will go later
    int getRequestForCode() const;
    void codeSent (const juce::var& details);
    void codeRefused (const AccountAnswer& answer);
    void showCaptcha();

    FormField& phone;
    const Purpose purpose;
    CHvButton button;
    juce::ImageComponent picture;
    juce::String phoneWithCode;                          // to which the latest code was sent
    bool needsCaptcha = false;                           // the server wants one before it sends a code
    int secondsLeft = 0;
};

void makeLink (CHvButton& button);                       // a text in blue, with a margin at each side
void placeLinkAtRight (CHvButton& link, const juce::Component& line);
constexpr int linkMargin = 5;

// The server's codes for what it refuses.
enum AccountRefusal { unsuitablePassword = 400, wrongPassword = 401, unknownPhone = 404, takenPhone = 409, wrongCode = 410, wrongCaptcha = 410 };

class AccountForm : public juce::Component
{
public:
    explicit AccountForm (const juce::String& buttonText);
    ~AccountForm() override;

    void setBusy (bool isBusy);
    bool isTyped() const { return std::ranges::any_of (fields, &FormField::isTyped); }
    void showError (const juce::String& text) { status.setText (text, juce::dontSendNotification); }
    virtual void showRefusal (int code, const juce::String& message);            // also puts the cursor into the field that is wrong
    void prepareForTyping();                             // no errors of what went before, and the cursor where something is missing

    void resized() override;
    void paint (juce::Graphics& g) override;
    void visibilityChanged() override;
    void focusOfChildComponentChanged (FocusChangeType cause) override;

protected:
    void addFields (std::initializer_list<FormField*> newFields);                // one below the other
    void addRow (juce::Component& row, int height);      // between the fields and the button
    virtual void submit() = 0;                           // the button or Return

    bool require (bool isRight, FormField& field, const juce::String& problem);  // false: the field shows the problem and takes the focus
    bool checkNewPassword (FormField& password, FormField& repeated);
    bool checkPhone (FormField& phone);
    bool checkCode (FormField& code);

    CHvButton button;
    std::map<int, FormField*> wrongFieldForError;        // which field is wrong if the server refuses the form with such a code

private:
    void buttonPressed();
    void focusFirstEmptyOrLast();
    void returnCursor();

    LoginLookAndFeel look;
    std::vector<FormField*> fields;
    std::vector<std::pair<juce::Component*, int>> rows;
    juce::Label status;
    bool busy = false, isCursorPlaced = false;
};
