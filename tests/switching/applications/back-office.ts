import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { mailAnswer, mailMarkup, mailSecrets } from '../../../practice-platform/old-app/mail-pages.ts';
import { serve, type ForeignApplication } from './application.ts';
import { databasePackages, startDatabase } from './database.ts';

const password = 'walked-by-night';
const user = 'dana@bakery.example';

/** Secret values. Each is in a list, in the fields of its form and in the requests behind them. */
export const columns = {
  smtp_pass: 'dough-hook-no-5',
  imap_password: 'Sesame&Poppy12',
  api_key: 'k29dXw81mQz4Lr70',
  webhook_secret: 'tray_of_30_rolls',
  access_token: 'crust.and.crumb.9',
};
const named = Object.keys(columns);

export const tables = `
CREATE TABLE mailboxes (id INT PRIMARY KEY AUTO_INCREMENT, name VARCHAR(80) NOT NULL, ${named.map((name) => `${name} VARCHAR(80)`).join(', ')});
INSERT INTO mailboxes (name, ${named.join(', ')}) VALUES ('Orders', '${Object.values(columns).join("', '")}');
CREATE TABLE customers (id INT PRIMARY KEY AUTO_INCREMENT, name VARCHAR(80) NOT NULL, email VARCHAR(80), town VARCHAR(80));
CREATE TABLE products (id INT PRIMARY KEY AUTO_INCREMENT, name VARCHAR(80) NOT NULL, price DECIMAL(8,2), sold BOOLEAN);
CREATE TABLE suppliers (id INT PRIMARY KEY AUTO_INCREMENT, name VARCHAR(80) NOT NULL, phone VARCHAR(40), remarks TEXT);
CREATE TABLE orders (id INT PRIMARY KEY AUTO_INCREMENT, customer INT, product INT, loaves INT, wanted DATE, remarks TEXT,
  FOREIGN KEY (customer) REFERENCES customers(id), FOREIGN KEY (product) REFERENCES products(id));
INSERT INTO customers (name, email, town) SELECT CONCAT('Shop ', seq), CONCAT('shop', seq, '@bakery.example'), 'Haifa' FROM seq_1_to_24;
INSERT INTO products (name, price, sold) SELECT CONCAT('Bread ', seq), seq + 0.5, seq % 2 FROM seq_1_to_12;
INSERT INTO suppliers (name, phone, remarks) SELECT CONCAT('Mill ', seq), CONCAT('04-55501', seq), 'Flour' FROM seq_1_to_8;
INSERT INTO orders (customer, product, loaves, wanted, remarks)
  SELECT 1 + seq % 24, 1 + seq % 12, seq, '2026-03-01' + INTERVAL seq DAY, CONCAT('Please bring ', seq, ' loaves.') FROM seq_1_to_60;`;

/**
 * A handwritten page beside those that the application generates, and a script that adds a link to it on each of them.
 */
const office = `addEventListener('load', () => document.body.insertAdjacentHTML('beforeend',
  '<nav><a href="/admin-mail.html">Mail accounts</a></nav>'));`;
const mailPage = `<!doctype html><title>Mail accounts</title><h1>Mail accounts</h1><a href="/admin">Office</a>${mailMarkup('/mail.json').text}`;

/** The application: one area for each database table. Its pages draw themselves in the browser from answers to GET. */
const program = (socketPath: string, port: number) => `
import AdminJS from 'adminjs';
import express from 'express';
import { buildAuthenticatedRouter } from '@adminjs/express';
import Adapter, { Database, Resource } from '@adminjs/sql';
AdminJS.registerAdapter({ Database, Resource });
const database = await new Adapter('mysql2', ${JSON.stringify({ socketPath, user: 'root', database: 'bakery' })}).init();
const admin = new AdminJS({ databases: [database], rootPath: '/admin', branding: { companyName: 'The bakery' },
  assets: { scripts: ['/office.js'] } });
await admin.initialize();
const authenticate = async (email, password) =>
  email === '${user}' && password === '${password}' ? { email } : null;
const app = express();
app.use(express.static('own'));
app.use('/admin', buildAuthenticatedRouter(admin, { authenticate, cookieName: 'office', cookiePassword: 'only-for-walks'.repeat(3) },
  null, { resave: false, saveUninitialized: false, secret: 'only-for-walks'.repeat(3) }));
app.listen(${port}, '127.0.0.1');`;

export const backOffice: ForeignApplication = {
  packages: databasePackages,
  modules: {
    adminjs: '7.8.17',
    '@adminjs/express': '6.1.1',
    '@adminjs/sql': '2.2.6',
    express: '4.21.2',
    'express-formidable': '1.2.0',
    'express-session': '1.18.1',
    tslib: '2.8.1',
  },
  async begin(folder, port, modules) {
    const database = await startDatabase(folder, 'bakery');
    await database.sql(`USE bakery; ${tables}`);
    symlinkSync(modules, join(folder, 'node_modules'));
    writeFileSync(join(folder, 'office.mjs'), program(database.socket, port));
    const own = join(folder, 'own');
    mkdirSync(own);
    writeFileSync(join(own, 'office.js'), office);
    writeFileSync(join(own, 'admin-mail.html'), mailPage);
    writeFileSync(join(own, 'mail.json'), mailAnswer);
    const address = `http://127.0.0.1:${port}/admin`;
    const stop = await serve(address, process.execPath, ['office.mjs'], {
      cwd: folder,
      env: { NODE_ENV: 'production' },
    });
    const areas = ['customers', 'products', 'suppliers', 'orders', 'mailboxes'].map(
      (table) => `/admin/resources/${table}`,
    );
    return {
      ...{ address, password, user },
      menus: { entries: ['/admin', ...areas, '/admin-mail.html'] },
      secrets: [password, ...Object.values(columns), ...Object.values(mailSecrets)],
      rows: database.rows,
      marks: /^$/,
      stop: () => Promise.all([stop(), database.stop()]),
    };
  },
};
