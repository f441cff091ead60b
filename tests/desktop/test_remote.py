"""An adviser helps on the user's screen, and shows his own."""
import hashlib
import json
import operator
import os
import signal
import subprocess
import time
import unittest
from unittest import mock

from program_case import LOGIN, MAIN, ProgramCase

DEMONSTRATION, QUESTION = "远程演示", "提示"
END = (84, 134)                                          # the button of the small window


class Remote(ProgramCase):
    width, height = 1920, 1080

    def setUp(self):
        self.runtime = self.desktop.folder / "runtime"   # where the program puts its socket
        self.runtime.mkdir(exist_ok=True)
        os.environ["XDG_RUNTIME_DIR"] = str(self.runtime)
        self.open_program()

    def tearDown(self):
        self.desktop.stop_program()
        super().tearDown()
        self.assertEqual(list(self.runtime.glob("tarnwick-*")), [], "a door stays open")

    def small_window(self):
        """Place of the window that says that somebody helps."""
        places = [self.desktop.place_of(window) for window in self.desktop.find(f"^{LOGIN}$")]
        return next((place[:2] for place in places if place and place[2] == 168), None)

    def is_helped(self):
        """The small window is there from the yes on, the adviser a moment later."""
        try:
            self.desktop.ctl("agent", "picture", self.desktop.folder / "seen.png")
            return True
        except RuntimeError:
            return False

    def sees_the_screen(self):
        file = self.desktop.folder / "seen.png"
        self.desktop.ctl("agent", "picture", file)
        seen = subprocess.run(["convert", file, "-depth", "8", "rgb:-"], check=True, capture_output=True).stdout
        screen = self.desktop.picture(0, 0, self.width, self.height)
        return len(seen) == len(screen) and sum(map(operator.ne, seen, screen)) < 1800     # the mouse is only in his, the cursor blinks

    def open_form(self):
        windows = self.desktop.find(f"^{LOGIN}$")
        left, top, width, _ = max(map(self.desktop.place_of, windows), key=lambda place: place[2])
        self.desktop.click(left + width - 75, top + 15)
        self.expect(lambda: len(self.desktop.find(f"^{LOGIN}$")) > len(windows), "no form")

    def begin_help(self):
        """As somebody who can't sign in."""
        self.open_form()
        self.expect(lambda: self.desktop.takes_keys(LOGIN), "no keyboard")
        self.desktop.ctl("agent", "control", "19900000016")
        self.desktop.type("19900000016")
        self.desktop.key("Return")
        self.expect(self.small_window, "no small window")
        self.expect(self.is_helped, "nobody helps")

    def enter_as_user(self):
        """Until advisers can reach him."""
        self.sign_in("demo16")
        self.expect(lambda: self.desktop.window(MAIN) and not self.desktop.window(LOGIN), "no main window")
        self.expect(lambda: "ycys" in str(self.desktop.ctl("status")), "nobody listens")

    def test_adviser_sees_and_types_until_the_user_ends_it(self):
        self.begin_help()
        x, y = self.small_window()
        self.assertEqual((x, y), (1920 - 168 - 30, 1080 - 172 - 30))

        self.desktop.ctl("agent", "click", 1100, 465)
        self.desktop.ctl("agent", "type", "A浦b%")
        self.expect(self.sees_the_screen, "he sees something else")

        self.desktop.click(x + END[0], y + END[1])
        self.expect_keys(QUESTION)
        self.desktop.key("Escape")
        self.expect_gone(QUESTION)
        self.expect(self.small_window, "no small window")

        self.open_form()
        self.desktop.drag(x + 20, y + 20, 960, 510)      # to the middle of the form, where the question opens
        x, y = self.small_window()
        self.desktop.click(x + END[0], y + END[1])
        self.expect_keys(QUESTION)
        self.desktop.click_in(QUESTION, 230, 203)        # 确定
        self.expect(lambda: not self.small_window(), "the help goes on")
        with self.assertRaises(RuntimeError):
            self.desktop.ctl("agent", "click", 10, 10)

        self.desktop.ctl("agent", "control", "19900000016")
        self.expect(lambda: self.desktop.key("Return") or self.small_window(), "the open form doesn't let him in again, or has forgotten the number")

    def test_wayland_session_is_put_together_from_its_windows(self):
        self.desktop.stop_program()
        with mock.patch.dict(os.environ, WAYLAND_DISPLAY="wayland-0"):
            self.open_program()
        self.begin_help()
        self.expect(self.sees_the_screen, "he sees something else")

    def test_adviser_who_leaves_takes_the_question_with_him(self):
        self.begin_help()
        x, y = self.small_window()
        self.desktop.click(x + END[0], y + END[1])
        self.expect_keys(QUESTION)
        self.desktop.ctl("agent", "leave")
        self.expect(lambda: not self.small_window() and not self.desktop.window(QUESTION), "something stays")

    def question(self):
        """Place of the question whether an adviser may help."""
        places = map(self.desktop.place_of, self.desktop.find(f"^{LOGIN}$"))
        return next((place for place in places if place and place[2] >= 600), None)

    def test_consent_is_a_considered_click_and_can_be_taken_back(self):
        self.enter_as_user()
        phone = self.account("demo16")["phone"]

        def ask():
            """Without a room, whose end would end the help as well."""
            key = hashlib.md5(phone.encode()).hexdigest()
            request = {"nodePath": f"/yckz/{key}", "nodeContent": json.dumps({"room_id": "1", "is_accept": 0})}
            self.desktop.ctl("push", "yckz", key, json.dumps({"code": "1101", "data": request}))
            left, top, width, height = self.expect(self.question, "no question")
            return left + width - 200, top + height - 130

        place = ask()
        time.sleep(0.2)
        os.kill(self.program.pid, signal.SIGSTOP)        # a busy moment, in which the user clicks on
        self.desktop.click(*place)
        time.sleep(1.5)
        os.kill(self.program.pid, signal.SIGCONT)
        time.sleep(1.5)
        self.desktop.type("600000")                      # nor does the question take what is typed for the main window
        self.desktop.key("Return", "space")
        time.sleep(1)
        self.assertTrue(self.question() and not self.small_window(), "a stray click is an answer")

        self.desktop.click(*place)
        self.expect(self.small_window, "the yes does not count")
        ask()
        self.desktop.key("Escape")
        self.expect(lambda: not self.small_window(), "the former yes still holds")
        self.assertEqual(list(self.runtime.glob("tarnwick-*")), [])

    @unittest.skipIf("xfwm4" in os.environ.get("WINDOW_MANAGER", ""), "it gives the keyboard to each window that opens")
    def test_the_question_leaves_the_keyboard_to_another_program(self):
        self.enter_as_user()
        other = subprocess.Popen(["xev", "-name", "other"], env=self.desktop.environment(), stdout=subprocess.DEVNULL)
        self.addCleanup(other.wait)
        self.addCleanup(other.kill)
        self.expect_window("other")
        window = self.desktop.find("^other$")[-1]
        self.desktop.xdotool("mousemove", "--window", window, 20, 120, "click", 1)
        self.expect_keys("other")
        now = str(int(time.monotonic() * 1000) % 2**32)  # by the clock of the display; most programs tell this with each key
        subprocess.run(["xprop", "-id", window, "-f", "_NET_WM_USER_TIME", "32c", "-set", "_NET_WM_USER_TIME", now],
                       env=self.desktop.environment(), check=True)
        self.desktop.ctl("agent", "control")
        self.expect(self.question, "no question")
        time.sleep(1)
        self.assertTrue(self.desktop.takes_keys("other"))

    def test_adviser_who_left_before_the_yes_is_not_waited_for(self):
        self.enter_as_user()
        self.desktop.ctl("agent", "control")
        left, top, width, height = self.expect(self.question, "no question")
        self.desktop.ctl("agent", "leave")
        time.sleep(1.5)                                  # an early click is no answer
        self.desktop.click(left + width - 200, top + height - 130)
        self.expect(self.small_window, "the yes does not count")
        self.expect(lambda: not self.small_window(), "the help goes on")

    def test_demonstration_moves_until_one_side_leaves(self):
        self.enter_as_user()

        def enter():
            """On the latest invitation, though the question is from the first one."""
            self.desktop.ctl("agent", "demo")
            self.expect(lambda: self.desktop.window(LOGIN), "no question")
            self.desktop.ctl("agent", "demo")
            time.sleep(1)                                # the window manager takes it away once to frame it
            self.desktop.key("Return")                   # typed on: no answer
            self.assertEqual(self.desktop.windows().count(LOGIN), 1)
            left, top, width, height = self.desktop.window(LOGIN)
            self.desktop.click(left + width - 110, top + height - 60)
            self.expect_window(DEMONSTRATION)
            self.assertFalse(self.desktop.window(LOGIN), "two questions")
            self.expect(lambda: (place := self.desktop.window(DEMONSTRATION)) and place[2] > 1900 and place[3] > 950, "it doesn't fill the screen")
            self.expect(self.moves, "the picture stands still")

        enter()
        self.desktop.key("Escape")
        self.expect_keys(QUESTION)
        self.desktop.key("Return")
        self.expect_gone(DEMONSTRATION)

        enter()
        self.desktop.ctl("agent", "leave")
        self.expect(lambda: not self.moves(), "the picture goes on")
        self.assertTrue(self.desktop.window(DEMONSTRATION))
        self.desktop.xdotool("windowactivate", self.desktop.find(f"^{MAIN[:4]}（")[0])
        self.expect(lambda: self.layer_of(MAIN) > self.layer_of(DEMONSTRATION), "the main window stays behind it")

    def layer_of(self, title):
        """Counted from below, as the window manager tells."""
        order = subprocess.run(["xprop", "-root", "_NET_CLIENT_LIST_STACKING"], env=self.desktop.environment(), capture_output=True, text=True).stdout
        return order.split("# ")[1].strip().split(", ").index(hex(int(self.desktop.find(f"^{title}$")[-1])))

    def moves(self):
        """Something in the middle of the screen."""
        pictures = set()
        for _ in range(4):
            pictures.add(self.desktop.picture(360, 200, 1200, 600))
            time.sleep(0.2)
        return len(pictures) > 2


if __name__ == "__main__":
    unittest.main()
