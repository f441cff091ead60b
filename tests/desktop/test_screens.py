"""The program on a desktop with larger texts."""
import os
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
