"""A small server on 127.0.0.1 that speaks the wire protocols of Sybase and SQL Server over an SQLite file.

    tds_server.py PORT FILE [LOG]

The log has a line a command, as it came: "SQL text", "RPC name", "PREPARE text", "CANCEL". Databases are main and tempdb; users dbo,
guest, and any other, who is a plain one. The table "ann.T" of the file is T of ann. Procedures of users are rows of
the table procs (name, parameters, body): "@a int, @b varchar(9) output" and an SQL text whose row fills the outputs.
"""
import datetime
import re
import socketserver
import sqlite3
import struct
import sys
import traceback
import uuid

import tds_triggers
from tds_wire import Refused, SqlServerWire, SybaseWire, Type, TYPES

FILE, LOG = sys.argv[2], open(sys.argv[3] if len(sys.argv) > 3 else "/dev/null", "a", buffering=1)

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
PROCEDURES = {}  # "create proc" of any session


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

    sql = sql.replace("[dbo].", "")
    text = r"('(?:[^']|'')*'|\[[^\]]*\])|\b0x([0-9a-fA-F]*)\b|"
    sql = re.sub(text + r"\b(?:main|tempdb|master)\.(?:dbo)?(\.)", lambda f: f[0] if f[1] or f[2] is not None else "", sql)
    return re.sub(text + r"\b(dbo|ann)\.(?:(?<=ann\.)(\w+))?", change, sql)


class Session(socketserver.BaseRequestHandler):
    def handle(self):
        self.out, self.isInCall = bytearray(), False
        self.isOpen = False  # a transaction, which SQLite begins with its first change: nobody waits for readers
        try:
            kind, login = self.receive()
            if kind == 18:  # an SQL Server is asked first whether it encrypts
                self.answer(b"\0\0\x0b\0\6\1\0\x11\0\1\xff" + b"\x08\0\0\0\0\0" + b"\2")
                kind, login = self.receive()
            self.wire = SqlServerWire() if kind == 16 else SybaseWire()
            self.user, password = self.wire.login(login)
            if password == b"wrong":
                self.message(Refused(4002, "Login failed.", 14))
                self.answer(self.wire.welcome(False) + self.wire.done(2))
                return
            if self.user == "silent":
                self.request.recv(1)
                return
            self.db = sqlite3.connect(FILE, isolation_level=None, timeout=2)
            self.functions()
            self.answer(self.wire.database("main") + self.wire.welcome(True) + self.wire.done(0))
            while self.serve(*self.wire.command(*self.receive())):
                pass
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
        data, self.out, packets = bytes(self.out) + data, bytearray(), []
        for at in range(0, len(data), 504):
            piece = data[at : at + 504]
            last = at + 504 >= len(data)
            packets.append(struct.pack(">BBH4x", 4, last, len(piece) + 8) + piece)
        self.request.sendall(b"".join(packets))  # one by one, each would wait for the client's word

    def done(self, status, count=0):
        """The end of a statement; within a call others follow."""
        self.out += self.wire.done(status | self.isInCall, count, 0xFF if self.isInCall else 0xFD)

    def end_call(self, status=0, results=(), failed=False):
        self.out += b"\x79" + struct.pack("<i", status) + self.wire.outputs(results) + self.wire.done(2 * failed, 0, 0xFE)
        self.isInCall = False

    def give_up(self):
        """The client no longer wants the answer to its call."""
        self.receive()
        LOG.write("CANCEL\n")
        self.isInCall = False
        self.done(0x20)

    def message(self, refused):
        self.out += self.wire.error(refused)

    def functions(self):
        names = {"dbo": 1, "guest": 2}
        for name, count, function in (
            ("user_id", 0, lambda: names.get(self.user, 3)),
            ("object_id", 1, lambda name: self.objects().get(re.sub(r"^\w+\.(?=.*\.)", "", name))),
            ("db_name", 0, lambda: "main"),
            ("databasepropertyex", 2, lambda *_: "Latin1_General_CI_AS"),
            ("collationproperty", 2, lambda *_: 1252),
            ("vrx_signal", 1, tds_triggers.signal),
            ("columnproperty", 3, self.is_row_identifier),
            ("odbc_type", 1, lambda name: ODBC_TYPES.get(name, 12)),
            ("newid", 0, lambda: str(uuid.uuid4()).upper()),
            ("getdate", 0, lambda: datetime.datetime.now().isoformat(" ", "milliseconds")),
        ):  # fmt: skip
            self.db.create_function(name, count, function)

    # ---- The catalog

    def is_row_identifier(self, table, column, _):
        names = dict((number, name) for name, number in self.objects().items())
        columns = self.db.execute("select name, type from pragma_table_info(?)", (names.get(table),))
        return int(any(name == column and "rowguidcol" in declared.lower() for name, declared in columns))

    def objects(self):
        """Ids by "owner.name" and, of dbo, ".name" and "name"."""
        ids = {}
        rows = list(self.db.execute("select rowid, name from main.sqlite_master where type in ('table', 'view')"))
        if any(name == "procs" for _, name in rows):
            rows += [(10000 + at, name) for at, name in self.db.execute("select rowid, name from procs")]
        if any(name == "Trigger_Registry" for _, name in rows):
            ids[".qsp_register"] = 1  # in master only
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
        self.db.executemany("insert into systypes values (?, ?)", [(kind[2], name) for name, kind in TYPES.items()])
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

        run("insert into sysobjects select rowid, name, 1, 'TR' from main.sqlite_master where type = 'trigger'")

    def parameters(self, name):
        found = self.db.execute("select parameters from procs where name = ?", (name,)).fetchone()
        return self.declared(found[0] or "") if found else []

    @staticmethod
    def declared(text):
        found = re.findall(r"(@\w+)\s+(\w+(?:\([\d, ]*\))?)\s*(=\s*NULL)?\s*(output|out)?", text, re.I)
        return [(name, kind, bool(out)) for name, kind, _, out in found]

    # ---- Commands

    def serve(self, verb, text, parameters):
        if verb:
            LOG.write(("%s %s" % (verb, text)).rstrip() + "\n")
        self.out += self.wire.before(verb)
        self.isInCall = verb == "RPC" or verb in ("PREPARE", "EXECUTE", "FORGET") and isinstance(self.wire, SqlServerWire)
        try:
            if verb == "SQL":
                self.batch(text)
            elif verb == "RPC":
                self.call(text, parameters)
            elif verb == "PREPARE":
                self.describe(text)
            elif verb == "EXECUTE":
                self.batch(text, self.fitting(text, [value for _, value, _ in parameters]))
            else:
                self.done(0x20 if verb == "CANCEL" else 0)
            if self.isInCall:
                self.end_call(0, self.wire.results())
        except Refused as refused:
            self.message(refused)
            if self.isInCall:
                self.end_call(-6, failed=True)
            else:
                self.done(2)
        self.answer(b"")
        return verb != "LEAVE"

    def fitting(self, sql, values):
        """What the columns keep that a prepared statement changes; a text that is too long for its column is refused."""
        found = re.match(r"\s*(?:insert into|update) (\S+)(?: \((.*?)\) values\s*(.*))?", sql, re.I)
        if not found:
            return values
        names = re.findall(r"([^\s,]+?)\s*=\s*\?", sql)
        if found[2]:  # a list of rows has the same form in each
            texts = re.findall(r"\?\d*|[^,()]+", found[3])
            names = [name for name, text in zip(found[2].split(","), texts) if text.startswith("?")]
        plain = lambda name: translated(name).strip(' "[]')
        known = {row[1].lower(): Type(row[2]) for row in self.run("pragma table_info('%s')" % plain(found[1]))}
        out = []
        for value, name in zip(values, names * len(values) or [""] * len(values)):
            kind = known.get(plain(name).lower())
            if isinstance(value, str) and kind and kind.is_text and not kind.is_long and len(value) > kind.size:
                raise Refused(8152, "String or binary data would be truncated.")
            out.append(kind.stored(value) if kind else value)
        return out

    def describe(self, sql):
        """The columns that a statement will give, without running it."""
        if sql.lstrip().lower().startswith("select"):
            self.rows("select * from (%s) limit 0" % re.sub(r"\?\d*", "null", sql))
        else:
            self.done(0)

    def run(self, sql, values={}):
        try:
            return self.db.execute(translated(sql), values)
        except sqlite3.IntegrityError as error:
            if str(error) == "deadlock":
                self.end("rollback")
                raise Refused(1205, "Your transaction was chosen as the victim of a deadlock.", 13)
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
            self.out += self.wire.database(found[1])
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
            self.isInCall = True
            return self.call(found[1], [("", value, 0) for value in values])
        elif low == "raise rollback":
            self.end("rollback")
            raise Refused(1205, "Your server command was chosen as the victim of a deadlock.", 13)
        elif low == "raise message":
            raise Refused(20001, "Something is wrong.")
        elif re.search(r"\bsys(objects|columns|users|types|logins|databases)\b", low):
            self.catalog()
            return self.rows(sql, values)
        elif low.startswith("create trigger"):
            self.change(tds_triggers.as_sqlite(sql))
        elif low.endswith(" with (tablockx)"):
            self.change("select 1")
            return self.rows(sql[:-16])
        elif low.startswith("select"):
            if "@@trancount" in low:
                sql = "select %d" % self.isOpen
            sql = sql.replace("@@spid", "1").replace("@@version", "'Adaptive Server Enterprise/of the tests'")
            return self.rows(sql, values=values)
        else:
            body, count, _ = sql.partition(" select @@rowcount")
            changed = self.change(body, values).rowcount
            if count:
                self.done(0x11, changed)
                return self.rows("select %d" % changed)
            self.done(0x10, changed)
            return
        self.done(0)

    def rows(self, sql, values=()):
        cursor = self.run(sql, values)
        rows = cursor.fetchall()
        known, own, filled = {}, set(), set()
        for table in re.findall(r"\b(?:from|join)\s+([\w.\[\]]+)", sql, re.I):
            name = translated(table).strip('[]"')
            for _, column, declared, isFilled, _, key in self.db.execute("pragma table_info('%s')" % name):
                known[column.lower()] = declared
                own.update([column] if key else [])
                filled.update([column] if key or isFilled else [])
        kinds = []
        names = [column[0] if re.match(r"\w+$", column[0]) and not column[0].isdigit() else "" for column in cursor.description]
        for at, name in enumerate(names):
            seen = next((row[at] for row in rows if row[at] is not None), None)
            guess = {int: "int", float: "float", bytes: "varbinary(255)"}.get(type(seen), "varchar(255)")
            kinds.append(Type(known.get(name.lower()) or guess))
        self.out += self.wire.columns(names, kinds, own, filled)
        for row in rows:
            self.out += b"\xd1" + b"".join(self.wire.encoded(value, kind) for value, kind in zip(row, kinds))
        self.done(0x10, len(rows))

    def call(self, name, given):
        name = re.sub(r"^(\w*\.)*", "", name)
        if name in SYSTEM_PROCEDURES:
            parameters, sql = SYSTEM_PROCEDURES[name]
            values = {parameter[1:]: None for parameter, _, _ in self.declared(parameters)}
            values.update((parameter[1:], value.strip() or None) for parameter, value, _ in given if isinstance(value, str))
            self.catalog()
            return self.rows(sql, values)
        if name in tds_triggers.PROCEDURES:
            hasResult, run = tds_triggers.PROCEDURES[name]
            result = run(self, *(value for _, value, _ in given[hasResult:]))
            if self.isInCall:
                self.end_call(0, [("@result", Type("varchar(20)"), result)] if hasResult else [])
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
        outputs, status = [], 0
        for at, (parameter, value, out) in enumerate(given):
            parameter = parameter or declared[at][0]
            values[parameter] = kinds[parameter].stored(value, isinstance(self.wire, SqlServerWire))
            if out:
                outputs.append(parameter)
        if body.startswith("return "):
            status = int(body[7:])
        elif isOwn and body.lower().startswith("rows "):
            self.rows(body[5:])
        else:
            run = self.run if body.startswith("select") else self.change
            cursor = run(body, {key[1:]: value for key, value in values.items()})
            row = cursor.fetchone() if cursor.description else None
            if row:
                values.update(zip([parameter for parameter, _, out in declared if out], row))
            else:
                self.done(0x10, cursor.rowcount)
                status = 0 if isOwn else max(cursor.rowcount, 0)
        self.end_call(status, [(parameter, kinds[parameter], values[parameter]) for parameter in outputs])


class Server(socketserver.ThreadingTCPServer):
    daemon_threads = allow_reuse_address = True

    def handle_error(self, request, client_address):
        traceback.print_exc(file=LOG)


with Server(("127.0.0.1", int(sys.argv[1])), Session) as server:
    server.serve_forever()
