"""Triggers of an SQL Server: the procedures of its owner, and events that one session waits for and another signals.

The tables are the file's own: Trigger_Registry, Trigger_Events, Trigger_Catalog, Trigger_Servers.
"""
import re
import select
import socket
import threading

from tds_wire import Refused

LOCK = threading.Lock()
SIGNALLED = set()  # events that nobody has waited for since
WAITING = {}  # name: the socket that wakes its waiter


def signal(name, _=None):
    with LOCK:
        SIGNALLED.add(name)
        if name in WAITING:
            WAITING[name].send(b"!")


def wait(session, name):
    """Until the event is signalled, or the client gives up."""
    woken, waker = socket.socketpair()
    with woken, waker:
        with LOCK:
            WAITING[name] = waker
            isSignalled = name in SIGNALLED
        ready = [woken] if isSignalled else select.select([woken, session.request], [], [])[0]
        with LOCK:
            del WAITING[name]
            SIGNALLED.discard(name)
    if session.request in ready and woken not in ready:
        session.give_up()


def register_server(session, name, address):
    session.change("insert or ignore into Trigger_Servers (Name, Address) values (?, ?)", (name, address))
    return session.run("select ID from Trigger_Servers where Name = ? and Address = ?", (name, address)).fetchone()[0]


def register(session, trigger, kind, earlier, server, watch, card):
    number = session.change(
        "insert into Trigger_Registry (TriggerName, ServerID, WatchNum, CardNum, ActionType) values (?, ?, ?, ?, ?)",
        (trigger, server, watch, card, kind),
    ).lastrowid
    closed = "update Trigger_Registry set ProcessDate = CURRENT_TIMESTAMP where ID = ? and ProcessDate is null"
    session.change(closed, (earlier,))
    return number


def key_column(session, table, _):
    found = session.run("select name from pragma_table_info(?) where pk = 1", (table,)).fetchone()
    return found[0] if found else None


def count(session, event):
    return session.run("select count(*) from Trigger_Events where ID = ?", (event,)).fetchone()[0]


# name: whether the first parameter is the result; what is done
PROCEDURES = {
    "qsp_register_srvr": (True, register_server),
    "qsp_shutdown_srvr": (True, lambda session, server: None),
    "qsp_register": (True, register),
    "qsp_get_rbt_col": (True, key_column),
    "qsp_get_trans_cnt": (True, count),
    "xp_vrxwait": (False, wait),
    "xp_vrxsignal": (False, lambda session, name, mode: signal(name)),
    "xp_vrxregister": (False, lambda session, *names: None),
}

TEXT = re.compile(
    r"CREATE TRIGGER (?P<name>\S+) ON (?P<table>\S+) FOR (?P<event>INSERT|UPDATE|DELETE) AS BEGIN SET NOCOUNT ON "
    r"DECLARE @tr_id numeric\(18,0\), @str_tr_id varchar\(\d+\) DECLARE waiting_events_cursor CURSOR FOR SELECT TR.ID "
    r"FROM\s+(?P<prefix>\S*)Trigger_Registry TR WITH \(REPEATABLEREAD\) WHERE\s+TR.TriggerName = (?P<literal>'.*?') AND\s+"
    r"TR.ProcessDate IS NULL AND\s+TR.ActionType = '(?P<kind>[RT])' OPEN waiting_events_cursor FETCH NEXT FROM "
    r"waiting_events_cursor INTO @tr_id WHILE @@FETCH_STATUS = 0 BEGIN INSERT INTO (?P=prefix)Trigger_Events\(ID, "
    r"ST_ROWID\) (?:SELECT @tr_id, (?:ins\.(?P<key>\S+) FROM inserted ins|NULL FROM deleted)|VALUES \(@tr_id, NULL\))\s+"
    r"SET @str_tr_id = CAST\(@tr_id as VARCHAR\(18\)\) \+ (?P<database>'.*?') EXEC master..xp_vrxsignal @str_tr_id FETCH "
    r"NEXT FROM waiting_events_cursor INTO @tr_id END CLOSE waiting_events_cursor DEALLOCATE waiting_events_cursor END$"
)


def as_sqlite(text):
    """The only trigger that this server knows; it runs for each row."""
    found = TEXT.match(text)
    if not found:
        raise Refused(156, "Incorrect syntax near the keyword 'TRIGGER'.")
    parts = found.groupdict()
    parts["key"] = "new." + parts["key"] if parts["key"] else "null"
    return """create trigger {name} after {event} on {table} begin
        insert into Trigger_Events (ID, ST_ROWID) select ID, {key} from Trigger_Registry
            where TriggerName = {literal} and ProcessDate is null and ActionType = '{kind}';
        select vrx_signal(ID || {database}) from Trigger_Registry
            where TriggerName = {literal} and ProcessDate is null and ActionType = '{kind}';
        end""".format(**parts)
