-- The orders of a small wholesaler in one year. They are computed, so that they are the same each time.

CREATE TABLE customers (id INTEGER PRIMARY KEY, region VARCHAR(20), name VARCHAR(40));
INSERT INTO customers VALUES
    (0, 'North', 'Aberlady Hardware'), (1, 'North', 'Björk & Daughters'), (2, 'North', 'Fellside Cooperative'),
    (3, 'East', 'Café Müller'), (4, 'East', 'Harbour Chandlers'), (5, 'East', 'Saltmarsh Stores'),
    (6, 'South', 'Downland Garden Centre'), (7, 'South', 'Maison Lefèvre'),
    (8, 'West', 'Penhallow Brothers'), (9, 'West', 'Severn Mill Supply'), (10, 'West', 'Tŷ Gwyn Farm Shop');

CREATE TABLE products (id INTEGER PRIMARY KEY, name VARCHAR(40), price NUMERIC(10, 2));
INSERT INTO products VALUES
    (0, 'Storm lantern', 24.50), (1, 'Copper kettle, 2 litres', 58.00), (2, 'Hemp rope, 30 metres', 19.75),
    (3, 'Oak stepladder', 129.00), (4, 'Galvanised bucket', 8.25), (5, 'Border spade', 36.90),
    (6, 'Station clock', 215.00), (7, 'Apple crate, set of 4', 42.40), (8, 'Yard brush', 11.60);

CREATE TABLE orders (
    id INTEGER PRIMARY KEY, customer_id INTEGER, product_id INTEGER, ordered_on DATE, quantity INTEGER,
    discount NUMERIC(4, 2));
WITH RECURSIVE draws(n, random) AS (
    SELECT 0, 2718 UNION ALL SELECT n + 1, random * 48271 % 2147483647 FROM draws WHERE n < 95)
INSERT INTO orders
SELECT 10401 + n, random % 11, random / 11 % 9, date('2026-01-05', '+' || (n * 7 / 2) || ' days'),
       2 + random / 99 % 38, CASE WHEN random / 99 % 38 >= 28 THEN 0.10 WHEN random / 99 % 38 >= 18 THEN 0.05 ELSE 0 END
FROM draws;

CREATE VIEW sales AS
SELECT c.region, c.name AS customer, o.id AS order_id, o.ordered_on, p.name AS product, o.quantity, p.price, o.discount
FROM orders o JOIN customers c ON c.id = o.customer_id JOIN products p ON p.id = o.product_id;
