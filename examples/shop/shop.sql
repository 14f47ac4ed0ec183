create table customers (id integer primary key, name varchar(40), discount numeric(4,1));
create table orders (id integer primary key, customer integer, ordered date, article varchar(40), quantity integer,
                     price numeric(10,2), note varchar(200));
create table invoices (order_id integer primary key, customer varchar(40), due date, total numeric(12,2),
                       note varchar(200));

insert into customers values (1, 'Smith & Sons', 10), (2, 'Zoë''s Café', 0), (3, 'O|Brien', 2.5);
insert into orders values
    (101, 1, '2024-01-31', 'Lamp', 3, 12.25, null),
    (102, 2, '2024-02-01', 'Chair, oak', 1, 80, 'call before: x''); drop table orders; --'),
    (103, 3, '2024-02-01', 'Desk', 2, 199.99, 'second floor'),
    (104, 1, '2024-02-03', 'Lamp', 1, 12.25, 'cancelled');
-- Of an earlier run; the order has changed since.
insert into invoices values (101, 'Smith', '2024-01-01', 1, 'old');
