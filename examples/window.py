#!/usr/bin/python3
"""Shows a running machine in a window.

    window.py my.qev               the guest's whole desktop
    window.py my.qev --screen 1    one of its screens

A click or a key over the window gives the keyboard and the mouse to the guest; Ctrl-Alt gives them
back. The guest's picture is scaled when the window's size is changed. Closing the window leaves the
machine running.

Run this as the machine's user, on the display that the machine was started on. It needs Debian's
packages python3-xlib, python3-protobuf and protobuf-compiler.
"""
import argparse
import glob
import os
import pwd
import select
import socket
import struct
import sys
import time

try:
    from Xlib import X, Xatom, Xutil, display, error
except ImportError:
    sys.exit("This needs a package: sudo apt-get install python3-xlib")

import client

# Messages begin with their type and their whole length. lib/mksControl/mksControl.h has the rest.
HEADER = struct.Struct("<2I")
MAGIC, VERSION = 0xFBE23EF6, 16
WINDOW, PREFERENCE, SYNC = 15, 16, 17  # that we send
SYNCED, SCREEN = 18, 30  # that we get
MOUSE, GRAB, RENDERING = 1, 2, 4  # flags of a window


def find_socket(name):
    """Somebody else may have taken the usual directory; then the machine has made another one."""
    usual = "/tmp/zorvan-" + pwd.getpwuid(os.getuid()).pw_name
    for directory in [usual, *glob.glob(usual + "-*")]:
        path = f"{directory}/mksctrl/{name}"
        if os.path.exists(path) and os.lstat(directory).st_uid == os.getuid():
            return path
    sys.exit("The machine offers no window; its log tells why.")


def connect(machine):
    """A socket to the machine's screens, which knows us already."""
    messages = client.load_messages("MKS")
    management = client.Client(client.connect(machine))
    status = management.finish(management.send(client.GET_FIELDS, "MKS"))
    door = messages.MKS.FromString(status.data).mksctrlPipeInfo
    control = socket.socket(socket.AF_UNIX)
    control.connect(find_socket(door.pipeName))
    control.sendall(struct.pack("<2I", MAGIC, VERSION) + door.token)
    if control.recv(8, socket.MSG_WAITALL) != struct.pack("<2I", MAGIC, VERSION):
        sys.exit("The machine speaks another version.")
    warn_without_display(control)
    return control


def warn_without_display(control):
    """A machine that was started outside of an X session can't draw here, and only its log says so."""
    credentials = control.getsockopt(socket.SOL_SOCKET, socket.SO_PEERCRED, struct.calcsize("3i"))
    process = struct.unpack("3i", credentials)[0]
    try:
        with open(f"/proc/{process}/environ", "rb") as environment:
            if b"\0DISPLAY=" not in b"\0" + environment.read():
                print("The machine was started outside of an X session, so this window stays black. "
                      "A VNC viewer can show its screen.", file=sys.stderr)
    except OSError:
        pass  # an installed machine is set-uid and hides it


class SessionInput:
    """Keys and pointer of the user's X session. While the machine has the input, it changes them; one
    that is killed leaves them so: without Ctrl and Alt, and without repetition."""

    def __init__(self, server):
        self.server = server
        self.modifiers = server.get_modifier_mapping()
        self.repeats = server.get_keyboard_control().global_auto_repeat
        self.pointer = server.get_pointer_control()

    def restore(self):
        others = self.server.get_modifier_mapping()[X.ShiftMapIndex + 1:]  # it leaves Shift alone
        if any(key for keys in others for key in keys):
            return  # it had given the input back
        if self.repeats:
            self.server.change_keyboard_control(auto_repeat_mode=X.AutoRepeatModeOn)
        self.server.change_pointer_control(
            (self.pointer.accel_num, self.pointer.accel_denom), self.pointer.threshold)
        # The server refuses while one of these keys is held.
        while self.server.set_modifier_mapping(self.modifiers) == X.MappingBusy:
            time.sleep(0.1)


class Window:
    """A window of ours, in which the machine draws."""

    def __init__(self, control, title, only_screen):
        self.control = control
        self.received = b""
        self.only_screen = only_screen
        self.screens = {}  # by id: left, top, right, bottom
        self.source = (0, 0, 640, 480)
        self.sequence = 0

        try:
            self.display = display.Display()
        except error.DisplayError as reason:
            sys.exit(f"This needs an X session, and its DISPLAY: {reason}")
        self.input = SessionInput(self.display)
        root = self.display.screen().root
        self.window = root.create_window(
            0, 0, 640, 480, 0, X.CopyFromParent, background_pixel=self.display.screen().black_pixel,
            # The presses of buttons go to one program only, and that is the machine.
            event_mask=X.StructureNotifyMask)
        self.window.set_wm_name(title)
        self.window.set_wm_class("qev", "Qev")
        self.deletion = self.display.intern_atom("WM_DELETE_WINDOW")
        self.window.set_wm_protocols([self.deletion])
        self.window.map()
        self.display.flush()

    def send(self, kind, body):
        self.control.sendall(HEADER.pack(kind, HEADER.size + len(body)) + body)

    def define(self, visible=True):
        """Tells the machine where our window is, and what it shows."""
        size = self.window.get_geometry()
        corner = self.window.translate_coords(self.display.screen().root, 0, 0)
        source = self.source if visible else (0, 0, 0, 0)  # which removes the window
        self.send(WINDOW, struct.pack(
            "<3I4i3iI4iQQI2i", 0, MOUSE | GRAB | RENDERING, 0, *source, -1,
            -corner.x, -corner.y, 1, 0, 0, size.width, size.height,
            self.window.id, 0, 0, size.width, size.height))

    def update_screens(self, data):
        """Follows the guest's screens, of which one has come, gone or changed."""
        number, left, top, width, height, exists, _ = struct.unpack("<I2i2I2B", data)
        self.screens.pop(number, None)
        if exists and self.only_screen in (None, number):
            self.screens[number] = (left, top, left + width, top + height)
        if not self.screens:
            return
        corners = list(zip(*self.screens.values()))
        source = (min(corners[0]), min(corners[1]), max(corners[2]), max(corners[3]))
        if source != self.source:
            self.source = source
            self.window.configure(width=source[2] - source[0], height=source[3] - source[1])
        self.define()

    def handle_messages(self):
        try:
            data = self.control.recv(65536)
        except ConnectionError:
            data = b""
        if not data:
            self.input.restore()
            sys.exit("The machine has ended.")
        self.received += data
        while len(self.received) >= HEADER.size:
            kind, length = HEADER.unpack_from(self.received)
            if len(self.received) < length:
                return
            body, self.received = self.received[HEADER.size:length], self.received[length:]
            if kind == SCREEN:
                self.update_screens(body)

    def handle_events(self):
        """False when the window is closed."""
        while self.display.pending_events():
            moved = False
            while self.display.pending_events():
                event = self.display.next_event()
                if event.type == X.ConfigureNotify:
                    moved = True
                elif event.type == X.DestroyNotify or (
                        event.type == X.ClientMessage and event.data[1][0] == self.deletion):
                    return False
            if moved:
                self.define()  # asks the X server, whose answers may bring more events
        return True

    def run(self):
        for preference in (2, 4):  # a key press and a click give the guest the input
            self.send(PREFERENCE, struct.pack("<2I", preference, 1))
        while True:
            ready, _, _ = select.select([self.control, self.display], [], [])
            if self.control in ready:
                self.handle_messages()
            if not self.handle_events():
                self.define(visible=False)
                return


def main():
    parser = argparse.ArgumentParser(description=__doc__,
                                     formatter_class=argparse.RawDescriptionHelpFormatter)
    parser.add_argument("machine", help="its .qev file")
    parser.add_argument("--screen", type=int, help="its number, from 0")
    options = parser.parse_args()
    title = os.path.splitext(os.path.basename(options.machine))[0]
    Window(connect(options.machine), title, options.screen).run()


if __name__ == "__main__":
    try:
        main()
    except OSError as error:
        sys.exit(f"No machine answers: {error}")
    except KeyboardInterrupt:
        pass
