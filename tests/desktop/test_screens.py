"""The program on a desktop with larger texts, and on a screen that changes."""
import os
import re
import subprocess
import time
from pathlib import Path
from unittest import mock

from program_case import LOGIN, MAIN, VISITOR_LINK, ProgramCase


class LargerTexts(ProgramCase):
    width, height = 2400, 1350                           # the scale divides neither evenly

    def test_all_windows_grow_and_the_main_one_fills_the_screen(self):
        resources = Path(self.desktop.folder, "resources")
        resources.write_text("Xft.dpi: 168\n")
        with mock.patch.dict(os.environ, XENVIRONMENT=str(resources)):
            self.open_program()
        self.assertEqual(self.desktop.window(LOGIN)[2:], (1054, 861))
        self.desktop.click_in(LOGIN, *(round(1.75 * place) for place in VISITOR_LINK))
        self.expect_home()
        for size in ((2240, 1344), (self.width, self.height)):
            left, top, *_ = self.desktop.window(MAIN)
            self.desktop.click(left + round(1.75 * 740), top + 26, times=2)
            self.expect_equal(lambda: self.desktop.window(MAIN)[2:], size, "by a double click")


class Projectors(ProgramCase):
    def test_windows_fit_one_that_takes_the_place_of_a_larger_screen(self):
        self.open_program()
        self.enter_as_visitor()
        xrandr = lambda *arguments: subprocess.run(["xrandr", *map(str, arguments)], env=self.desktop.environment(), check=True)
        xrandr("--newmode", "projector", 40, 1024, 1030, 1040, 1100, 720, 725, 730, 750)
        xrandr("--addmode", "screen", "projector")
        main = self.desktop.find(f"^{re.escape(MAIN)}$")[-1]
        screen = f"{self.width}x{self.height}"
        for maximise in (lambda x, y: self.desktop.maximise(main), lambda x, y: self.desktop.click(x + 740, y + 15, times=2)):
            self.desktop.maximise(main, False)
            self.expect_equal(lambda: self.desktop.place_of(main)[2:], (1280, 768))
            time.sleep(0.5)                              # the program hears of it a little later
            maximise(*self.desktop.place_of(main)[:2])
            for mode, size in ((screen, (self.width, self.height)), ("projector", (1024, 720)), (screen, (self.width, self.height))):
                xrandr("--output", "screen", "--mode", mode)
                self.expect_equal(lambda: self.desktop.place_of(main), (0, 0, *size), mode)
                time.sleep(0.5)

        self.desktop.key("ctrl+f")
        place = self.expect_keys("公式管理")
        for mode, expected in (("projector", (1024 - place[2], 720 - place[3], *place[2:])), (screen, place)):
            time.sleep(1.5)                              # the window managers have moved all that they move
            xrandr("--output", "screen", "--mode", mode)
            self.expect_equal(lambda: self.desktop.window("公式管理"), expected, f"a dialog comes along, and back: {mode}")
