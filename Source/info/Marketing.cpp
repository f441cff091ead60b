#include "info/Marketing.h"

#include "QZ_Common/MessageThread.h"
#include "constants/Product.h"
#include "info/Carousel.h"
#include "widgets/Dialogs.h"

namespace
{
// The handle: it only owns the window, which goes earlier when the user closes it.
class MarketingPopup final : public juce::Component
{
public:
    MarketingPopup (juce::Component& owner, std::function<void (const juce::String& link)> onLink)
        : window (std::make_unique<Window>())
    {
        window->dialog.onClose = [this] { destroyLater (std::move (window)); };
        window->carousel.onLink = std::move (onLink);

        // The small window is a part of the main window. So it moves with the main window and never has the keyboard. It is made
        // visible before it becomes a part: in the other order it would take the keyboard.
        window->carousel.onAdvertsShown = [this, place = juce::Component::SafePointer (&owner)]
        {
            auto& dialog = window->dialog;
            const bool isShown = dialog.getParentComponent() != nullptr;
            if (place == nullptr || isShown)
                return;
            dialog.showNonModal();
            // The owner may have got its size only now.
            dialog.setTopLeftPosition (place->getWidth() / 3, static_cast<int> (place->getHeight() / 2.3));
            place->addChildComponent (dialog);
        };
    }

private:
    // The toolkit disables the buttons of a window that isn't the active one, which this one never is.
    struct Dialog final : CQZCommonDialog
    {
        explicit Dialog (juce::Component& carousel) : CQZCommonDialog (ProductDisplayName, &carousel, { .addToDesktop = false })
        {
            setWantsKeyboardFocus (false);
            setMouseClickGrabsKeyboardFocus (false);
            getCloseButton()->setEnabled (true);
        }
        void activeWindowStatusChanged() override {}
    };

    struct Window
    {
        CSellComponent carousel;
        Dialog dialog { carousel };
    };
    std::unique_ptr<Window> window;
};
}

std::shared_ptr<juce::Component> showMarketingPopup (juce::Component& owner, std::function<void (const juce::String& link)> onLink)
{
    return std::make_shared<MarketingPopup> (owner, std::move (onLink));
}
