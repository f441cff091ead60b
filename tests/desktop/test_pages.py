"""The main window as its user meets it: keys, typed shortcuts, menus, page tabs, and the window itself."""
import os
import subprocess
import tempfile
import time
import unittest

from desktop import Desktop, TOP

WIDTH, HEIGHT = 1600, 900
TABS, LIST, CLOCK = 75, (0, 120, 600, 500), (WIDTH - 100, HEIGHT - 46, 100, 46)
SELECTED_TAB, MENU_ENTRY = "1D1F23", "169DFF"


class Pages(unittest.TestCase):
    @classmethod
    def setUpClass(cls):
        cls.folder = tempfile.TemporaryDirectory(prefix="tarnwick-pages")
        cls.addClassCleanup(cls.folder.cleanup)
        cls.desktop = Desktop(cls.folder.name)
        cls.addClassCleanup(cls.desktop.stop)
        cls.desktop.start(program=os.environ.get("TARNWICK_FOLDER", TOP / "build/Tarnwick"), size=f"{WIDTH}x{HEIGHT}")
        assert cls.desktop.wait_for(lambda: "塔恩维克" in cls.desktop.windows()), "no login window"
        time.sleep(1)
        cls.desktop.click(WIDTH // 2 + 229, HEIGHT // 2 + 200)                   # 游客登录
        assert cls.desktop.wait_for(lambda: cls.selected_tab() is not None), "no main window"

    def tearDown(self):
        self.assertTrue(self.desktop.program_runs())
        self.desktop.key("Escape", "Escape")
        for _ in range(10):
            if self.selected_tab() == 0:
                break
            self.desktop.key("Escape")
            time.sleep(0.3)

    @classmethod
    def picture(cls, x, y, width, height):
        return subprocess.run(["import", "-window", "root", "-crop", f"{width}x{height}+{x}+{y}", "-depth", "8", "rgb:-"],
                              env=cls.desktop.environment(), check=True, capture_output=True).stdout

    @classmethod
    def selected_tab(cls):
        """Where the selected page tab begins."""
        row = cls.picture(0, TABS - 3, WIDTH, 1).hex().upper()
        colours = [row[i:i + 6] for i in range(0, len(row), 6)]
        return colours.index(SELECTED_TAB) if SELECTED_TAB in colours else None

    def expect_tab(self, condition, message):
        self.assertTrue(self.desktop.wait_for(lambda: (tab := self.selected_tab()) is not None and condition(tab), 5), message)

    def test_keys_reach_the_frame_from_everywhere(self):
        self.expect_tab(lambda tab: tab == 0, "the home page comes first")
        for place in ((300, 300), (WIDTH - 40, 160), (WIDTH - 100, 50)):        # a panel, another one, beside the navigation
            self.desktop.click(*place)
            self.desktop.key("F3")
            self.expect_tab(lambda tab: tab > 0, f"F3 after a click at {place}")
            self.desktop.key("Escape")
            self.expect_tab(lambda tab: tab == 0, f"Escape after a click at {place}")
        self.desktop.type("6")                                                   # into the search field
        self.desktop.key("Escape")
        self.desktop.key("F3")
        self.expect_tab(lambda tab: tab > 0, "F3 after leaving the search field")

    def test_typed_codes_open_pages_and_name_their_tabs(self):
        captions = set()
        for code in ("600000", "000001"):
            self.desktop.type(code)
            self.desktop.key("Return")
            self.expect_tab(lambda tab: tab > 0, code)
            time.sleep(0.5)
            captions.add(self.picture(self.selected_tab(), 70, 90, 20))
        self.assertEqual(len(captions), 2, "the tab names the security on show")

    def test_lists_live_on_through_a_lost_connection(self):
        self.desktop.type("1")
        self.desktop.key("Return")
        self.expect_tab(lambda tab: tab > 0, "the list's page")
        time.sleep(2)
        self.desktop.ctl("drop", 2)
        colours = set(zip(*[iter(self.picture(*LIST))] * 3))
        self.assertGreater(len(colours), 50, "the list keeps its content")
        time.sleep(3)
        shown = self.picture(*LIST)
        self.assertTrue(self.desktop.wait_for(lambda: self.picture(*LIST) != shown, 10), "prices move again")

    def test_menus_follow_the_mouse(self):
        self.desktop.click(220, 15)                                              # 报价
        time.sleep(0.5)
        first = self.picture(150, 32, 300, 300)
        self.desktop.move(268, 15)                                               # 数据
        self.assertTrue(self.desktop.wait_for(lambda: self.picture(150, 32, 300, 300) != first, 5))
        self.desktop.move(300, 45)
        self.assertTrue(self.desktop.wait_for(lambda: self.desktop.colour(262, 40) == MENU_ENTRY, 5), "the entry under the mouse")

    def test_window_is_restored_moved_and_resized(self):
        def place():
            return self.desktop.place_of(self.desktop.find("塔恩维克（")[0])

        def expect(x, y, width, height):
            self.assertTrue(self.desktop.wait_for(lambda: place() == (x, y, width, height), 5), f"{place()}, not {(x, y, width, height)}")

        self.desktop.click(800, 15, times=2)
        expect(160, 66, 1280, 768)
        self.desktop.drag(900, 80, 860, 60)
        expect(120, 46, 1280, 768)
        self.desktop.drag(1398, 400, 1498, 400)                                  # the right border
        expect(120, 46, 1380, 768)
        self.desktop.drag(1498, 400, 1200, 400)
        expect(120, 46, 1280, 768)
        self.desktop.click(900, 60, times=2)
        expect(0, 0, WIDTH, HEIGHT)


if __name__ == "__main__":
    unittest.main()
