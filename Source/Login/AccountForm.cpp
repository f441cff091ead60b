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

constexpr int smsRequest = 10015, registrationSmsRequest = 10023, smsAfterPictureRequest = 10024;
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

// The user may have to type this field again, for example because the server has refused it. So the cursor goes there.
void FormField::focusForRetyping()
{
    focus();

    // Nobody corrects a part of a password or a code. It is marked, so that the next key replaces all of it.
    if (isRetypedAsWhole)
        editor.selectAll();
}

void FormField::resized()
{
    auto area = getLocalBounds();
    editor.setBounds (placeButtonsAndGetRest (area.removeFromTop (lineHeight)));
    error.setBounds (area.removeFromTop (errorHeight));
}

// Makes the field for a verification code. The server sends such a code to the user's phone, and by typing it here he
// proves that the number in `phoneField` is his. `codePurpose` is what he needs the code for, such as to sign in.
CodeField::CodeField (FormField& phoneField, Purpose codePurpose) : FormField ("验证码"_s), phone (phoneField), purpose (codePurpose), button ("获取验证码"_s)
{
    // Phone numbers have 11 digits.
    phone.getEditor().setInputRestrictions (11, "0123456789");

    // After a wrong code, the next key replaces all of it.
    isRetypedAsWhole = true;

    // The button asks the server for a code. When it is clicked, the cursor stays in its text field.
    button.setFont (makeYaHeiFont (16.0f));
    button.setMouseClickGrabsKeyboardFocus (false);
    button.onClick = [this] { askForCode(); };

    // Codes have 6 digits.
    getEditor().setInputRestrictions (6, "0123456789");
    addAndMakeVisible (button);

    // The picture shows digits that the user has to type before he gets a code (a "captcha"). It stays hidden until the
    // server asks for that.
    addChildComponent (picture);
}

// Into this field, the user types a code that he gets on his phone. The button that asks for the code stands at the
// right end of the line. The result is the area that is left for typing.
juce::Rectangle<int> CodeField::placeButtonsAndGetRest (juce::Rectangle<int> line)
{
    constexpr int gap = 8, widthOfPicture = 80;
    button.setBounds (line.removeFromRight (codeButtonWidth));
    line.removeFromRight (gap);

    // Before the server sends a code, it may want a captcha: the user must read digits in a picture, and type them.
    if (needsCaptcha)
    {
        picture.setBounds (line.removeFromRight (widthOfPicture));
        line.removeFromRight (gap);
    }
    return line;
}

// The user wants a code sent to his phone. For this, he must have typed his phone number and, if the server wants it, a
// captcha, the digits that he sees in a picture. If something is missing, its field says so.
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

// The program asks the server to send a code to the user's phone. There are several requests for this, and each has a
// number. This is the number of the right one.
int CodeField::getRequestForCode() const
{
    // The server wants a captcha first, the digits that the user sees in a picture. This request takes them along.
    if (needsCaptcha)
        return smsAfterPictureRequest;
    return purpose == Purpose::registration ? registrationSmsRequest : smsRequest;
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

// The server has sent a verification code to the user's phone, and he will type it into this field. He has to wait for
// some time, usually a minute, before he can ask for another code.
void CodeField::codeSent (const juce::var& details)
{
    // Before, the user had to type digits that he read in a picture (a "captcha"), also into this field. Now the
    // picture goes and leaves its place to the field, which is emptied for the code.
    if (needsCaptcha)
    {
        needsCaptcha = false;
        picture.setVisible (false);
        setText ({});
        resized();
    }

    // An error that the form still shows was about the former code.
    if (auto* form = findParentComponentOfClass<AccountForm>())
        form->showError ({});
    setNotice (readText (details, "notice"));

    // The button shows how many seconds are left: now, and again each second.
    secondsLeft = readInt (details, "wait", 60);
    timerCallback();
    startTimer (1000);
}

// Shows a captcha, a picture with digits. The user has to type them before the server sends a code to his phone.
void CodeField::showCaptcha()
{
    needsCaptcha = true;

    // The digits are typed into this field, where the code will go later.
    setText ({});
    picture.setVisible (true);

    // Makes room for the picture.
    resized();

    const auto path = "/captcha?phone=" + urlEncode (phone.getText());
    const auto showPicture = [] (CodeField& self, const std::string& body, const std::string&, dvex::getter_indicator)
    {
        self.picture.setImage (readWebImage (body.data(), body.size()));
    };
    dvex::QZdata_get (AccountApiBaseUrl.toString().toStdString(), 443, path.toStdString(), toMessageThread (*this, showPicture));
}

// After a code was sent to his phone, the user has to wait for another one. Each second, the button says how long.
void CodeField::timerCallback()
{
    // For another phone, he needn't wait.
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
    // A button has a colour for each of its states, such as for when the mouse is over it.
    for (const int colourId : { fill, fillHover, fillOn, disabledFill })
        button.setColour (colourId, juce::Colours::transparentBlack);
    for (const int colourId : { text, textHover, textOn })
        button.setColour (colourId, linkColour);
    button.setColour (disabledText, hintColour);

    // If the user clicks the link while he is typing, the cursor stays in its field.
    button.setMouseClickGrabsKeyboardFocus (false);
    button.setFont (makeYaHeiFont (16.0f));
    const int textWidth = getTextWidth (button.getFont(), button.getButtonText());
    button.setSize (textWidth + 2 * linkMargin, linkHeight);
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

// The user has pressed the button that sends the form.
void AccountForm::buttonPressed()
{
    // The server hasn't answered the last request yet.
    if (busy)
        return;
    showError ({});

    // A captcha is a picture with digits, which the user has to type before the server sends a code to his phone. The
    // form needs this code, so it is asked for first.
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

// Puts the cursor where the user will go on typing: into the first empty field of the form or, if there is none, into
// the last field. A form without fields gives the keyboard to its button.
void AccountForm::focusFirstEmptyOrLast()
{
    const auto firstEmpty = std::ranges::find_if (fields, [] (const auto* field) { return field->getText().isEmpty(); });
    if (firstEmpty != fields.end())
        (*firstEmpty)->focus();
    else if (! fields.empty())
        fields.back()->focus();
    else if (isShowing())
        button.grabKeyboardFocus();

    // No cursor can be placed until the window itself has the keyboard. As soon as it has, the form tries again.
    constexpr bool orPartOfForm = true;
    isCursorPlaced = hasKeyboardFocus (orPartOfForm);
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

// The form was locked while the server was asked. Now the user can type again, and the cursor comes back.
void AccountForm::returnCursor()
{
    focusFirstEmptyOrLast();

    // In the last field, a password or a code is marked, so that the next key replaces all of it.
    const bool isCursorInLastField = ! fields.empty() && fields.back()->getEditor().hasKeyboardFocus (false);
    if (isCursorInLastField)
        fields.back()->focusForRetyping();
}

// The user has sent a form, for instance to sign in, but that has failed. This shows him why. If `code` tells which
// field is wrong, the cursor goes there.
void AccountForm::showRefusal (int code, const juce::String& message)
{
    showError (message);
    const auto found = wrongFieldForError.find (code);
    if (found == wrongFieldForError.end())
        return;
    auto* wrongField = found->second;

    // In another field, the text may still be selected, as if that field were the wrong one.
    for (auto* field : fields)
        field->getEditor().setHighlightedRegion ({});
    wrongField->focusForRetyping();
}

// The user wants to send a form, and each field is checked first. `isRight` says whether what he has typed into this
// one will do. If not, the field shows him the problem and gets the cursor.
bool AccountForm::require (bool isRight, FormField& field, const juce::String& problem)
{
    // An empty text removes the problem that the field showed before.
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
