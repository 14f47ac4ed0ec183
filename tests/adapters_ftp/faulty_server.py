"""An FTP server for anna with the password "geheim" that fails once for each file whose name asks for it. It tells the
time of its own zone, and the names of whole folders only.

faulty_server.py PORT FOLDER

  break...   the data connection ends after half a megabyte
  drop...    the connection for commands ends with it
  refuse...  the command is refused before data move
  hold...    it is not deleted
  part...    the connection for commands ends in place of deleting it
  stuck...   it is deleted, and nobody hears of that
  swap...    as break, and then another file has the name; nobody is told when files were changed
"""
import os
import sys

from pyftpdlib.authorizers import DummyAuthorizer
from pyftpdlib.handlers import DTPHandler, FTPHandler
from pyftpdlib.servers import FTPServer

os.environ["TZ"] = "IST-5:30"
PART = 500_000
failed = set()


def fails(kind, path):
    name = path.rsplit("/", 1)[-1]
    if not name.startswith(kind) or name in failed:
        return False
    failed.add(name)
    return True


class Data(DTPHandler):
    def look(self):
        if self.file_obj is None or self.get_transmitted_bytes() < PART or self._closed:
            return
        if fails("drop", self.file_obj.name):
            self.cmd_channel.close()
        elif fails("break", self.file_obj.name):
            self._resp = ("426 The transfer broke off.", print)
            self.close()
        elif fails("swap", self.file_obj.name):
            with open(self.file_obj.name, "w") as file:
                file.write("y" * 1_000_000)
            self._resp = ("426 The transfer broke off.", print)
            self.close()

    def handle_read(self):
        super().handle_read()
        self.look()

    handle_read_event = handle_read

    def send(self, data):
        sent = super().send(data)
        self.look()
        return sent


class Commands(FTPHandler):
    dtp_handler = Data
    use_sendfile = False
    use_gmt_times = False

    def ftp_STOR(self, path, mode="w"):
        if fails("refuse", path):
            self.respond("450 Not now.")
            return None
        return super().ftp_STOR(path, mode)

    def ftp_DELE(self, path):
        if fails("hold", path):
            self.respond("550 Not now.")
        elif fails("part", path):
            self.close()
        elif fails("stuck", path):
            os.remove(path)
        else:
            return super().ftp_DELE(path)
        return None

    def ftp_NLST(self, path):
        if self.fs.isdir(path):
            return super().ftp_NLST(path)
        self.respond("550 No such folder.")
        return None

    def ftp_MDTM(self, path):
        if path.rsplit("/", 1)[-1].startswith("swap"):
            self.respond("502 Not here.")
            return None
        return super().ftp_MDTM(path)


Commands.authorizer = DummyAuthorizer()
Commands.authorizer.add_user("anna", "geheim", sys.argv[2], perm="elradfmwMT")
FTPServer(("127.0.0.1", int(sys.argv[1])), Commands).serve_forever()
