-- The data of the documents, for SQLite. A name in brackets stands for a word in the chosen language, or for a picture.

CREATE TABLE customers (id INTEGER PRIMARY KEY, region VARCHAR(20), name VARCHAR(40), address VARCHAR(120));
INSERT INTO customers
SELECT column1, column2, substr(column3, 1, instr(column3, char(10)) - 1), column3 FROM (VALUES
    (1, '[north]', '[customer1]'), (2, '[north]', '[customer2]'), (3, '[south]', '[customer3]'),
    (4, '[south]', '[customer4]'), (5, '[overseas]', '[customer5]'), (6, '[overseas]', '[customer6]'));

-- Each product comes in two sizes.
CREATE TABLE products (
    id INTEGER PRIMARY KEY, article VARCHAR(10), category VARCHAR(30), name VARCHAR(60), description VARCHAR(200),
    unit VARCHAR(20), price NUMERIC(10, 2), vat_rate NUMERIC(4, 2), weight NUMERIC(8, 3), picture BLOB);
INSERT INTO products
SELECT row_number() OVER (ORDER BY p.column1, s.column1), p.column1 || '-' || s.column1, p.column2,
    p.column3 || ' (' || s.column2 || ')', p.column4, p.column5, round(p.column6 * s.column3 * [rate], [decimals]),
    CASE p.column2 WHEN '[workshop]' THEN [vat2] ELSE [vat1] END, p.column6 * s.column3 / 17, p.column7
FROM (VALUES
    (1010, '[household]', '[lantern]', '[metal]', '[piece]', 24.5, [lantern.png]),
    (1020, '[household]', '[kettle]', '[metal]', '[piece]', 58, [kettle.png]),
    (1030, '[household]', '[clock]', '[metal]', '[piece]', 1215, [clock.png]),
    (1040, '[household]', '[pan]', '[metal]', '[set]', 31.99, [pan.png]),
    (2010, '[garden]', '[bucket]', '[metal]', '[piece]', 8.25, [bucket.png]),
    (2020, '[garden]', '[spade]', '[wood]', '[piece]', 36.9, [spade.png]),
    (2030, '[garden]', '[can]', '[metal]', '[piece]', 19.4, [can.png]),
    (2040, '[garden]', '[crate]', '[wood]', '[set]', 42.4, [crate.png]),
    (3010, '[workshop]', '[rope]', '[wood]', '[piece]', 19.75, [rope.png]),
    (3020, '[workshop]', '[ladder]', '[wood]', '[piece]', 129, [ladder.png]),
    (3030, '[workshop]', '[mallet]', '[wood]', '[piece]', 14.35, [mallet.png]),
    (3040, '[workshop]', '[toolbox]', '[metal]', '[piece]', 64.8, [toolbox.png])) AS p,
    (VALUES ('L', '[large]', 1.5), ('S', '[small]', 1)) AS s;

-- One customer at home buys everything; one overseas pays in dollars and without tax.
CREATE TABLE deliveries (
    number INTEGER, customer_id INTEGER, issued_on DATE, currency VARCHAR(5), position INTEGER, product_id INTEGER,
    quantity INTEGER, price NUMERIC(10, 2), vat_rate NUMERIC(4, 2), serials VARCHAR(100));
INSERT INTO deliveries
SELECT 50017, 1, '2026-11-30', '[currency]', id, id, 1 + id * 7 % 24, price, vat_rate,
    CASE WHEN id % 5 = 3 THEN 'HS-' || (id * 7919) || char(10) || 'HS-' || (id * 7919 + 1) || char(10) || 'HS-'
        || (id * 7919 + 2) END
FROM products
UNION ALL
SELECT 50018, 5, '2026-12-01', 'US$', id / 4, id, 100 * id, round(price / [rate] * 1.3, 2), 0, NULL
FROM products WHERE id % 4 = 0;

CREATE TABLE sales (
    id INTEGER PRIMARY KEY, customer_id INTEGER, product_id INTEGER, ordered_on DATE, quantity INTEGER,
    amount NUMERIC(12, 2));
WITH RECURSIVE numbers(n) AS (SELECT 0 UNION ALL SELECT n + 1 FROM numbers WHERE n < 179)
INSERT INTO sales
SELECT 1001 + n, 1 + n * 5 % 11 % 6, id, date('2026-01-02', (n * 2) || ' days'), 1 + n * 13 % 40,
    price * (1 + n * 13 % 40)
FROM numbers JOIN products ON id = 1 + n * 11 % 24;

-- The figures of a line without an amount are the sum of all lines above it, or those of a heading: none.
CREATE TABLE statement (
    division VARCHAR(30), line INTEGER, level INTEGER, is_total INTEGER, item VARCHAR(60), note VARCHAR(100),
    this_year NUMERIC(12, 2), last_year NUMERIC(12, 2));
WITH lines(line, level, is_total, item, note, amount) AS (VALUES
    (1, 0, 0, '[revenue]', NULL, NULL), (2, 1, 0, '[goods]', '[note1]', 1840), (3, 1, 0, '[services]', NULL, 214),
    (4, 1, 0, '[returns]', NULL, -38), (5, 0, 0, '[costs]', NULL, NULL), (6, 1, 0, '[materials]', NULL, NULL),
    (7, 2, 0, '[goods]', NULL, -820), (8, 2, 0, '[packaging]', NULL, -46), (9, 1, 0, '[freight]', '[note2]', -95),
    (10, 0, 1, '[gross]', NULL, NULL), (11, 0, 0, '[expenses]', NULL, NULL), (12, 1, 0, '[staff]', NULL, NULL),
    (13, 2, 0, '[salaries]', NULL, -410), (14, 2, 0, '[pensions]', NULL, -96), (15, 1, 0, '[premises]', NULL, -120),
    (16, 1, 0, '[advertising]', '[note1]', -64), (17, 1, 0, '[depreciation]', NULL, -88),
    (18, 0, 1, '[operating]', NULL, NULL), (19, 1, 0, '[interest]', NULL, -12), (20, 1, 0, '[taxes]', '[note2]', -71),
    (21, 0, 1, '[result]', NULL, NULL)),
    years(division, line, this_year, last_year) AS (
        SELECT column1, line, amount * column2 * [rate] + line * 11, amount * column3 * [rate] - line * 7
        FROM lines, (VALUES ('[wholesale]', 1000, 930), ('[retail]', 310, 355)))
INSERT INTO statement
SELECT division, line, level, is_total, item, note,
    CASE WHEN is_total THEN sum(this_year) OVER above ELSE this_year END,
    CASE WHEN is_total THEN sum(last_year) OVER above ELSE last_year END
FROM lines JOIN years USING (line) WINDOW above AS (PARTITION BY division ORDER BY line);

CREATE TABLE stops (direction VARCHAR(40), trip VARCHAR(5), stop VARCHAR(60), leaves_at VARCHAR(5));
WITH RECURSIVE trips(trip) AS (SELECT 0 UNION ALL SELECT trip + 1 FROM trips WHERE trip < 17),
    places(place, stop) AS (VALUES
        (1, '[stop1]'), (2, '[stop2]'), (3, '[stop3]'), (4, '[stop4]'), (5, '[stop5]'), (6, '[stop6]'), (7, '[stop7]'),
        (8, '[stop8]'), (9, '[stop9]')),
    ways(is_back, direction, place, stop) AS (
        SELECT 0, '[outward]', place, stop FROM places UNION ALL SELECT 1, '[homeward]', 10 - place, stop FROM places)
INSERT INTO stops
SELECT direction, 701 + 2 * trip + is_back, place || '  ' || stop,
    strftime('%H:%M', '2026-01-01 05:12', (trip * 54 + place * 4 + is_back * 11) || ' minutes')
FROM trips, ways;
