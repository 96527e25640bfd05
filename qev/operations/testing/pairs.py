#!/usr/bin/python3
"""Asks a machine for each pair of operations, the second while the first has just begun, and counts
the answers.

    pairs.py QEV [-v] [OPERATION...]     pairs with these operations first; all without any

QEV is the program, with makeDisk beside it. Prints each pair that hasn't got one answer to each
request, and with -v all answers.
"""
import contextlib
import importlib.util
import itertools
import os
import shutil
import struct
import subprocess
import sys
import tempfile
import threading
import time

SOURCE = os.path.dirname(os.path.abspath(__file__)) + "/../../.."
PATIENCE = 120
SETTINGS = """.encoding = "UTF-8"
config.version = "8"
virtualHW.version = "16"
guestOS = "debian10-64"
memsize = "32"
mainMem.backing = "swap"
qev.allowNested = "TRUE"
msg.autoAnswer = "TRUE"
floppy0.present = "FALSE"
pciBridge0.present = "TRUE"
pciBridge4.present = "TRUE"
pciBridge4.virtualDev = "pcieRootPort"
pciBridge4.functions = "8"
sata0.present = "TRUE"
sata0:1.present = "TRUE"
sata0:1.fileName = "data.vuvu"
"""


def load(path):
    spec = importlib.util.spec_from_file_location(os.path.basename(path)[:-3], f"{SOURCE}/{path}")
    module = importlib.util.module_from_spec(spec)
    spec.loader.exec_module(module)
    return module


management = load("examples/client.py")
automation = load("management/automation/testing/automationClient.py")
MODULES = {name: management.load_messages(name)
           for name in ("Snapshot", "PowerState", "VMAutomation", "Disk", "Migrate")}
MOVE = ('migrationId = "7201554180421"\nsecret = "a secret of the test"\n'
        'sourceAddress = "127.0.0.1"\ndestinationAddress = "127.0.0.1"\n')
NUMBER = struct.Struct("<i")


class Asked(threading.Thread):
    """A request, and what the machine answers until it is content or has gone.

    What the host has taken for the machine is answered, also when that ends. Else it's "refused".
    """

    def __init__(self, machine, operation):
        super().__init__(daemon=True)
        self.answers = []
        self.operation = operation
        self.sent = threading.Event()
        self.by_automation = isinstance(operation[0], int)
        try:
            if self.by_automation:
                self.client = automation.Client(automation.connect(machine))
                self.client.socket.settimeout(PATIENCE)
            else:
                self.client = management.Client(management.connect(machine, patience=PATIENCE))
        except OSError:
            self.client = None
            self.answers.append("refused")
        self.start()
        self.sent.wait()

    def run(self):
        try:
            if self.client:
                self.ask_automation() if self.by_automation else self.ask_management()
        except (EOFError, ConnectionError):
            pass  # without an answer
        finally:
            self.sent.set()

    def ask_automation(self):
        command, body = self.operation
        try:
            self.client.socket.sendall(automation.request(command, body, 1))
        except ConnectionError:
            self.answers.append("refused")
            return
        self.sent.set()
        while True:
            flags, cookie, _, error, _ = self.client.receive()
            if not flags & automation.IS_EVENT and cookie == 1:
                self.answers.append(error)
                return

    def ask_management(self):
        module, name, arguments = self.operation
        name, data = management.pack_arguments(MODULES[module], module, name, arguments)
        try:
            request = self.client.send(management.CALL, module, name, data)
        except ConnectionError:
            self.answers.append("refused")
            return
        self.sent.set()
        status = self.client.finish(request)
        self.answers.append(" ".join(message.id for message in status.msg) or "done")


class Machine:
    def __init__(self, program, directory):
        self.program, self.directory = program, directory
        self.file = f"{directory}/vm.qev"
        self.process = None
        self.make()

    def make(self):
        """Anew, without the snapshots and cards of earlier pairs."""
        shutil.rmtree(self.directory, ignore_errors=True)
        os.mkdir(self.directory)
        subprocess.run([f"{os.path.dirname(self.program)}/makeDisk",
                        f"{self.directory}/data.vuvu", "16"],
                       check=True, stdout=subprocess.DEVNULL)
        with open(self.file, "w") as settings:
            settings.write(SETTINGS)

    def start(self):
        """Also a machine that has been suspended."""
        if self.process is None or self.process.poll() is not None:
            with open(self.file + ".output", "w") as output:
                self.process = subprocess.Popen(
                    [self.program, "-s", "gui.shellMsg=TRUE", "-x", self.file],
                    stdin=subprocess.DEVNULL, stdout=output, stderr=output)
            while self.process.poll() is None:
                with contextlib.suppress(EOFError, OSError):  # while the machine powers on
                    automation.Client(automation.connect(self.file)).state()
                    return
            with open(self.file + ".output") as output:
                sys.exit(f"The machine doesn't start:\n{output.read()}")

    def ask(self, command, body=b""):
        client = automation.Client(automation.connect(self.file))
        client.socket.settimeout(PATIENCE)
        return client.ask(command, body)

    def snapshot(self):
        """Its number."""
        error, body = self.ask(automation.TAKE, struct.pack("<iBBII", 0, 0, 0, 1, 1) + b"x\0y\0")
        assert error == 0, error
        return NUMBER.unpack(body)[0]

    def operations(self):
        """By name, as each door takes them. A deletion needs a snapshot of its own."""
        memory = ["displayName=x", "saveDeviceState=true", "lazy=true"]
        card, network = automation.properties((1600, "e1000")), automation.properties((2402, "nat"))
        now = NUMBER.pack(0)
        return {
            "take": lambda: [("Snapshot", "Take", memory),
                             (automation.TAKE, struct.pack("<iBBII", 0, 0, 1, 1, 1) + b"x\0y\0")],
            "delete": lambda: [("Snapshot", "Delete", [f"snapshotUID={self.snapshot()}"]),
                               (automation.DELETE, now + NUMBER.pack(self.snapshot()))],
            "consolidate": lambda: [("Snapshot", "Consolidate", []), (automation.CONSOLIDATE, b"")],
            "suspend": lambda: [("PowerState", "Suspend", ["opType=2"]), (automation.SUSPEND, now)],
            "powerOff": lambda: [("PowerState", "PowerOff", ["opType=2"]),
                                 (automation.POWER_OFF, now)],
            "reset": lambda: [("PowerState", "Reset", ["opType=2"]), (automation.RESET, now)],
            "hotAdd": lambda: [(automation.ADD, struct.pack("<iIiI", 54, len(card), 0, len(network))
                                + card + network)],
            "share": lambda: [("Disk", "SetSharing", ["deviceLabel=sata0:1"])],
            "shrink": lambda: [("Disk", "ShrinkDisk", ["deviceLabel=sata0:1"])],
            "move": lambda: [("Migrate", "PrepareSource", ["spec=" + MOVE])],
            "pause": lambda: [("VMAutomation", "PauseVM", []), (automation.PAUSE, b"")],
        }

    def try_pair(self, first, second, door):
        """What is wrong with it; empty when nothing is."""
        self.start()
        operations = self.operations()
        ways = [operations[first](), operations[second]()]
        begun = time.monotonic()
        asked = [Asked(self.file, ways[0][door % len(ways[0])]),
                 Asked(self.file, ways[1][(door + 1) % len(ways[1])])]
        if "move" in (first, second):  # which waits for its destination, and others for its end
            for request in asked:
                request.join(3)
            self.cancel_move()
        for request in asked:
            request.join(PATIENCE)
        answers = [request.answers for request in asked]
        if "-v" in sys.argv:
            print(f"{time.monotonic() - begun:5.1f} s  {first}, {second}: {answers}", flush=True)
        self.settle(ends=not {"suspend", "powerOff"}.isdisjoint((first, second)))
        return "" if all(len(each) == 1 for each in answers) else f"{first}, {second}: {answers}"

    def cancel_move(self):
        with contextlib.suppress(EOFError, OSError):  # the machine has gone
            Asked(self.file, ("Migrate", "Cancel", [])).join(PATIENCE)

    def settle(self, ends):
        """Leaves the machine with nothing to do, or off."""
        if ends:
            self.process.wait(PATIENCE)
        else:
            self.ask(automation.UNPAUSE)
            self.ask(automation.CONSOLIDATE)
        if self.process.poll() is not None and self.process.returncode != 0:
            print(f"The process has ended with {self.process.returncode}.")
        if self.process.poll() is not None and not self.is_suspended():
            self.make()

    def is_suspended(self):
        with open(self.file) as settings:
            return ".vmss" in settings.read()


def main():
    with tempfile.TemporaryDirectory() as directory:
        machine = Machine(sys.argv[1], f"{directory}/machine")
        names = list(machine.operations())
        chosen = [name for name in sys.argv[2:] if name != "-v"] or names
        try:
            for door, (first, second) in enumerate(itertools.product(chosen, names)):
                if fault := machine.try_pair(first, second, door):
                    print(fault, flush=True)
        finally:
            machine.process.kill()


if __name__ == "__main__":
    main()
