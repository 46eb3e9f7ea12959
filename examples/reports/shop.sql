-- A year in the books of a small wholesaler. It runs on SQLite and on PostgreSQL:
--   psql -f shop.sql DATABASE

CREATE TABLE customers (
    id INTEGER PRIMARY KEY, name VARCHAR(40), contact VARCHAR(40), street VARCHAR(40), town VARCHAR(40),
    country VARCHAR(30), language VARCHAR(2), opening_balance NUMERIC(10, 2));
INSERT INTO customers VALUES
    (1, 'Aberlady Hardware', 'Morag Sinclair', '14 High Street', 'Aberlady EH32 0RA', NULL, 'en', 1240.50),
    (2, 'Björk & Daughters', 'Annika Björk', '3 Quayside', 'Berwick TD15 1HE', NULL, 'en', 0),
    (3, 'Fellside Cooperative', NULL, 'Old Creamery, Mill Lane', 'Kendal LA9 4QD', NULL, 'en', -85.20),
    (4, 'Tŷ Gwyn Farm Shop', 'Siân Llewelyn', 'Ffordd y Bryn', 'Dolgellau LL40 2YF', NULL, 'en', 0),
    (5, 'Harbour Chandlers', 'Tom O''Neill', '27 The Strand', 'Falmouth TR11 3DF', NULL, 'en', 312.00),
    (6, 'Downland Garden Centre', 'Ruth Okafor', 'Ditchling Road', 'Lewes BN7 3PE', NULL, 'en', 0),
    (7, 'Maison Lefèvre', 'Hélène Lefèvre', '8 rue des Tanneurs', '59000 Lille', 'France', 'fr', 0),
    (8, 'Σιδηρικά Παπαδάκη', 'Ελένη Παπαδάκη', 'Οδός Ερμού 42', '546 23 Θεσσαλονίκη', 'Greece', 'el', 0),
    (9, 'Дом и градина', 'Мария Петрова', 'ул. Раковски 17', '4000 Пловдив', 'Bulgaria', 'bg', 0),
    (10, 'متجر النخيل', 'ليلى حداد', 'شارع الرينبو 12', 'عمّان 11181', 'Jordan', 'ar', 0),
    (11, 'בית וגן', 'נועה לוי', 'רחוב הרצל 25', 'חיפה 3312105', 'Israel', 'he', 0),
    (12, '山田金物店', '山田 花子', '中京区寺町通 3-12', '京都市 604-8091', 'Japan', 'ja', 0),
    (13, 'शर्मा हार्डवेयर', 'प्रिया शर्मा', '21 महात्मा गांधी मार्ग', 'जयपुर 302001', 'India', 'hi', 0);

CREATE TABLE products (id INTEGER PRIMARY KEY, name VARCHAR(40), category VARCHAR(20), price NUMERIC(10, 2));
INSERT INTO products VALUES
    (1, 'Storm lantern', 'Household', 24.50), (2, 'Copper kettle, 2 litres', 'Kitchen', 58.00),
    (3, 'Hemp rope, 30 metres', 'Workshop', 19.75), (4, 'Oak stepladder', 'Workshop', 129.00),
    (5, 'Galvanised bucket', 'Garden', 8.25), (6, 'Border spade', 'Garden', 36.90),
    (7, 'Station clock', 'Household', 215.00), (8, 'Apple crate, set of 4', 'Garden', 42.40),
    (9, 'Yard brush', 'Household', 11.60), (10, 'Cast iron skillet', 'Kitchen', 31.99),
    (11, 'Beech mallet', 'Workshop', 14.35);

-- The invoices are computed, so that they are the same each time. Every third one goes to the first customer.
CREATE TABLE invoices (id INTEGER PRIMARY KEY, customer_id INTEGER, issued_on DATE, vat_rate NUMERIC(4, 2));
WITH RECURSIVE numbers(n) AS (SELECT 0 UNION ALL SELECT n + 1 FROM numbers WHERE n < 143),
    draws(n, customer_id) AS (SELECT n, CASE WHEN n % 3 = 0 THEN 1 ELSE 2 + n * 37 % 101 % 12 END FROM numbers)
INSERT INTO invoices
SELECT 1001 + n, customer_id,
    date('2026-' || substr('' || (101 + n / 12), 2) || '-' || substr('' || (102 + n % 12 * 2), 2)),
    CASE WHEN country IS NULL THEN 0.20 ELSE 0 END
FROM draws JOIN customers ON customers.id = customer_id;

CREATE TABLE items (invoice_id INTEGER, product_id INTEGER, quantity INTEGER, price NUMERIC(10, 2));
INSERT INTO items
SELECT invoices.id, products.id, 1 + (invoices.id * 7 + products.id * 13) % 17 / (1 + 2 * (1 / customer_id)), price
FROM invoices, products WHERE invoices.id * (products.id + 3) % 23 < 11 OR products.id = 1 + invoices.id % 11;

CREATE VIEW invoice_totals AS
SELECT invoices.id, customer_id, issued_on, round(sum(quantity * price) * (1 + vat_rate), 2) AS total
FROM invoices JOIN items ON invoice_id = invoices.id GROUP BY invoices.id, customer_id, issued_on, vat_rate;

-- Most customers pay a deposit with their order, and the rest at the end of the month.
CREATE TABLE payments (invoice_id INTEGER, paid_on DATE, method VARCHAR(20), amount NUMERIC(10, 2));
INSERT INTO payments SELECT id, issued_on, 'Card', 100 FROM invoice_totals WHERE total > 400 AND id % 4 <> 0;
INSERT INTO payments
SELECT id, date(substr('' || issued_on, 1, 8) || '28'), 'Bank transfer',
    CASE WHEN id > 1132 THEN 250 ELSE round(total - coalesce(amount, 0), 2) END
FROM invoice_totals LEFT JOIN payments ON invoice_id = id WHERE id <= 1132 AND id % 29 <> 0 OR id = 1141;

-- The customers' accounts. Invoices are positive and payments negative.
CREATE TABLE ledger (
    id INTEGER PRIMARY KEY, customer_id INTEGER, booked_on DATE, invoice_id INTEGER, description VARCHAR(40),
    amount NUMERIC(10, 2));
INSERT INTO ledger
SELECT row_number() OVER (ORDER BY booked_on, id, amount DESC), customer_id, booked_on, id, description, amount FROM (
    SELECT customer_id, issued_on AS booked_on, id, 'Goods supplied' AS description, total AS amount FROM invoice_totals
    UNION ALL
    SELECT customer_id, paid_on, id, 'Payment by ' || lower(method), -amount
    FROM payments JOIN invoices ON id = invoice_id) AS entries;

-- One letter in each language, as HTML. The report fills in [name].
CREATE TABLE letters (language VARCHAR(2) PRIMARY KEY, body VARCHAR(2000));
INSERT INTO letters VALUES
('en', '<p><b><font color="#183a5e" size="4">Our new warehouse opens on 1 March</font></b></p>
<p>Dear [name],</p>
<p>Thank you for your orders this year. From March we will send your goods from our new warehouse in Bristol.
For you this means:</p>
<ul><li>Orders leave us <b>on the same day</b>.</li><li>Delivery is <i>free</i> above £250.</li></ul>
<p>Our prices will stay as they are.</p><p>Yours sincerely,</p>'),
('fr', '<p><b><font color="#183a5e" size="4">Notre nouvel entrepôt ouvre le 1er mars</font></b></p>
<p>Bonjour [name],</p>
<p>Merci pour vos commandes de cette année. Dès le mois de mars, vos marchandises partiront de notre nouvel entrepôt
de Bristol. Pour vous, cela signifie&nbsp;:</p>
<ul><li>Les commandes partent <b>le jour même</b>.</li><li>La livraison est <i>gratuite</i> dès 250&nbsp;£.</li></ul>
<p>Nos prix restent inchangés.</p><p>Bien cordialement,</p>'),
('el', '<p><b><font color="#183a5e" size="4">Η νέα μας αποθήκη ανοίγει την 1η Μαρτίου</font></b></p>
<p>Αγαπητή [name],</p>
<p>Σας ευχαριστούμε για τις φετινές παραγγελίες σας. Από τον Μάρτιο θα στέλνουμε τα προϊόντα σας από τη νέα μας
αποθήκη στο Bristol. Για εσάς αυτό σημαίνει:</p>
<ul><li>Οι παραγγελίες αποστέλλονται <b>αυθημερόν</b>.</li><li>Η παράδοση είναι <i>δωρεάν</i> άνω των £250.</li></ul>
<p>Οι τιμές μας παραμένουν ίδιες.</p><p>Με εκτίμηση,</p>'),
('bg', '<p><b><font color="#183a5e" size="4">Новият ни склад отваря на 1 март</font></b></p>
<p>Уважаема [name],</p>
<p>Благодарим Ви за поръчките през тази година. От март ще изпращаме стоките Ви от новия ни склад в Бристъл.
За Вас това означава:</p>
<ul><li>Поръчките тръгват <b>в същия ден</b>.</li><li>Доставката е <i>безплатна</i> над £250.</li></ul>
<p>Цените ни остават същите.</p><p>С уважение,</p>'),
('ar', '<div dir="rtl"><p><b><font color="#183a5e" size="4">افتتاح مستودعنا الجديد في 1 مارس</font></b></p>
<p>السيدة [name]،</p>
<p>نشكركم على طلباتكم هذا العام. ابتداءً من شهر مارس سنرسل بضائعكم من مستودعنا الجديد في Bristol. تُشحن الطلبات
<b>في اليوم نفسه</b>، والتوصيل مجاني للطلبات التي تزيد على 250 جنيهًا.</p>
<p>ستبقى أسعارنا كما هي.</p><p>مع أطيب التحيات،</p></div>'),
('he', '<div dir="rtl"><p><b><font color="#183a5e" size="4">המחסן החדש שלנו נפתח ב־1 במרץ</font></b></p>
<p>שלום [name],</p>
<p>תודה על הזמנותיכם השנה. החל מחודש מרץ נשלח את הסחורה מהמחסן החדש שלנו בעיר Bristol. ההזמנות יוצאות
<b>עוד באותו יום</b>, והמשלוח חינם מעל 250 ליש״ט.</p>
<p>המחירים שלנו לא ישתנו.</p><p>בברכה,</p></div>'),
('ja', '<p><b><font color="#183a5e" size="4">新倉庫開設のお知らせ（3月1日）</font></b></p>
<p>[name] 様</p>
<p>本年も格別のお引き立てを賜り、誠にありがとうございます。3月より、ブリストルの新倉庫から商品をお届けいたします。</p>
<ul><li>ご注文は<b>当日中</b>に発送いたします。</li><li>250ポンド以上のご注文は送料無料です。</li></ul>
<p>価格に変更はございません。</p><p>今後ともよろしくお願い申し上げます。</p>'),
('hi', '<p><b><font color="#183a5e" size="4">हमारा नया गोदाम 1 मार्च को खुलेगा</font></b></p>
<p>प्रिय [name],</p>
<p>इस वर्ष के आपके ऑर्डरों के लिए धन्यवाद। मार्च से हम आपका सामान ब्रिस्टल स्थित अपने नए गोदाम से भेजेंगे।
आपके लिए इसका अर्थ है:</p>
<ul><li>ऑर्डर <b>उसी दिन</b> भेजे जाएँगे।</li><li>£250 से अधिक पर डिलीवरी निःशुल्क है।</li></ul>
<p>हमारी कीमतें वही रहेंगी।</p><p>सादर,</p>');
