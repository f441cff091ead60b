"""What the tests of the whole program share: a desktop with the program on it, the way in, and waiting for what comes next."""
import json
import os
import re
import tempfile
import time
import unittest

from desktop import Desktop, TOP

LOGIN, MAIN, MENU = "塔恩维克", "塔恩维克（v1.6.6）", "menu"
VISITOR_LINK = (545, 445)                                # in the login window
PATIENCE = 30                                            # seconds: a busy machine is no fault


class ProgramCase(unittest.TestCase):
    """Each class has a desktop of its own; it opens the program for all its tests or for each."""
    width, height = 1600, 900
    settings = "[ctl]\non=1\n[net]\ndelay=1-5\n"

    @classmethod
    def setUpClass(cls):
        folder = tempfile.TemporaryDirectory(prefix="tarnwick-desktop-")
        cls.addClassCleanup(folder.cleanup)
        cls.desktop = Desktop(folder.name)
        cls.addClassCleanup(cls.desktop.stop)

    def tearDown(self):
        output = (self.desktop.folder / "output.txt").read_text(errors="replace")
        self.assertNotRegex(output, "Sanitizer|runtime error|Assertion")
        self.assertEqual(list((self.desktop.run_folder / "dump").glob("*")), [], "the program crashed")

    # --- the way in

    @classmethod
    def open_program(cls, keep=False):
        """Up to the login window. keep: as it was left."""
        program = os.environ.get("TARNWICK_FOLDER", TOP / "build/Tarnwick")
        cls.program = cls.desktop.start(program, f"{cls.width}x{cls.height}", settings=cls.settings, keep=keep)
        cls.expect_keys(LOGIN)

    @classmethod
    def enter_as_visitor(cls):
        cls.desktop.click_in(LOGIN, *VISITOR_LINK)
        cls.expect_home()

    @classmethod
    def sign_in(cls, user):
        cls.desktop.sign_in(user)

    @classmethod
    def expect_home(cls):
        left, top, *_ = cls.expect_keys(MAIN)
        cls.expect(lambda: cls.registered("IMinStock"), "no home page")
        cls.expect(lambda: len(set(cls.desktop.picture(left + 10, top + 5, 100, 20))) > 6, "the loading page still covers the menu")

    # --- waiting

    @classmethod
    def expect(cls, condition, message):
        result = cls.desktop.wait_for(condition, PATIENCE)
        if not result:
            raise cls.failureException(f"{message}; windows: {cls.desktop.windows()}; screen: {cls.keep_picture()}")
        return result

    def expect_equal(self, read, value, message=""):
        if not self.desktop.wait_for(lambda: read() == value, PATIENCE):
            message += f" (screen: {self.keep_picture()})"
        self.assertEqual(read(), value, message)

    @classmethod
    def keep_picture(cls):
        """Of the screen, for whoever looks into the failure: the desktop's own folder goes with the test."""
        descriptor, file = tempfile.mkstemp(prefix=f"tarnwick-{cls.__name__}-", suffix=".png")
        os.close(descriptor)
        cls.desktop.shot(file)
        return file

    @classmethod
    def expect_window(cls, title):
        return cls.expect(lambda: cls.desktop.window(title), f"no window {title}")

    @classmethod
    def expect_keys(cls, title):
        """The window is there, in its place, and has the keyboard."""
        cls.expect(lambda: cls.desktop.takes_keys(title), f"{title} has no keyboard")
        time.sleep(0.3)                                  # the field has the cursor a moment later
        return cls.expect_window(title)

    @classmethod
    def expect_gone(cls, title):
        cls.expect(lambda: not cls.desktop.window(title), f"{title} stays")

    def minimise(self, title=MAIN):
        """Gives the window's number: it can't be found until it is restored."""
        window = self.desktop.find(f"^{re.escape(title)}$")[-1]
        self.desktop.minimise(window)
        self.expect_gone(title)
        return window

    def choose(self, x, y, times=1):
        """An entry of the menu that opens."""
        self.expect_window(MENU)
        self.desktop.move(x, y)
        time.sleep(0.4)                                  # a menu that has just opened ignores clicks
        self.desktop.click(x, y, times=times)

    # --- what the program has, and keeps

    @classmethod
    def registered(cls, kind):
        """The codes whose data the program has asked for."""
        return list(cls.desktop.ctl("status")["registrations"].get(kind, {}))

    @classmethod
    def account(cls, user):
        return cls.desktop.account(user)

    def kept_chart(self, key):
        """What the K-line chart has kept under this key; None before it has kept anything."""
        for file in self.desktop.run_folder.glob("UserCustom/**/customArchive.json"):
            try:
                chart = json.loads(file.read_text(encoding="utf-8")).get("k_chart")
            except ValueError:
                continue                                 # it is being written
            if chart:
                return chart[key]
        return None
