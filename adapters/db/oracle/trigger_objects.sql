-- What a PostgreSQL database needs so that changes in its tables can start maps. Run it once, as the owner of the
-- schema that all who use it have in their search path.

CREATE TABLE Trigger_Servers (ID serial PRIMARY KEY, Name varchar(80), Address text, UNIQUE (Name, Address));

-- An event that a listener waits for: open until ProcessDate is set.
CREATE TABLE Trigger_Registry (
    ID bigserial PRIMARY KEY,
    TriggerName varchar(128) NOT NULL,
    ServerID integer NOT NULL,
    WatchNum integer NOT NULL,
    CardNum integer NOT NULL,
    ActionType char(1) NOT NULL,
    Reprocess char(1) NOT NULL DEFAULT 'F',
    ProcessDate timestamp,
    Seen bigint NOT NULL DEFAULT 0 -- changes that its listener was told of
);

CREATE TABLE Trigger_Events (
    ID bigint NOT NULL REFERENCES Trigger_Registry ON DELETE CASCADE,
    ST_ROWID varchar(64)
);
CREATE INDEX ON Trigger_Events (ID);

CREATE TABLE Trigger_Catalog (
    TableName varchar(128),
    TableSchema varchar(128),
    TriggerName varchar(128),
    RowBased char(1),
    TableBased char(1),
    ServerID integer,
    UserSchema varchar(128),
    InsertEnabled char(1),
    UpdateEnabled char(1),
    DeleteEnabled char(1),
    ColumnCondition text
);

-- ---- Servers

CREATE FUNCTION qsp_register_srvr(INOUT id integer, name varchar, address varchar) LANGUAGE plpgsql AS $$
#variable_conflict use_column
BEGIN
    INSERT INTO Trigger_Servers AS s (Name, Address) VALUES ($2, $3)
        ON CONFLICT (Name, Address) DO UPDATE SET Name = excluded.Name RETURNING s.ID INTO id;
END $$;

CREATE FUNCTION qsp_shutdown_srvr(server integer) RETURNS void LANGUAGE sql AS $$
    SELECT; -- its number stays, so that it finds again what it left
$$;

-- ---- Events

-- The earlier event closes in the same transaction: each change belongs to one of both.
CREATE FUNCTION qsp_register(OUT event bigint, trigger varchar, action varchar, earlier bigint, server integer,
                             watch integer, card integer) LANGUAGE plpgsql AS $$
BEGIN
    INSERT INTO Trigger_Registry (TriggerName, ServerID, WatchNum, CardNum, ActionType)
        VALUES (trigger, server, watch, card, action) RETURNING ID INTO event;
    UPDATE Trigger_Registry r SET ProcessDate = localtimestamp,
        Seen = (SELECT count(*) FROM Trigger_Events e WHERE e.ID = r.ID) WHERE r.ID = earlier;
END $$;

-- 0: there are changes that the listener does not know; 1: none within two seconds. Fails when the event was closed or
-- removed behind its listener's back: then it registers anew.
CREATE FUNCTION qsp_wait_event(event bigint, OUT status integer) LANGUAGE plpgsql AS $$
DECLARE
    found_now bigint;
    known bigint;
BEGIN
    status := 1;
    FOR i IN 1..40 LOOP
        SELECT Seen INTO known FROM Trigger_Registry WHERE ID = event AND ProcessDate IS NULL;
        IF known IS NULL THEN
            RAISE EXCEPTION 'the event % is gone', event;
        END IF;
        SELECT count(*) INTO found_now FROM Trigger_Events WHERE ID = event;
        IF found_now > known THEN
            UPDATE Trigger_Registry SET Seen = found_now WHERE ID = event;
            status := 0;
            EXIT;
        END IF;
        PERFORM pg_sleep(0.05);
    END LOOP;
END $$;

-- Ends a wait, as a change would.
CREATE FUNCTION qsp_signal_event(event bigint) RETURNS void LANGUAGE sql AS $$
    UPDATE Trigger_Registry SET Seen = -1 WHERE ID = event AND ProcessDate IS NULL;
$$;
-- The row is the event: it goes when its changes are done with.
CREATE FUNCTION qsp_remove_event(event bigint) RETURNS void LANGUAGE sql AS $$ SELECT; $$;

-- A change that was committed while its event was already being worked on is passed on to the event that is open now.
CREATE FUNCTION qsp_pass_on() RETURNS trigger LANGUAGE plpgsql AS $$
BEGIN
    IF old.ProcessDate IS NOT NULL AND (SELECT count(*) FROM Trigger_Events WHERE ID = old.ID) > old.Seen THEN
        INSERT INTO Trigger_Events (ID)
            SELECT ID FROM Trigger_Registry WHERE TriggerName = old.TriggerName AND ServerID = old.ServerID
                AND WatchNum = old.WatchNum AND CardNum = old.CardNum AND ProcessDate IS NULL;
    END IF;
    RETURN old;
END $$;
CREATE TRIGGER qsp_pass_on BEFORE DELETE ON Trigger_Registry FOR EACH ROW EXECUTE FUNCTION qsp_pass_on();

-- ---- Triggers

-- Notes a change for every open event of the trigger.
CREATE FUNCTION qsp_record() RETURNS trigger LANGUAGE plpgsql AS $$
DECLARE
    changed text := 'AAAAAAAAAAAAAAAAAA';
BEGIN
    IF TG_LEVEL = 'ROW' AND TG_OP = 'DELETE' THEN
        changed := old.ctid;
    ELSIF TG_LEVEL = 'ROW' THEN
        changed := new.ctid;
    END IF;
    INSERT INTO Trigger_Events (ID, ST_ROWID)
        SELECT ID, changed FROM Trigger_Registry
            WHERE TriggerName = TG_ARGV[0] AND ActionType = TG_ARGV[1] AND ProcessDate IS NULL;
    RETURN NULL;
END $$;

CREATE FUNCTION qsp_trig_exists(OUT status integer, trigger varchar, relation varchar) LANGUAGE plpgsql AS $$
BEGIN
    SELECT CASE WHEN bool_or(lower(c.relname) = lower(relation)) THEN 1 ELSE 0 END INTO status
        FROM pg_trigger t JOIN pg_class c ON c.oid = t.tgrelid WHERE lower(t.tgname) = lower(trigger)
        HAVING count(*) > 0;
END $$;

CREATE FUNCTION qsp_drop_trigger(trigger varchar) RETURNS void LANGUAGE plpgsql AS $$
DECLARE
    place record;
BEGIN
    FOR place IN SELECT t.tgname, t.tgrelid::regclass AS relation FROM pg_trigger t WHERE lower(t.tgname) = lower(trigger)
    LOOP
        EXECUTE format('DROP TRIGGER %I ON %s', place.tgname, place.relation);
    END LOOP;
END $$;

-- The arguments of the recording are those of a trigger in the database's own language; here the name and kind are
-- enough. Names in capitals are those of tables that were made without quotes. The user's own schema stands for all that
-- are searched for tables without one.
CREATE FUNCTION qsp_create_trigger(trigger varchar, schema varchar, relation varchar, arguments varchar, event varchar,
                                   kind varchar, condition varchar DEFAULT '') RETURNS void LANGUAGE plpgsql AS $$
DECLARE
    place regclass;
BEGIN
    SELECT c.oid::regclass INTO place FROM pg_class c JOIN pg_namespace n ON n.oid = c.relnamespace
        WHERE (lower(n.nspname) = lower(schema) OR (lower(schema) = lower(current_user) AND pg_table_is_visible(c.oid)))
            AND c.relname IN (relation, lower(relation)) AND c.relkind IN ('r', 'p')
        ORDER BY lower(n.nspname) = lower(schema) DESC, c.relname = relation DESC LIMIT 1;
    IF place IS NULL THEN
        RAISE EXCEPTION 'there is no table %.%', schema, relation;
    END IF;
    EXECUTE format('CREATE TRIGGER %I AFTER %s ON %s FOR EACH %s %s EXECUTE FUNCTION qsp_record(%L, %L)', trigger,
                   CASE event WHEN 'I' THEN 'INSERT' WHEN 'U' THEN 'UPDATE' ELSE 'DELETE' END, place,
                   CASE kind WHEN 'R' THEN 'ROW' ELSE 'STATEMENT' END, condition, trigger, kind);
END $$;
