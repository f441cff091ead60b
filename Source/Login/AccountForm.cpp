#include "Login/AccountForm.h"

#include <dvex/http.h>

#include "QZ_Common/Json.h"
#include "QZ_Common/Text.h"
#include "QZ_Common/WebImage.h"
#include "constants/Servers.h"
#include "widgets/Fonts.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr juce::juce_wchar passwordDot = 0x2022;
constexpr int lineHeight = 34, linkHeight = 30, errorHeight = 20, codeButtonWidth = 110;

constexpr int codeRequest = 10015, registrationCodeRequest = 10023, codeRequestWithCaptcha = 10024;
constexpr const char* codeTypes[] { "login", "forget", "bind" };      // by CodeField::Purpose

const juce::Colour errorColour { 0xffff2d4b }, linkColour { 0xff2289e7 }, hintColour { 0xff999999 };
using namespace skin::button;
}

FormField::FormField (const juce::String& placeholder, bool isPassword) : isRetypedAsWhole (isPassword), editor ({}, isPassword ? passwordDot : 0)
{
    editor.showsHintWhileFocused = true;
    editor.setFont (makeYaHeiFont (18.0f));
    editor.setTextToShowWhenEmpty (placeholder, hintColour);
    editor.setEscapeAndReturnKeysConsumed (false);       // Escape closes the dialog
    editor.onTextChange = [this]
    {
        wasTypedIn = true;
        setError ({});
    };
    error.setFont (makeYaHeiFont (14.0f));
    error.setBorderSize ({ 0, 2, 0, 0 });
    addAndMakeVisible (editor);
    addAndMakeVisible (error);
    constexpr int anyWidth = 100;                        // The form sets the width.
    setSize (anyWidth, lineHeight + errorHeight);
}

void FormField::setError (const juce::String& problem)
{
    error.setColour (juce::Label::textColourId, errorColour);
    error.setText (problem, juce::dontSendNotification);
}

void FormField::setNotice (const juce::String& text)
{
    setError (text);
    error.setColour (juce::Label::textColourId, hintColour);
}

void FormField::focus()
{
    if (isShowing())
        editor.grabKeyboardFocus();
}

// Something is wrong with what was typed, so the cursor goes there. A password or a code is marked, so that the next key replaces all of it.
void FormField::focusForRetyping()
{
    focus();
    if (isRetypedAsWhole)
        editor.selectAll();
}

void FormField::resized()
{
    auto area = getLocalBounds();
    editor.setBounds (placeButtonsAndGetRest (area.removeFromTop (lineHeight)));
    error.setBounds (area.removeFromTop (errorHeight));
}

CodeField::CodeField (FormField& phoneField, Purpose codePurpose) : FormField ("验证码"_s), phone (phoneField), purpose (codePurpose), button ("获取验证码"_s)
{
    phone.getEditor().setInputRestrictions (11, "0123456789");
    isRetypedAsWhole = true;                             // After a wrong code, the next key replaces all of it.
    button.setFont (makeYaHeiFont (16.0f));
    button.setMouseClickGrabsKeyboardFocus (false);      // the cursor stays in its field
    button.onClick = [this] { askForCode(); };
    getEditor().setInputRestrictions (6, "0123456789");
    addAndMakeVisible (button);
    addChildComponent (picture);                         // a captcha, which appears only if the server asks for it
}

// At the right end of the line stands the button that asks for a code and, if the server wants it, the picture with digits.
juce::Rectangle<int> CodeField::placeButtonsAndGetRest (juce::Rectangle<int> line)
{
    constexpr int gap = 8, widthOfPicture = 80;
    button.setBounds (line.removeFromRight (codeButtonWidth));
    line.removeFromRight (gap);
    if (needsCaptcha)
    {
        picture.setBounds (line.removeFromRight (widthOfPicture));
        line.removeFromRight (gap);
    }
    return line;
}

// Whether the user has typed what is needed to send him a code: his phone number and, if the server wants it, a captcha.
bool CodeField::canAskForCode()
{
    if (! isPhoneNumber (phone.getText()))
        phone.reportProblem ("请输入正确的手机号"_s);
    else if (needsCaptcha && getCaptcha().isEmpty())
        reportProblem ("请输入图片中的验证码"_s);
    else
        return true;
    return false;
}

// Asks the server to send a verification code to the user's phone. By typing this code into the form, he will prove
// that the phone number is his.
void CodeField::askForCode()
{
    // The button is disabled while the server is asked, and for some time after it has sent a code.
    const bool isAskedAlready = ! button.isEnabled();
    if (isAskedAlready || ! canAskForCode())
        return;

    // The type says what the code is for, such as to sign in. A registration has a request of its own, without a type.
    RequestFields fields { { "phone", phone.getText() } };
    if (purpose != Purpose::registration)
        fields.emplace_back ("type", codeTypes[static_cast<size_t> (purpose)]);

    // The server may first want the digits that the user has read in a picture (a "captcha").
    if (needsCaptcha)
        fields.emplace_back ("picture", getCaptcha());

    // The cursor goes to this field, where the user will type the code.
    setError ({});
    focus();
    button.setEnabled (false);
    phoneWithCode = phone.getText();

    // The form may be closed before the server answers.
    sendAccountRequest (getRequestForCode(), fields, [self = SafePointer (this)] (const AccountAnswer& answer)
    {
        if (self == nullptr)
            return;
        if (answer.ok)
            self->codeSent (answer.data);
        else
            self->codeRefused (answer);
    });
}

// Returns the number of the request that asks the server to send a code to the user's phone.
int CodeField::getRequestForCode() const
{
    // A captcha is a picture whose digits the user has to type. With a captcha, the request is the same for all purposes.
    if (needsCaptcha)
        return codeRequestWithCaptcha;
    return purpose == Purpose::registration ? registrationCodeRequest : codeRequest;
}

// The server hasn't sent a verification code to the user's phone. The reason appears below the phone number if that is
// wrong, and otherwise below this field.
void CodeField::codeRefused (const AccountAnswer& answer)
{
    // The user first has to type the digits that he reads in a picture (a "captcha"), or he has mistyped them.
    if (answer.code == wrongCaptcha)
        showCaptcha();
    button.setEnabled (true);
    const bool isPhoneWrong = answer.code == unknownPhone || answer.code == takenPhone;
    auto& wrongField = isPhoneWrong ? phone : *this;
    wrongField.setError (answer.message);

    // The cursor goes to the wrong field, unless the user has gone on to another one while the server was asked.
    if (hasKeyboardFocus (true))
        wrongField.focus();
}

// The user gets a code on his phone, and types it here. For a minute, he can't ask for another one.
void CodeField::codeSent (const juce::var& details)
{
    if (needsCaptcha)
    {
        needsCaptcha = false;
        picture.setVisible (false);
        setText ({});                                    // The captcha was typed into this field. Now the code belongs here.
        resized();
    }
    if (auto* form = findParentComponentOfClass<AccountForm>())
        form->showError ({});                            // The error was about the former code.
    setNotice (readText (details, "notice"));
    secondsLeft = readInt (details, "wait", 60);
    timerCallback();                                     // This shows the seconds on the button.
    startTimer (1000);
}

// Shows a picture with digits. The user has to type them before the server sends a code to his phone. The server wants
// this if the phone got several codes lately, as a program that asks again and again can't easily read a picture.
void CodeField::showCaptcha()
{
    needsCaptcha = true;
    setText ({});
    picture.setVisible (true);
    resized();
    const auto path = "/captcha?phone=" + urlEncode (phone.getText());
    dvex::QZdata_get (AccountApiBaseUrl.toString().toStdString(), 443, path.toStdString(),
                      toMessageThread (*this, [] (CodeField& self, const std::string& body, const std::string&, dvex::getter_indicator)
    {
        self.picture.setImage (readWebImage (body.data(), body.size()));
    }));
}

// Called each second after a code was sent to the user's phone. The button says how long he must wait for another code.
// If he types another phone number, the wait is over, also for the first number.
void CodeField::timerCallback()
{
    const bool mustWait = secondsLeft > 0 && phone.getText() == phoneWithCode;
    button.setEnabled (! mustWait);
    button.setButtonText (mustWait ? juce::String (secondsLeft) + "秒后重新获取"_s : "获取验证码"_s);
    if (mustWait)
        --secondsLeft;
    else
        stopTimer();
}

// Makes the button look like a link: blue text without a background.
void makeLink (CHvButton& button)
{
    for (const int colour : { fill, fillHover, fillOn, disabledFill })
        button.setColour (colour, juce::Colours::transparentBlack);
    for (const int colour : { text, textHover, textOn })
        button.setColour (colour, linkColour);
    button.setColour (disabledText, hintColour);
    button.setMouseClickGrabsKeyboardFocus (false);      // the cursor stays in its field
    button.setFont (makeYaHeiFont (16.0f));
    button.setSize (getTextWidth (button.getFont(), button.getButtonText()) + 2 * linkMargin, linkHeight);
}

// The link's own margin lies outside the line, so that its text ends where the line ends.
void placeLinkAtRight (CHvButton& link, const juce::Component& line)
{
    link.setBounds (line.getLocalBounds().withTrimmedRight (-linkMargin).removeFromRight (link.getWidth()));
}

AccountForm::AccountForm (const juce::String& buttonText) : button (buttonText)
{
    setLookAndFeel (&look);
    button.setFont (makeYaHeiFont (20.0f));
    button.setCornerSize (3.0f);
    button.onClick = [this] { buttonPressed(); };
    status.setFont (makeYaHeiFont (16.0f));
    status.setColour (juce::Label::textColourId, errorColour);
    status.setJustificationType (juce::Justification::centred);
    status.setMinimumHorizontalScale (0.7f);
    addAndMakeVisible (status);
    addAndMakeVisible (button);
}

// Sends the form, or asks for a verification code first if the form shows a captcha.
void AccountForm::buttonPressed()
{
    if (busy)
        return;
    showError ({});
    const auto fieldWithCaptcha = std::ranges::find_if (fields, &FormField::holdsCaptcha);
    if (fieldWithCaptcha != fields.end())
        (*fieldWithCaptcha)->askForCode();
    else
        submit();
}

AccountForm::~AccountForm() { setLookAndFeel (nullptr); }

void AccountForm::addFields (std::initializer_list<FormField*> newFields)
{
    for (auto* field : newFields)
    {
        fields.push_back (field);
        field->getEditor().onReturnKey = [this] { button.onClick(); };
        addRow (*field, lineHeight + errorHeight);
    }
}

void AccountForm::addRow (juce::Component& row, int height)
{
    rows.emplace_back (&row, height);
    addAndMakeVisible (row);
}

// Puts the cursor into the first empty field of the form, or else into the last field.
void AccountForm::focusFirstEmptyOrLast()
{
    const auto firstEmpty = std::ranges::find_if (fields, [] (const auto* field) { return field->getText().isEmpty(); });
    if (firstEmpty != fields.end())
        (*firstEmpty)->focus();
    else if (! fields.empty())
        fields.back()->focus();
    else if (isShowing())
        button.grabKeyboardFocus();

    // If the window doesn't have the keyboard yet, focusOfChildComponentChanged() calls this function again when the
    // window gets it, unless the user has clicked a field.
    isCursorPlaced = hasKeyboardFocus (true);
}

void AccountForm::prepareForTyping()
{
    for (auto* field : fields)
        field->setError ({});
    showError ({});
    focusFirstEmptyOrLast();
}

void AccountForm::visibilityChanged()
{
    isCursorPlaced = false;
    if (isShowing())
        prepareForTyping();
}

// Moves the cursor on from a field that is filled in when the window gets the keyboard.
void AccountForm::focusOfChildComponentChanged (FocusChangeType cause)
{
    if (! isCursorPlaced && cause != focusChangedByMouseClick && hasKeyboardFocus (true))
        focusFirstEmptyOrLast();
}

// Locks the form while the server is asked. Afterwards, the user can go on typing.
void AccountForm::setBusy (bool isNowBusy)
{
    busy = isNowBusy;
    for (const auto& [row, height] : rows)
        row->setEnabled (! busy);
    button.setEnabled (! busy);
    showError ({});
    if (! busy)
        returnCursor();
}

// Puts the cursor back into the form after the server has answered. In the last field, the next key replaces a whole password or code.
void AccountForm::returnCursor()
{
    focusFirstEmptyOrLast();
    if (! fields.empty() && fields.back()->getEditor().hasKeyboardFocus (false))
        fields.back()->focusForRetyping();
}

// Shows why the server has refused what the form sent, and puts the cursor into the field that is wrong, if the reason tells which.
void AccountForm::showRefusal (int code, const juce::String& message)
{
    showError (message);
    const auto wrongField = wrongFieldForError.find (code);
    if (wrongField == wrongFieldForError.end())
        return;
    for (auto* field : fields)
        field->getEditor().setHighlightedRegion ({});
    wrongField->second->focusForRetyping();
}

// If what was typed into a field isn't right, the field shows the problem and gets the cursor.
bool AccountForm::require (bool isRight, FormField& field, const juce::String& problem)
{
    field.setError (isRight ? juce::String() : problem);
    if (! isRight)
        field.focusForRetyping();
    return isRight;
}

bool AccountForm::checkPhone (FormField& phone) { return require (isPhoneNumber (phone.getText()), phone, "请输入正确的手机号"_s); }
bool AccountForm::checkCode (FormField& code) { return require (code.getText().isNotEmpty(), code, "请输入验证码"_s); }

bool AccountForm::checkNewPassword (FormField& password, FormField& repeated)
{
    const int length = password.getPassword().length();
    return require (length >= 6 && length <= 20, password, "密码为6到20个字符"_s)
        && require (password.getPassword() == repeated.getPassword(), repeated, "两次输入的密码不一致"_s);
}

void AccountForm::resized()
{
    auto area = getLocalBounds();
    for (const auto& [row, height] : rows)
        row->setBounds (area.removeFromTop (height));
    status.setBounds (area.removeFromTop (26));
    button.setBounds (area.removeFromTop (40));
}

void AccountForm::paint (juce::Graphics& g) { g.fillAll (juce::Colours::white); }
