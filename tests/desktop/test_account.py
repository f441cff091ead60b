"""From start to end: signing in, what is kept, a second copy, and leaving."""
import os
import signal
import tempfile
import time
import unittest

from desktop import Desktop, TOP

PROGRAM = os.environ.get("TARNWICK_FOLDER", TOP / "build/Tarnwick")
LOGIN, MAIN = "塔恩维克", "塔恩维克（v1.6.6）"
QUICK = "[ctl]\non=1\n[net]\ndelay=1-5\n"
VISITOR_LINK = (545, 445)                                # in the login window
DARK_TITLE, LIGHT_TITLE = "252B34", "E6E6E6"


class Account(unittest.TestCase):
    @classmethod
    def setUpClass(cls):
        cls.folder = tempfile.TemporaryDirectory(prefix="tarnwick-desktop-")
        cls.desktop = Desktop(cls.folder.name)

    @classmethod
    def tearDownClass(cls):
        cls.desktop.stop()
        cls.folder.cleanup()

    def setUp(self):
        self.program = self.desktop.start(PROGRAM, settings=QUICK)
        self.expect_window(LOGIN)

    def tearDown(self):
        self.desktop.stop_program()
        if self.program.poll() is None:                  # the first of two copies
            self.program.kill()
            self.program.wait()
        output = (self.desktop.folder / "output.txt").read_text(errors="replace")
        self.assertNotRegex(output, "Sanitizer|runtime error|Assertion")
        self.assertEqual(list(self.user_file("dump").glob("*")), [], "the program crashed")

    # --- what a person does

    def user_file(self, name):
        return self.desktop.run_folder / name

    def expect_window(self, title, seconds=30):
        self.assertTrue(self.desktop.wait_for(lambda: self.desktop.window(title), seconds), f"no window {title}: {self.desktop.windows()}")

    def expect_keys(self, title):
        self.expect_window(title)
        self.assertTrue(self.desktop.wait_for(lambda: self.desktop.takes_keys(title)), f"{title} has no keyboard")
        time.sleep(0.3)                                  # the field has the cursor a moment later

    def expect_end(self, process, seconds=20):
        self.assertEqual(process.wait(seconds), 0)

    def enter_as_visitor(self):
        self.desktop.click_in(LOGIN, *VISITOR_LINK)
        self.expect_keys(MAIN)

    def password(self, user):
        return next(account["password"] for account in self.desktop.ctl("accounts") if account["username"] == user)

    def title_colour(self, title):
        left, top, width, _ = self.desktop.window(title)
        return self.desktop.colour(left + width // 2, top + 5)

    # --- tests

    def test_settings_outlive_the_program(self):
        self.assertEqual(self.title_colour(LOGIN), DARK_TITLE)
        self.enter_as_visitor()
        width = self.desktop.window(MAIN)[2]
        self.desktop.click_in(MAIN, width - 121, 15)     # the shirt, then the white one of two skins
        self.desktop.wait_for(lambda: False, 0.5)
        self.desktop.click_in(MAIN, width - 80, 75)
        self.desktop.wait_for(lambda: False, 0.5)

        self.desktop.click_in(MAIN, width - 15, 15)
        self.expect_window("退出登录")
        self.desktop.key("Return")
        self.expect_end(self.program)

        self.program = self.desktop.start(keep=True)
        self.expect_window(LOGIN)
        self.assertEqual(self.title_colour(LOGIN), LIGHT_TITLE)
        self.desktop.key("Escape")
        self.expect_end(self.program)

    def test_signing_in_needs_no_mouse(self):
        password = self.password("demo16")
        self.expect_keys(LOGIN)
        self.desktop.type("demo16")
        self.desktop.key("Tab")
        self.desktop.type(password)
        self.desktop.key("Return")
        self.expect_window(MAIN)
        self.program.send_signal(signal.SIGTERM)         # as the end of a desktop session
        self.expect_end(self.program)

        users = self.user_file("UserCustom/set.xml")
        self.assertIn("demo16", users.read_text())
        self.assertNotIn(password, users.read_text())
        self.assertEqual(users.stat().st_mode & 0o777, 0o600)

        self.program = self.desktop.start(keep=True)     # he is remembered, and the password is all that is missing
        self.expect_keys(LOGIN)
        self.desktop.type(password)
        self.desktop.key("Return")
        self.expect_window(MAIN)

    def test_leaving_by_the_menu_needs_no_further_event(self):
        self.enter_as_visitor()
        self.desktop.click_in(MAIN, 178, 15)             # 系统, its last entry
        self.desktop.wait_for(lambda: False, 1)
        self.desktop.click_in(MAIN, 211, 304)
        self.expect_window("退出登录")
        self.desktop.wait_for(lambda: False, 1)
        self.desktop.key("Return")
        self.expect_end(self.program)

    def test_a_second_copy_asks_first(self):
        self.enter_as_visitor()
        second = self.desktop.start_program()
        self.expect_window("提示")
        self.desktop.key("Escape")
        self.expect_end(second)
        self.assertIsNone(self.program.poll(), "the first copy stays")

        second = self.desktop.start_program()
        self.expect_window("提示")
        self.desktop.key("Return")
        self.expect_end(self.program)
        self.expect_window(LOGIN)


if __name__ == "__main__":
    unittest.main()
