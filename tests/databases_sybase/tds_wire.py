"""Commands, types and values on the wire, as a Sybase (TDS 5.0) and an SQL Server (TDS 7.1) have them.

A wire turns the packets of a client into commands: (verb, text, parameters), with parameters as (name, value, isOutput).
    SQL text       RPC name       PREPARE text       EXECUTE text       FORGET       CANCEL       LEAVE
"""
import datetime
import decimal
import re
import struct
import uuid

# name: type on the wire of a Sybase, of an SQL Server, number of the user type, bytes (0: as declared)
TYPES = {
    "char": (0x2F, 0xAF, 1, 0), "varchar": (0x27, 0xA7, 2, 0), "binary": (0x2D, 0xAD, 3, 0),
    "varbinary": (0x25, 0xA5, 4, 0), "tinyint": (0x26, 0x26, 5, 1), "smallint": (0x26, 0x26, 6, 2),
    "int": (0x26, 0x26, 7, 4), "float": (0x6D, 0x6D, 8, 8), "numeric": (0x6C, 0x6C, 10, 1),
    "money": (0x6E, 0x6E, 11, 8), "datetime": (0x6F, 0x6F, 12, 8), "bit": (0x32, 0x68, 16, 1),
    "sysname": (0x27, 0xE7, 18, 0), "text": (0x23, 0x23, 19, 16), "image": (0x22, 0x22, 20, 16),
    "smallmoney": (0x6E, 0x6E, 21, 4), "smalldatetime": (0x6F, 0x6F, 22, 4), "real": (0x6D, 0x6D, 23, 4),
    "nchar": (0x2F, 0xEF, 24, 0), "nvarchar": (0x27, 0xE7, 25, 0), "decimal": (0x6A, 0x6A, 26, 1),
    "bigint": (0x26, 0x26, 43, 8), "date": (0x7B, 0x6F, 37, 4), "timestamp": (0x25, 0xAD, 80, 8),
    "ntext": (0x23, 0x63, 99, 16), "uniqueidentifier": (0x24, 0x24, 0, 16),
    "id_t": (0x27, 0xA7, 101, 0),  # somebody's own: varchar under another name
}  # fmt: skip
ALIASES = {"integer": "int", "double": "float", "": "varchar"}
TEXTS, BYTES = {0x2F, 0x27, 0xAF, 0x23}, {0x2D, 0x25, 0xE1, 0x22}
EPOCH = datetime.datetime(1900, 1, 1)


class Refused(Exception):
    def __init__(self, number, text, severity=16):
        super().__init__(text)
        self.number, self.severity = number, severity


class Type:
    def __init__(self, declared):
        name, size, scale = re.match(r"\s*(\w*)\s*(?:\(\s*(\d+)\s*(?:,\s*(\d+)\s*)?\))?", declared or "").groups()
        name = ALIASES.get(name.lower(), name.lower())
        self.name = name if name in TYPES else "varchar"
        self.wire, self.wire7, self.user, self.size = TYPES[self.name]
        self.precision, self.scale = int(size or 18), int(scale or 0)
        self.is_text, self.is_bytes = self.wire in TEXTS, self.wire in BYTES
        self.is_long = self.name in ("text", "ntext", "image")
        if self.name in ("numeric", "decimal"):
            self.size = 1 + ((10**self.precision - 1).bit_length() + 7) // 8
        self.size = self.size or int(size or 255)
        if self.size > 255 and self.wire in (0x27, 0x2F, 0x25, 0x2D):
            self.wire = 0xAF if self.is_text else 0xE1

    def stored(self, value, converts=False):
        """What a column keeps of it. An SQL Server converts texts to numbers, a Sybase does not."""
        if value is None:
            return None
        if self.is_text and not self.is_long:
            value = str(value)[: self.size]
            return value.ljust(self.size) if self.name in ("char", "nchar") else value
        if self.is_bytes and not self.is_long:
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
            if converts and re.fullmatch(r"\s*-?\d+\s*", value):
                return int(value)
            raise Refused(257, "Implicit conversion from datatype 'VARCHAR' to '%s' is not allowed." % self.name.upper())
        return value


def moment(text):
    found = re.match(r"\s*(\d{4})-?(\d\d)-?(\d\d)(?:\s+(\d+):(\d+)(?::(\d+)(?:\.(\d+))?)?)?\s*$", text)
    try:
        year, month, day, hour, minute, second = (int(part or 0) for part in found.groups()[:6])
        return datetime.datetime(year, month, day, hour, minute, second, int((found[7] or "0").ljust(6, "0")[:6]))
    except (AttributeError, ValueError):
        raise Refused(247, "Arithmetic overflow during implicit conversion of VARCHAR value '%s' to a DATETIME." % text)


def counted(data):
    return struct.pack("<H", len(data)) + data


class Reader:
    def __init__(self, data):
        self.data, self.at = data, 0

    def __bool__(self):
        return self.at < len(self.data)

    def take(self, count):
        self.at += count
        return self.data[self.at - count : self.at]

    def number(self, form):
        return struct.unpack(form, self.take(struct.calcsize(form)))[0]

    def text(self, form="<B"):
        return self.take(self.number(form)).decode()

    def wide(self, form="<B"):
        return self.take(2 * self.number(form)).decode("utf-16-le")


class Wire:
    """What both have in common."""

    def __init__(self):
        self.prepared, self.name = {}, None

    @staticmethod
    def done(status, count=0, token=0xFD):
        return struct.pack("<BHHI", token, status, 0, max(count, 0))

    def encoded(self, value, kind):
        """A value that is no text, or has no characters of its own: its length and its bytes."""
        if value is None:
            return b"\0"
        if kind.wire == 0x26:
            data = struct.pack({1: "<B", 2: "<h", 4: "<i", 8: "<q"}[kind.size], int(value))
        elif kind.wire == 0x32:
            data = bytes([int(bool(value))])
        elif kind.wire == 0x24:
            data = uuid.UUID(value).bytes_le
        elif kind.wire == 0x6D:
            data = struct.pack("<f" if kind.size == 4 else "<d", float(value))
        elif kind.wire == 0x6E:
            units = int(decimal.Decimal(str(value)).scaleb(4).to_integral_value())
            data = struct.pack("<i", units) if kind.size == 4 else struct.pack("<iI", units >> 32, units & 0xFFFFFFFF)
        elif kind.wire in (0x6C, 0x6A):
            units = int(decimal.Decimal(str(value)).scaleb(kind.scale).to_integral_value())
            data = self.digits(units, kind.size - 1)
        else:
            since = moment(value) - EPOCH
            if kind.name == "smalldatetime":
                data = struct.pack("<HH", since.days, since.seconds // 60)
            elif kind.name == "date" and self.has_dates:
                data = struct.pack("<i", since.days)
            else:
                data = struct.pack("<iI", since.days, round((since.seconds + since.microseconds / 1e6) * 300))
        return bytes([len(data)]) + data

    def decoded(self, data, wire, scale):
        if wire in (0x26, 0x68):
            return int.from_bytes(data, "little", signed=len(data) > 1)
        if wire == 0x24:
            return str(uuid.UUID(bytes_le=data)).upper()
        if wire == 0x6D:
            return struct.unpack("<f" if len(data) == 4 else "<d", data)[0]
        if wire == 0x6E:
            units = struct.unpack("<i", data)[0] if len(data) == 4 else int.from_bytes(data[4:] + data[:4], "little", signed=True)
            return str(decimal.Decimal(units).scaleb(-4))
        if wire in (0x6C, 0x6A):
            return str(decimal.Decimal(self.units(data)).scaleb(-scale))
        if wire == 0xBB:  # microseconds, from the year 0 on
            since = datetime.timedelta(-366, microseconds=int.from_bytes(data, "little"))
            return (datetime.datetime.min + since).isoformat(" ", "milliseconds")
        days, ticks = struct.unpack("<HH" if len(data) == 4 else "<iI", data)
        ticks *= 18000 if len(data) == 4 else 1
        return (EPOCH + datetime.timedelta(days, ticks / 300)).isoformat(" ", "milliseconds")


# ---- Sybase


def short(text):
    data = text.encode()
    return bytes([len(data)]) + data


class SybaseWire(Wire):
    WIDE = {0x23, 0x22, 0xAF, 0xE1}  # their lengths have four bytes
    LONG = {0x23, 0x22}  # TEXT and IMAGE, which have a pointer and a time
    FIXED = {0x30: "<B", 0x34: "<h", 0x38: "<i", 0xBF: "<q", 0x32: "<B", 0x3B: "<f", 0x3E: "<d"}
    has_dates = True

    def login(self, data):
        return data[31 : 31 + data[61]].decode(), data[62 : 62 + data[92]]

    def welcome(self, isLetIn):
        return b"\xad" + counted(bytes([5 if isLetIn else 6]) + b"\x05\0\0\0" + short("srv") + b"\x0f\0\0\0")

    def database(self, name):
        return b"\xe3" + counted(b"\1" + short(name) + short(""))

    def error(self, refused):
        return b"\xe5" + counted(
            struct.pack("<IBB", refused.number, 1, refused.severity) + short("") + b"\0\0\0"
            + counted(str(refused).encode()) + short("srv") + short("") + b"\1\0")  # fmt: skip

    def described(self, name, kind, status):
        sizes = b"" if kind.wire == 0x32 else struct.pack("<I" if kind.wire in self.WIDE else "<B", min(kind.size, 0x7FFFFFFF))
        if kind.wire in self.LONG:
            sizes = struct.pack("<IH", 0x7FFFFFFF, 0)
        if kind.wire in (0x6C, 0x6A):
            sizes += bytes([kind.precision, kind.scale])
        return short(name) + struct.pack("<BIB", status, kind.user, kind.wire) + sizes + b"\0"

    def columns(self, names, kinds, own, filled):
        columns = [self.described(name, kind, 0x30) for name, kind in zip(names, kinds)]
        return b"\xee" + counted(struct.pack("<H", len(names)) + b"".join(columns))

    def outputs(self, results):
        if not results:
            return b""
        columns = b"".join(self.described(name, kind, 1) for name, kind, _ in results)
        values = b"".join(self.encoded(value, kind) for _, kind, value in results)
        return b"\xec" + counted(struct.pack("<H", len(results)) + columns) + b"\xd7" + values

    def encoded(self, value, kind):
        if kind.wire == 0x32:
            return bytes([int(bool(value))])
        if not (kind.is_text or kind.is_bytes):
            return super().encoded(value, kind)
        if value is None:
            return b"\0\0\0\0" if kind.wire in (0xAF, 0xE1) else b"\0"
        data = value if isinstance(value, bytes) else str(value).encode()
        if kind.is_long:
            return b"\x10" + b"p" * 16 + b"t" * 8 + struct.pack("<I", len(data)) + data
        data = data or (b" " if kind.is_text else b"")  # an empty text is a blank there
        return struct.pack("<I" if kind.wire in self.WIDE else "<B", len(data)) + data

    @staticmethod
    def digits(units, size):
        return bytes([units < 0]) + abs(units).to_bytes(size, "big")

    @staticmethod
    def units(data):
        return int.from_bytes(data[1:], "big") * (-1 if data[0] else 1)

    def formats(self, reader):
        """Parameters as the client tells them: name, isOutput, type, scale."""
        reader.number("<H")
        out = []
        for _ in range(reader.number("<H")):
            name, status, _, wire, scale = reader.text(), *struct.unpack("<BIB", reader.take(6)), 0
            if wire not in self.FIXED:
                reader.number("<I" if wire in self.WIDE else "<B")
            if wire in self.LONG:
                reader.text("<H")
            if wire in (0x6C, 0x6A):
                _, scale = reader.take(2)
            if wire == 0xBB:
                reader.take(1)
            reader.text()
            out.append((name, status & 1, wire, scale))
        return out

    def value(self, reader, wire, scale):
        if wire in self.FIXED:
            return reader.number(self.FIXED[wire])
        if wire in self.LONG and reader.take(reader.number("<B")):
            reader.take(8)
        elif wire in self.LONG:
            return None
        data = reader.take(reader.number("<I" if wire in self.WIDE else "<B"))
        if not data and wire not in self.LONG:
            return None
        return data.decode() if wire in TEXTS else data if wire in BYTES else self.decoded(data, wire, scale)

    def command(self, kind, data):
        reader, command, formats, values = Reader(data), ("", ""), [], []
        if kind == 6:
            return "CANCEL", "", []
        while reader:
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
                command = self.dynamic(Reader(reader.take(reader.number("<H"))))
            elif token == 0xEC:
                formats = self.formats(reader)
            elif token == 0xD7:
                values = [self.value(reader, wire, scale) for _, _, wire, scale in formats]
            elif token == 0x71:
                return "LEAVE", "", []
            else:
                reader.take(reader.number("<H"))  # options
        return *command, [(name, value, out) for (name, out, _, _), value in zip(formats, values)]

    def dynamic(self, reader):
        """A statement is prepared under a name ("create proc NAME as ..."), executed, and given up."""
        action, _, self.name = reader.number("<B"), reader.number("<B"), reader.text()
        if action == 1:
            self.prepared[self.name] = reader.text("<H").split(" as ", 1)[1]
        return {1: "PREPARE", 2: "EXECUTE", 4: "FORGET"}[action], self.prepared[self.name]

    def before(self, verb):
        return b"\xe7" + counted(b"\x20\0" + short(self.name)) if verb in ("PREPARE", "EXECUTE", "FORGET") else b""

    def results(self):
        return []


# ---- SQL Server


def wide(text, form="<B"):
    return struct.pack(form, len(text)) + text.encode("utf-16-le")


class SqlServerWire(Wire):
    COLLATION = b"\x09\x04\xd0\x00\x34"  # windows-1252
    SHORT = {0xAF, 0xA7, 0xEF, 0xE7, 0xAD, 0xA5}  # their lengths have two bytes
    WIDE = {0xEF, 0xE7, 0x63}  # characters of two bytes
    PREPARED = {10: "sp_executesql", 11: "sp_prepare", 12: "sp_execute", 13: "sp_prepexec", 15: "sp_unprepare"}
    has_dates = False

    def login(self, data):
        texts = [struct.unpack("<HH", data[at : at + 4]) for at in (40, 44)]
        user, password = (data[at : at + 2 * count] for at, count in texts)
        plain = bytes(((byte ^ 0xA5) & 0xF) << 4 | (byte ^ 0xA5) >> 4 for byte in password)
        return user.decode("utf-16-le"), plain.decode("utf-16-le").encode()

    def welcome(self, isLetIn):
        if not isLetIn:
            return b""
        collation = b"\xe3" + counted(b"\7\5" + self.COLLATION + b"\0")
        return collation + b"\xad" + counted(b"\x01\x71\0\0\x01" + wide("Microsoft SQL Server") + b"\x0a\0\x06\x40")

    def database(self, name):
        return b"\xe3" + counted(b"\1" + wide(name) + wide(""))

    def error(self, refused):
        return b"\xaa" + counted(
            struct.pack("<IBB", refused.number, 1, refused.severity) + wide(str(refused), "<H") + wide("srv") + wide("")
            + struct.pack("<H", 1))  # fmt: skip

    def described(self, kind, flags=0x09):
        out = struct.pack("<HHB", kind.user if kind.name == "timestamp" else 0, flags, kind.wire7)
        if kind.is_long:
            out += struct.pack("<I", 0x7FFFFFFF) + (b"" if kind.is_bytes else self.COLLATION) + wide("", "<H")
        elif kind.wire7 in self.SHORT:
            size = kind.size * (2 if kind.wire7 in self.WIDE else 1)
            out += struct.pack("<H", size) + (b"" if kind.is_bytes else self.COLLATION)
        else:
            out += bytes([8 if kind.name == "date" else kind.size])
        return out + (bytes([kind.precision, kind.scale]) if kind.wire in (0x6C, 0x6A) else b"")

    def columns(self, names, kinds, own, filled):
        flags = [8 + 16 * (name in own) + (name not in filled) for name in names]
        columns = [self.described(kind, flag) + wide(name) for name, kind, flag in zip(names, kinds, flags)]
        return b"\x81" + struct.pack("<H", len(names)) + b"".join(columns)

    def outputs(self, results):
        out = b""
        for at, (name, kind, value) in enumerate(results):
            out += b"\xac" + struct.pack("<H", at) + wide(name) + b"\1" + self.described(kind, 0) + self.encoded(value, kind)
        return out

    def encoded(self, value, kind):
        if not (kind.is_text or kind.is_bytes):
            return super().encoded(value, kind)
        if value is None:
            return b"\0" if kind.is_long else b"\xff\xff"
        charset = "utf-16-le" if kind.wire7 in self.WIDE else "cp1252"
        data = value if isinstance(value, bytes) else str(value).encode(charset, "replace")
        if kind.is_long:
            return b"\x10" + b"p" * 16 + b"t" * 8 + struct.pack("<I", len(data)) + data
        return counted(data)

    @staticmethod
    def digits(units, size):
        return bytes([units >= 0]) + abs(units).to_bytes(size, "little")

    @staticmethod
    def units(data):
        return int.from_bytes(data[1:], "little") * (1 if data[0] else -1)

    def parameter(self, reader):
        name, status, wire, scale = reader.wide(), reader.number("<B"), reader.number("<B"), 0
        isBytes = wire in (0xAD, 0xA5, 0x22)
        if wire in (0x23, 0x63, 0x22):
            reader.take(4 if isBytes else 9)
            size = reader.number("<i")
        elif wire in self.SHORT:
            reader.take(2 if isBytes else 7)
            size = reader.number("<h")
        else:
            reader.take(1)
            if wire in (0x6C, 0x6A):
                _, scale = reader.take(2)
            size = reader.number("<B") or -1
        if size == -1:
            return name, None, status & 1
        data = reader.take(size & 0xFFFF if wire in self.SHORT else size)
        if wire in self.WIDE:
            value = data.decode("utf-16-le")
        elif wire in self.SHORT | {0x23, 0x22}:
            value = data if isBytes else data.decode("cp1252")
        else:
            value = self.decoded(data, wire, scale)
        return name, value, status & 1

    def command(self, kind, data):
        reader, self.name = Reader(data), None
        if kind == 6:
            return "CANCEL", "", []
        if kind == 1:
            return "SQL", data.decode("utf-16-le"), []
        size = reader.number("<H")
        name = self.PREPARED[reader.number("<H")] if size == 0xFFFF else reader.take(2 * size).decode("utf-16-le")
        reader.take(2)
        parameters = []
        while reader and reader.data[reader.at] != 0x80:
            parameters.append(self.parameter(reader))
        if name not in self.PREPARED.values():
            return "RPC", name, parameters
        # A statement is prepared, executed and given up by its number; "@P1" is its first value.
        values = [value for _, value, _ in parameters]
        text = values[0] if name == "sp_executesql" else values[2] if name in ("sp_prepare", "sp_prepexec") else self.prepared[values[0]]
        text = re.sub(r"@P(\d+)", r"?\1", text)
        if name in ("sp_prepare", "sp_prepexec"):
            self.name = len(self.prepared) + 1
            self.prepared[self.name] = text
        if name in ("sp_prepare", "sp_unprepare"):
            return "PREPARE" if name == "sp_prepare" else "FORGET", text, []
        return "EXECUTE", text, parameters[{"sp_execute": 1, "sp_executesql": 2, "sp_prepexec": 3}[name] :]

    def before(self, verb):
        return b""

    def results(self):
        """Whoever prepares a statement is told its number."""
        return [("", Type("int"), self.name)] if self.name else []
