#include "info/Marketing.h"

#include "QZ_Common/MessageThread.h"
#include "constants/Product.h"
#include "info/Carousel.h"
#include "widgets/Dialogs.h"

namespace
{
// Owns the dialog until the user closes it.
class MarketingPopup final : public juce::Component
{
public:
    // Loads adverts, and shows them in a dialog until the user closes it.
    MarketingPopup (juce::Component& owner, std::function<void (const juce::String& link)> onLink) : mainWindow (&owner)
    {
        popup->adverts.onLink = std::move (onLink);
        popup->adverts.onAdvertsShown = [this] { showDialog(); };
        popup->dialog.onClose = [this] { destroyLater (std::move (popup)); };
    }

private:
    // Shows the dialog over the main window, once. It becomes a part of that window only when it is visible, or it would take the keyboard.
    void showDialog()
    {
        if (wasShown || mainWindow == nullptr)
            return;
        wasShown = true;
        auto& dialog = popup->dialog;
        dialog.showNonModal();
        dialog.setTopLeftPosition (mainWindow->getWidth() / 3, static_cast<int> (mainWindow->getHeight() / 2.3));
        mainWindow->addChildComponent (dialog);
    }

    struct Dialog final : CQZCommonDialog
    {
        // The dialog never takes the keyboard, so it is never the active window. The toolkit disables the buttons of inactive windows.
        explicit Dialog (juce::Component& adverts) : CQZCommonDialog (ProductDisplayName, &adverts, { .addToDesktop = false })
        {
            setWantsKeyboardFocus (false);
            setMouseClickGrabsKeyboardFocus (false);
            getCloseButton()->setEnabled (true);
        }
        void activeWindowStatusChanged() override {}
    };

    struct Popup
    {
        CSellComponent adverts;
        Dialog dialog { adverts };
    };
    const juce::Component::SafePointer<juce::Component> mainWindow;
    std::unique_ptr<Popup> popup = std::make_unique<Popup>();
    bool wasShown = false;
};
}

std::shared_ptr<juce::Component> showMarketingPopup (juce::Component& owner, std::function<void (const juce::String& link)> onLink)
{
    return std::make_shared<MarketingPopup> (owner, std::move (onLink));
}
