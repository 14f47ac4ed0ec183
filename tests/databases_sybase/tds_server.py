"""A small server on 127.0.0.1 that speaks the wire protocol of Sybase (TDS 5.0) over an SQLite file.

    tds_server.py PORT FILE [LOG]

The log has a line a command, as it came: "SQL text", "RPC name", "CANCEL". Databases are main and tempdb; users dbo,
guest, and any other, who is a plain one. The table "ann.T" of the file is T of ann. Procedures of users are rows of
the table procs (name, parameters, body): "@a int, @b varchar(9) output" and an SQL text whose row fills the outputs.
"""
import datetime
import decimal
import re
import socketserver
import sqlite3
import struct
import sys
import traceback
import uuid

FILE, LOG = sys.argv[2], open(sys.argv[3] if len(sys.argv) > 3 else "/dev/null", "a", buffering=1)

# name: type on the wire, number of the user type, bytes (0: as declared)
TYPES = {
    "char": (0x2F, 1, 0), "varchar": (0x27, 2, 0), "binary": (0x2D, 3, 0), "varbinary": (0x25, 4, 0),
    "tinyint": (0x26, 5, 1), "smallint": (0x26, 6, 2), "int": (0x26, 7, 4), "float": (0x6D, 8, 8),
    "numeric": (0x6C, 10, 1), "money": (0x6E, 11, 8), "datetime": (0x6F, 12, 8), "bit": (0x32, 16, 1),
    "sysname": (0x27, 18, 0), "text": (0x23, 19, 16), "image": (0x22, 20, 16), "smallmoney": (0x6E, 21, 4),
    "smalldatetime": (0x6F, 22, 4), "real": (0x6D, 23, 4), "nchar": (0x2F, 24, 0), "nvarchar": (0x27, 25, 0),
    "decimal": (0x6A, 26, 1), "bigint": (0x26, 43, 8), "date": (0x7B, 37, 4), "timestamp": (0x25, 80, 8),
    "id_t": (0x27, 101, 0),  # somebody's own: varchar under another name
    "uniqueidentifier": (0x24, 0, 16),
}
# As ODBC counts them; all others are VARCHAR.
ODBC_TYPES = {"char": 1, "int": 4, "smallint": 5, "tinyint": -6, "bigint": -5, "float": 6, "real": 7, "numeric": 2,
              "decimal": 3, "money": 3, "bit": -7, "datetime": 93, "text": -1, "image": -4, "uniqueidentifier": -11}  # fmt: skip
# What drivers ask a server for: parameters, and the rows that answer.
SYSTEM_PROCEDURES = {
    "sp_tables": ("@table_name sysname, @table_owner sysname, @table_qualifier sysname, @table_type varchar(99)", """
        select 'main' as TABLE_QUALIFIER, u.name as TABLE_OWNER, o.name as TABLE_NAME,
               case o.type when 'U' then 'TABLE' else 'VIEW' end as TABLE_TYPE, null as REMARKS
        from sysobjects o join sysusers u on u.uid = o.uid where o.type in ('U', 'V') and :table_qualifier is null
        and u.name like coalesce(:table_owner, '%') and o.name like coalesce(:table_name, '%')
        and (:table_type is null or :table_type like case o.type when 'U' then '%TABLE%' else '%VIEW%' end)
        union select name, null, null, null, null from sysdatabases where :table_qualifier = '%'"""),
    "sp_stored_procedures": ("@sp_name sysname, @sp_owner sysname, @sp_qualifier sysname", """
        select 'main' as PROCEDURE_QUALIFIER, u.name as PROCEDURE_OWNER, o.name || ';1' as PROCEDURE_NAME
        from sysobjects o join sysusers u on u.uid = o.uid
        where o.type = 'P' and u.name like coalesce(:sp_owner, '%') and o.name like coalesce(:sp_name, '%')"""),
    "sp_sproc_columns": ("@procedure_name sysname, @procedure_owner sysname, @procedure_qualifier sysname, @column_name sysname", """
        select 'main' as PROCEDURE_QUALIFIER, u.name as PROCEDURE_OWNER, o.name || ';1' as PROCEDURE_NAME,
               c.name as COLUMN_NAME, c.status2 as COLUMN_TYPE, odbc_type(t.name) as DATA_TYPE, t.name as TYPE_NAME,
               coalesce(nullif(c.prec, 18), c.length) as "PRECISION", c.length as LENGTH, c.scale as SCALE
        from (select id, colid, name, status2, usertype, prec, length, scale from syscolumns
              union select id, 0, '@RETURN_VALUE', 5, 7, 10, 4, 0 from sysobjects) c
        join sysobjects o on o.id = c.id join sysusers u on u.uid = o.uid join systypes t on t.usertype = c.usertype
        where o.type = 'P' and o.name like :procedure_name and u.name like coalesce(:procedure_owner, '%')
        order by o.id, c.colid"""),
}  # fmt: skip
ALIASES = {"integer": "int", "numeric": "numeric", "double": "float", "": "varchar"}
TEXTS, BYTES = {0x2F, 0x27, 0xAF, 0x23}, {0x2D, 0x25, 0xE1, 0x22}
WIDE = {0x23, 0x22, 0xAF, 0xE1}  # their lengths have four bytes
LONG = {0x23, 0x22}  # TEXT and IMAGE, which have a pointer and a time
FIXED = {0x30: "<B", 0x34: "<h", 0x38: "<i", 0xBF: "<q", 0x32: "<B", 0x3B: "<f", 0x3E: "<d"}
EPOCH = datetime.datetime(1900, 1, 1)
PROCEDURES = {}  # "create proc" of any session


class Refused(Exception):
    def __init__(self, number, text, severity=16):
        super().__init__(text)
        self.number, self.severity = number, severity


class Type:
    def __init__(self, declared):
        name, size, scale = re.match(r"\s*(\w*)\s*(?:\(\s*(\d+)\s*(?:,\s*(\d+)\s*)?\))?", declared or "").groups()
        name = ALIASES.get(name.lower(), name.lower())
        self.name = name if name in TYPES else "varchar"
        self.wire, self.user, self.size = TYPES[self.name]
        self.precision, self.scale = int(size or 18), int(scale or 0)
        if self.name in ("numeric", "decimal"):
            self.size = 1 + ((10**self.precision - 1).bit_length() + 7) // 8
        self.size = self.size or int(size or 255)
        if self.size > 255 and self.wire in (0x27, 0x2F, 0x25, 0x2D):
            self.wire = 0xAF if self.wire in (0x27, 0x2F) else 0xE1

    def stored(self, value):
        """What a column keeps of it."""
        if value is None:
            return None
        if self.wire in TEXTS and self.name != "text":
            value = str(value)[: self.size]
            return value.ljust(self.size) if self.name in ("char", "nchar") else value
        if self.wire in BYTES and self.name != "image":
            value = bytes(value)[: self.size]
            return value.ljust(self.size, b"\0") if self.name == "binary" else value
        if self.name in ("datetime", "smalldatetime", "date") and isinstance(value, str):
            return moment(value).isoformat(" ", "milliseconds" if self.name == "datetime" else "seconds")
        if self.name == "uniqueidentifier":
            try:
                return str(uuid.UUID(value)).upper()
            except ValueError:
                raise Refused(8169, "Conversion failed when converting from a character string to uniqueidentifier.")
        if self.name in ("int", "smallint", "tinyint", "bigint", "bit") and isinstance(value, str):
            raise Refused(257, "Implicit conversion from datatype 'VARCHAR' to '%s' is not allowed." % self.name.upper())
        return value


def moment(text):
    found = re.match(r"\s*(\d{4})-?(\d\d)-?(\d\d)(?:\s+(\d+):(\d+)(?::(\d+)(?:\.(\d+))?)?)?\s*$", text)
    try:
        year, month, day, hour, minute, second = (int(part or 0) for part in found.groups()[:6])
        return datetime.datetime(year, month, day, hour, minute, second, int((found[7] or "0").ljust(6, "0")[:6]))
    except (AttributeError, ValueError):
        raise Refused(247, "Arithmetic overflow during implicit conversion of VARCHAR value '%s' to a DATETIME." % text)


# ---- Values on the wire


def short(text):
    data = text.encode()
    return bytes([len(data)]) + data


def described(name, kind, status=0x30):
    sizes = b"" if kind.wire == 0x32 else struct.pack("<I" if kind.wire in WIDE else "<B", min(kind.size, 0x7FFFFFFF))
    if kind.wire in LONG:
        sizes = struct.pack("<IH", 0x7FFFFFFF, 0)
    if kind.wire in (0x6C, 0x6A):
        sizes += bytes([kind.precision, kind.scale])
    return short(name) + struct.pack("<BIB", status, kind.user, kind.wire) + sizes + b"\0"


def encoded(value, kind):
    if kind.wire == 0x32:
        return bytes([int(bool(value))])
    if value is None:
        return b"\0\0\0\0" if kind.wire in (0xAF, 0xE1) else b"\0"
    if kind.wire in TEXTS | BYTES:
        data = value if isinstance(value, bytes) else str(value).encode()
        if kind.wire in LONG:
            return b"\x10" + b"p" * 16 + b"t" * 8 + struct.pack("<I", len(data)) + data
        data = data or (b" " if kind.wire in TEXTS else b"")  # an empty text is a blank there
        return struct.pack("<I" if kind.wire in WIDE else "<B", len(data)) + data
    if kind.wire == 0x26:
        data = struct.pack({1: "<B", 2: "<h", 4: "<i", 8: "<q"}[kind.size], int(value))
    elif kind.wire == 0x24:
        data = uuid.UUID(value).bytes_le
    elif kind.wire == 0x6D:
        data = struct.pack("<f" if kind.size == 4 else "<d", float(value))
    elif kind.wire == 0x6E:
        units = int(decimal.Decimal(str(value)).scaleb(4).to_integral_value())
        data = struct.pack("<i", units) if kind.size == 4 else struct.pack("<iI", units >> 32, units & 0xFFFFFFFF)
    elif kind.wire in (0x6C, 0x6A):
        units = int(decimal.Decimal(str(value)).scaleb(kind.scale).to_integral_value())
        data = bytes([units < 0]) + abs(units).to_bytes(kind.size - 1, "big")
    else:
        since = moment(value) - EPOCH
        if kind.name == "smalldatetime":
            data = struct.pack("<HH", since.days, since.seconds // 60)
        elif kind.name == "date":
            data = struct.pack("<i", since.days)
        else:
            data = struct.pack("<iI", since.days, round((since.seconds + since.microseconds / 1e6) * 300))
    return bytes([len(data)]) + data


class Reader:
    def __init__(self, data):
        self.data, self.at = data, 0

    def take(self, count):
        self.at += count
        return self.data[self.at - count : self.at]

    def number(self, form):
        return struct.unpack(form, self.take(struct.calcsize(form)))[0]

    def text(self, form="<B"):
        return self.take(self.number(form)).decode()

    def formats(self):
        """Parameters as the client tells them: name, isOutput, type, scale."""
        self.number("<H")
        out = []
        for _ in range(self.number("<H")):
            name, status, _, wire, scale = self.text(), *struct.unpack("<BIB", self.take(6)), 0
            if wire not in FIXED:
                self.number("<I" if wire in WIDE else "<B")
            if wire in LONG:
                self.text("<H")
            if wire in (0x6C, 0x6A):
                _, scale = self.take(2)
            if wire == 0xBB:
                self.take(1)
            self.text()
            out.append((name, status & 1, wire, scale))
        return out

    def value(self, wire, scale):
        if wire in FIXED:
            return self.number(FIXED[wire])
        if wire in LONG and self.take(self.number("<B")):
            self.take(8)
        elif wire in LONG:
            return None
        data = self.take(self.number("<I" if wire in WIDE else "<B"))
        if not data and wire not in LONG:
            return None
        if wire in TEXTS:
            return data.decode()
        if wire in BYTES:
            return data
        if wire == 0x26:
            return int.from_bytes(data, "little", signed=len(data) > 1)
        if wire == 0x6D:
            return struct.unpack("<f" if len(data) == 4 else "<d", data)[0]
        if wire == 0x6E:
            units = struct.unpack("<i", data)[0] if len(data) == 4 else int.from_bytes(data[4:] + data[:4], "little", signed=True)
            return str(decimal.Decimal(units).scaleb(-4))
        if wire in (0x6C, 0x6A):
            units = decimal.Decimal(int.from_bytes(data[1:], "big")).scaleb(-scale)
            return str(-units if data[0] else units)
        if wire == 0xBB:  # microseconds, from the year 0 on
            since = datetime.timedelta(-366, microseconds=int.from_bytes(data, "little"))
            return (datetime.datetime.min + since).isoformat(" ", "milliseconds")
        days, ticks = struct.unpack("<iI", data)
        return (EPOCH + datetime.timedelta(days, ticks / 300)).isoformat(" ", "milliseconds")


# ---- SQL


def translated(sql):
    """Outside of quotes: databases and owners fall away, 0x... is a binary value."""

    def change(found):
        if found[1] is not None:
            return found[1]
        if found[2] is not None:
            return "X'%s'" % found[2]
        if found[3].lower() in ("dbo", ""):
            return ""
        return '"%s.%s"' % (found[3], found[4])

    text = r"('(?:[^']|'')*'|\[[^\]]*\])|\b0x([0-9a-fA-F]*)\b|"
    sql = re.sub(text + r"\b(?:main|tempdb|master)\.(?:dbo)?(\.)", lambda f: f[0] if f[1] or f[2] is not None else "", sql)
    return re.sub(text + r"\b(dbo|ann)\.(?:(?<=ann\.)(\w+))?", change, sql)


class Session(socketserver.BaseRequestHandler):
    def handle(self):
        self.out, self.prepared = b"", {}
        self.isOpen = False  # a transaction, which SQLite begins with its first change: nobody waits for readers
        try:
            kind, login = self.receive()
            self.user = login[31 : 31 + login[61]].decode()
            if login[62 : 62 + login[92]] == b"wrong":
                self.message(Refused(4002, "Login failed.", 14))
                self.answer(b"\xad" + self.counted(b"\x06\x05\0\0\0" + short("srv") + b"\x0f\0\0\0") + self.done(2))
                return
            if self.user == "silent":
                self.request.recv(1)
                return
            self.db = sqlite3.connect(FILE, isolation_level=None, timeout=2)
            self.functions()
            self.answer(b"\xad" + self.counted(b"\x05\x05\0\0\0" + short("srv") + b"\x0f\0\0\0") + self.done(0))
            while True:
                kind, data = self.receive()
                if kind == 6:
                    LOG.write("CANCEL\n")
                    self.answer(self.done(0x20))
                elif kind == 15:
                    self.tokens(Reader(data))
        except (ConnectionError, EOFError):
            pass

    def receive(self):
        data, last = b"", 0
        while not last:
            head = self.exactly(8)
            last = head[1] & 1
            data += self.exactly(struct.unpack(">H", head[2:4])[0] - 8)
        return head[0], data

    def exactly(self, count):
        data = b""
        while len(data) < count:
            piece = self.request.recv(count - len(data))
            if not piece:
                raise EOFError
            data += piece
        return data

    def answer(self, data):
        data, self.out = self.out + data, b""
        for at in range(0, len(data), 504):
            piece = data[at : at + 504]
            last = at + 504 >= len(data)
            self.request.sendall(struct.pack(">BBH4x", 4, last, len(piece) + 8) + piece)

    @staticmethod
    def counted(data):
        return struct.pack("<H", len(data)) + data

    def done(self, status, count=0, token=0xFD):
        return struct.pack("<BHHI", token, status, 0, max(count, 0))

    def message(self, refused):
        text = str(refused).encode()
        self.out += b"\xe5" + self.counted(
            struct.pack("<IBB", refused.number, 1, refused.severity) + short("") + b"\0\0\0"
            + self.counted(text) + short("srv") + short("") + b"\1\0")  # fmt: skip

    def functions(self):
        names = {"dbo": 1, "guest": 2}
        for name, count, function in (
            ("user_id", 0, lambda: names.get(self.user, 3)),
            ("object_id", 1, lambda name: self.objects().get(re.sub(r"^\w+\.(?=.*\.)", "", name))),
            ("db_name", 0, lambda: "main"),
            ("odbc_type", 1, lambda name: ODBC_TYPES.get(name, 12)),
            ("newid", 0, lambda: str(uuid.uuid4()).upper()),
            ("getdate", 0, lambda: datetime.datetime.now().isoformat(" ", "milliseconds")),
        ):  # fmt: skip
            self.db.create_function(name, count, function)

    # ---- The catalog

    def objects(self):
        """Ids by "owner.name" and, of dbo, ".name" and "name"."""
        ids = {}
        rows = list(self.db.execute("select rowid, name from main.sqlite_master where type in ('table', 'view')"))
        if any(name == "procs" for _, name in rows):
            rows += [(10000 + at, name) for at, name in self.db.execute("select rowid, name from procs")]
        for number, name in rows:
            owner, _, plain = name.rpartition(".")
            ids[(owner or "dbo") + "." + plain] = number
            if not owner:
                ids["." + name] = ids[name] = number
        return ids

    def catalog(self):
        run = self.db.execute
        for table in ("sysobjects (id, name, uid, type)", "sysusers (uid, name)", "sysdatabases (name)",
                      "syscolumns (id, number, colid, status, status2, type, length, usertype, name, prec, scale)",
                      "systypes (usertype, name)", "syslogins (suid, name)", "sysloginroles (suid, srid)"):  # fmt: skip
            name = table.split()[0]
            run("drop table if exists temp." + name)
            run("create temp table " + table)
        run("insert into sysusers values (1, 'dbo'), (2, 'guest'), (3, 'ann')")
        run("insert into sysdatabases values ('main'), ('tempdb'), ('secret')")
        run("insert into syslogins values (1, 'dbo'), (3, 'ann')")
        self.db.executemany("insert into systypes values (?, ?)", [(kind[1], name) for name, kind in TYPES.items()])
        kinds = dict(run("select rowid, type from main.sqlite_master"))
        users = {"dbo": 1, "guest": 2, "ann": 3}
        for name, number in self.objects().items():
            owner, _, plain = name.partition(".")
            if owner not in users or not plain:
                continue
            kind = {"table": "U", "view": "V"}.get(kinds.get(number), "P")
            run("insert into sysobjects values (?, ?, ?, ?)", (number, plain, users[owner], kind))
            columns = []
            if kind == "P":
                for at, (name, declared, out) in enumerate(self.parameters(plain)):
                    columns.append((name, declared, 0, 2 if out else 1, at + 1))
            else:
                for at, name, declared, filled, _, key in run("pragma table_info('%s')" % (plain if owner == "dbo" else owner + "." + plain)):
                    columns.append((name, declared, 128 if key else 0 if filled else 8, 0, 0))
            for at, (name, declared, status, passing, number2) in enumerate(columns):
                t = Type(declared)
                run("insert into syscolumns values (?,?,?,?,?,?,?,?,?,?,?)",
                    (number, number2, at + 1, status, passing, t.wire, t.size, t.user, name, t.precision, t.scale))  # fmt: skip

    def parameters(self, name):
        found = self.db.execute("select parameters from procs where name = ?", (name,)).fetchone()
        return self.declared(found[0] or "") if found else []

    @staticmethod
    def declared(text):
        found = re.findall(r"(@\w+)\s+(\w+(?:\([\d, ]*\))?)\s*(=\s*NULL)?\s*(output|out)?", text, re.I)
        return [(name, kind, bool(out)) for name, kind, _, out in found]

    # ---- Commands

    def tokens(self, reader):
        command = None
        formats = []
        values = []
        while reader.at < len(reader.data):
            token = reader.number("<B")
            if token == 0x21:
                size = reader.number("<I")
                reader.take(1)
                command = ("SQL", reader.take(size - 1).decode())
            elif token == 0xE6:
                reader.number("<H")
                command = ("RPC", reader.text())
                reader.take(2)
            elif token == 0xE7:
                command = self.prepared_command(Reader(reader.take(reader.number("<H"))))
            elif token == 0xEC:
                formats = reader.formats()
            elif token == 0xD7:
                values = [reader.value(wire, scale) for _, _, wire, scale in formats]
            elif token == 0x71:  # the client leaves
                self.answer(self.done(0))
                raise EOFError
            else:
                reader.take(reader.number("<H"))  # options
                command = command or ("", "")
        if command[0]:
            LOG.write("%s %s\n" % command)
        try:
            if command[0] == "SQL":
                self.batch(command[1])
            elif command[0] == "RPC":
                self.call(command[1], [(name, value, out) for (name, out, _, _), value in zip(formats, values)])
            elif command[0] == "PREPARE":
                self.describe(command[1])
            elif command[0] == "EXECUTE":
                self.batch(command[1], self.fitting(command[1], values))
            else:
                self.out += self.done(0)
        except Refused as refused:
            self.message(refused)
            self.out += self.done(2, 0, 0xFE if command[0] == "RPC" else 0xFD)
        self.answer(b"")

    def prepared_command(self, reader):
        """A statement is prepared under a name ("create proc NAME as ..."), executed, and given up."""
        action, _, name = reader.number("<B"), reader.number("<B"), reader.text()
        if action == 1:
            self.prepared[name] = reader.text("<H").split(" as ", 1)[1]
        self.out += b"\xe7" + self.counted(b"\x20\0" + short(name))
        if action == 4:
            del self.prepared[name]
            return ("", "")
        return ("PREPARE" if action == 1 else "EXECUTE", self.prepared[name])

    def fitting(self, sql, values):
        """What the columns keep that a prepared statement changes; a text that is too long for its column is refused."""
        found = re.match(r"\s*(?:insert into|update) (\S+)(?: \((.*?)\) values)?", sql, re.I)
        if not found:
            return values
        names = found[2].split(",") if found[2] else re.findall(r"(\S+?)\s*=\s*\?", sql)
        plain = lambda name: translated(name).strip(' "[]')
        known = {row[1].lower(): Type(row[2]) for row in self.run("pragma table_info('%s')" % plain(found[1]))}
        out = []
        for value, name in zip(values, names * len(values) or [""] * len(values)):
            kind = known.get(plain(name).lower())
            if isinstance(value, str) and kind and kind.wire in TEXTS and kind.name != "text" and len(value) > kind.size:
                raise Refused(8152, "String or binary data would be truncated.")
            out.append(kind.stored(value) if kind else value)
        return out

    def describe(self, sql):
        """The columns that a statement will give, without running it."""
        if sql.lstrip().lower().startswith("select"):
            self.rows("select * from (%s) limit 0" % sql.replace("?", "null"))
        else:
            self.out += self.done(0)

    def run(self, sql, values={}):
        try:
            return self.db.execute(translated(sql), values)
        except sqlite3.IntegrityError as error:
            raise Refused(548, "Check constraint violation occurred: %s" % error)
        except (sqlite3.Error, OverflowError) as error:
            raise Refused(208 if "no such table" in str(error) else 102, str(error))

    def change(self, sql, values=()):
        if self.isOpen and not self.db.in_transaction:
            self.run("begin immediate")
        return self.run(sql, values)

    def end(self, how):
        if not self.isOpen:
            raise Refused(3902, "The transaction request has no corresponding BEGIN TRANSACTION.")
        if self.db.in_transaction:
            self.run(how)
        self.isOpen = False

    def batch(self, sql, values=()):
        low = sql.strip().lower()
        if found := re.match(r"use \[?(\w+)", low):
            if found[1] not in ("main", "tempdb"):
                raise Refused(911, "Attempt to locate entry in sysdatabases for database '%s' by name failed." % found[1])
        elif found := re.match(r"create proc(?:edure)? (\S+)\s+(.*?)\s*as\s+declare @retcode int\s+(.*?)\s+select @retcode = @@rowcount", sql, re.S):
            PROCEDURES[found[1]] = (self.declared(found[2]), found[3])
        elif found := re.match(r"drop proc(?:edure)? (\S+)", sql):
            if PROCEDURES.pop(found[1], None) is None:
                raise Refused(3701, "Cannot drop the procedure '%s', because it doesn't exist." % found[1])
        elif found := re.match(r"if @@trancount > 0 (commit|rollback)( begin transaction)?", low):
            if self.isOpen:
                self.end(found[1])
            self.isOpen = bool(found[2])
        elif found := re.match(r"(begin|commit|rollback|save) ?(?:tran\w*|work)? ?(\w*)", low):
            if found[2]:
                self.change({"save": "savepoint ", "rollback": "rollback to "}[found[1]] + found[2])
            elif found[1] == "begin":
                self.isOpen = True
            else:
                self.end(found[1])
        elif found := re.match(r"exec(?:ute)? (\S+)\s*(.*)", sql, re.I | re.S):
            values = [row for row in self.run("select " + found[2])][0] if found[2] else []
            return self.call(found[1], [("", value, 0) for value in values])
        elif low == "raise rollback":
            self.end("rollback")
            raise Refused(1205, "Your server command was chosen as the victim of a deadlock.", 13)
        elif low == "raise message":
            raise Refused(20001, "Something is wrong.")
        elif re.search(r"\bsys(objects|columns|users|types|logins|databases)\b", low):
            self.catalog()
            return self.rows(sql)
        elif low.startswith("select"):
            if "@@trancount" in low:
                sql = "select %d" % self.isOpen
            sql = sql.replace("@@spid", "1").replace("@@version", "'Adaptive Server Enterprise/of the tests'")
            return self.rows(sql, values=values)
        else:
            body, count, _ = sql.partition(" select @@rowcount")
            changed = self.change(body, values).rowcount
            if count:
                self.out += self.done(0x11, changed)
                return self.rows("select %d" % changed)
            self.out += self.done(0x10, changed)
            return
        self.out += self.done(0)

    def rows(self, sql, token=0xFD, values=()):
        cursor = self.run(sql, values)
        rows = cursor.fetchall()
        known = {}
        for table in re.findall(r"\b(?:from|join)\s+([\w.\[\]]+)", sql, re.I):
            name = translated(table).strip('[]"')
            known.update((column[1].lower(), column[2]) for column in self.db.execute("pragma table_info('%s')" % name))
        kinds = []
        names = [column[0] if re.match(r"\w+$", column[0]) and not column[0].isdigit() else "" for column in cursor.description]
        for at, name in enumerate(names):
            seen = next((row[at] for row in rows if row[at] is not None), None)
            guess = {int: "int", float: "float", bytes: "varbinary(255)"}.get(type(seen), "varchar(255)")
            kinds.append(Type(known.get(name.lower()) or guess))
        columns = b"".join(described(name, kind) for name, kind in zip(names, kinds))
        self.out += b"\xee" + self.counted(struct.pack("<H", len(names)) + columns)
        for row in rows:
            self.out += b"\xd1" + b"".join(encoded(value, kind) for value, kind in zip(row, kinds))
        self.out += self.done(0x11 if token == 0xFF else 0x10, len(rows), token)

    def call(self, name, given):
        name = re.sub(r"^(\w*\.)*", "", name)
        if name in SYSTEM_PROCEDURES:
            parameters, sql = SYSTEM_PROCEDURES[name]
            values = {parameter[1:]: None for parameter, _, _ in self.declared(parameters)}
            values.update((parameter[1:], value.strip() or None) for parameter, value, _ in given if value)
            self.catalog()
            self.rows(sql, 0xFF, values)
            self.out += b"\x79" + struct.pack("<i", 0) + self.done(0, 0, 0xFE)
            return
        found = PROCEDURES.get(name)
        isOwn = found is None
        if isOwn:
            row = self.run("select parameters, body from procs where name = ?", (name,)).fetchone()
            if not row:
                raise Refused(2812, "Stored procedure '%s' not found." % name)
            found = (self.declared(row[0] or ""), row[1])
        declared, body = found
        values = dict.fromkeys((parameter for parameter, _, _ in declared))
        kinds = {parameter: Type(kind) for parameter, kind, _ in declared}
        results, status = [], 0
        try:
            for at, (parameter, value, out) in enumerate(given):
                parameter = parameter or declared[at][0]
                values[parameter] = kinds[parameter].stored(value)
                if out:
                    results.append(parameter)
            if body.startswith("return "):
                status = int(body[7:])
            elif isOwn and body.lower().startswith("rows "):
                self.rows(body[5:], 0xFF)
            else:
                run = self.run if body.startswith("select") else self.change
                cursor = run(body, {key[1:]: value for key, value in values.items()})
                row = cursor.fetchone() if cursor.description else None
                if row:
                    outs = [parameter for parameter, _, out in declared if out]
                    values.update(zip(outs, row))
                else:
                    self.out += self.done(0x11, cursor.rowcount, 0xFF)
                    status = 0 if isOwn else max(cursor.rowcount, 0)
        except Refused as refused:
            self.message(refused)
            self.out += b"\x79" + struct.pack("<i", -6) + self.done(2, 0, 0xFE)
            return
        self.out += b"\x79" + struct.pack("<i", status)
        if results:
            columns = b"".join(described(parameter, kinds[parameter], 1) for parameter in results)
            self.out += b"\xec" + self.counted(struct.pack("<H", len(results)) + columns)
            self.out += b"\xd7" + b"".join(encoded(values[parameter], kinds[parameter]) for parameter in results)
        self.out += self.done(0, 0, 0xFE)


class Server(socketserver.ThreadingTCPServer):
    daemon_threads = allow_reuse_address = True

    def handle_error(self, request, client_address):
        traceback.print_exc(file=LOG)


with Server(("127.0.0.1", int(sys.argv[1])), Session) as server:
    server.serve_forever()
