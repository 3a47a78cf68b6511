import { createHash } from 'node:crypto';
import { cpSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { run, serve, sqliteRows, type ForeignApplication } from './application.ts';

const password = 'walked-by-night';
const mailPassword = 'breakfast-at-7-30';

const settings = (folder: string) => `<?php
define('C_DATI_PATH', '${folder}/data');
define('C_EXT_DB_DATA_PATH', '');
define('C_CARTELLA_CREA_MODELLI', '${folder}/site/pages');
define('C_URL_CREA_MODELLI', './pages/');
define('C_GIORNI_NUOVO_ANNO', '9');
define('C_PERCORSO_PHPMAILER', '${folder}/mail.php');`;

/** Hashes a password as the application does. */
function hashed(secret: string, salt: string): string {
  const digest = (text: string) => createHash('md5').update(text).digest('hex');
  return Array.from({ length: 15 }, (_, at) => salt.slice(0, 20 - at)).reduce(
    (text, some) => digest(text + some),
    secret,
  );
}

const salt = 'only-for-walks-so-20';
const made = `'2026-01-01 10:00:00', '127.0.0.1', 1`;

const data = (year: number) => `
UPDATE utenti SET nome_utente = 'dana', password = '${hashed(password, salt)}', salt = '${salt}', tipo_pass = '5';
UPDATE personalizza SET valpersonalizza_num = 20 WHERE idpersonalizza IN ('num_righe_tab_tutte_prenota', 'num_righe_tab_tutti_clienti');
UPDATE personalizza SET valpersonalizza = 'remoto' WHERE idpersonalizza = 'modo_invio_email';
INSERT INTO personalizza (idpersonalizza, idutente, valpersonalizza)
  VALUES ('server_smtp', 1, 'mail.inn.example#@#dana#@#ssl_tls#@#465#@#${mailPassword}');
WITH RECURSIVE numbers(at) AS (SELECT 1 UNION ALL SELECT at + 1 FROM numbers WHERE at < 60)
INSERT INTO clienti (idclienti, cognome, nome, email, telefono, idclienti_compagni, max_num_ordine, datainserimento, hostinserimento, utente_inserimento)
  SELECT at, 'Guest ' || at, 'Ruth', 'guest' || at || '@inn.example', '04-555' || at, ',', 1, ${made} FROM numbers;
WITH RECURSIVE numbers(at) AS (SELECT 1 UNION ALL SELECT at + 1 FROM numbers WHERE at < 60)
INSERT INTO prenota${year} (idprenota, idclienti, idappartamenti, iddatainizio, iddatafine, assegnazioneapp, num_persone, tariffa,
    tariffesettimanali, tariffa_tot, caparra, commissioni, tasseperc, pagato, commento, datainserimento, hostinserimento, utente_inserimento)
  SELECT at, at, '0' || (1 + at % 8), at * 5, at * 5 + 2, 'k', 2, 'Room#@&80', '40,40,40', 120, 0, 0, 0, 0, 'Arrives late', ${made} FROM numbers;`;

/** An application for a small hotel's bookings, which puts the session id into its pages' addresses. */
export const guestHouse: ForeignApplication = {
  packages: ['hoteldruid', 'php-cli', 'php-sqlite3', 'php-xml', 'sqlite3'],
  async begin(folder, port) {
    const site = join(folder, 'site');
    cpSync('/usr/share/hoteldruid', site, { recursive: true });
    for (const name of ['data', 'site/pages']) mkdirSync(join(folder, name));
    writeFileSync(join(site, 'costanti.php'), settings(folder));
    writeFileSync(join(folder, 'mail.php'), '<?php');
    const address = `http://127.0.0.1:${port}/inizio.php`;
    const stop = await serve(address, 'php', ['-S', `127.0.0.1:${port}`, '-t', site], {
      cwd: site,
      env: { PHP_CLI_SERVER_WORKERS: '6' },
    });
    const form = { lingua: 'en', tipo_db: 'sqlite', database_phprdb: 'inn', database_esistente: 'SI' };
    const body = new URLSearchParams({ ...form, numappartamenti: '8', creabase: 'SI' });
    await (await fetch(new URL('creadb.php', address), { method: 'POST', body })).text();
    await (await fetch(address)).text(); // creates the tables for this year
    const file = join(folder, 'data/db_hoteldruid');
    await run('sqlite3', [file, data(new Date().getFullYear())]);
    writeFileSync(join(folder, 'data/abilita_login'), '');
    return {
      ...{ address, password, user: 'dana' },
      menus: { pages: [''], links: '#nb_men, .drop a' },
      secrets: [password, mailPassword],
      rows: () => sqliteRows(file),
      // changes that merely visiting a page causes
      marks: /^sessioni /,
      stop,
    };
  },
};
