-- What makes PostgreSQL look like Oracle, beyond its compatibility package.
CREATE EXTENSION orafce;
ALTER DATABASE :"DBNAME" SET search_path = "$user", public, oracle, pg_catalog;
SET search_path = "$user", public, oracle, pg_catalog;
CREATE DOMAIN public.number AS numeric;
CREATE DOMAIN public.long AS text;
CREATE DOMAIN public.clob AS text;
CREATE DOMAIN public.raw AS bytea;
CREATE DOMAIN public.blob AS bytea;
