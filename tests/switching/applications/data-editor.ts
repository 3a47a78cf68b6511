import { cpSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { serve, type ForeignApplication } from './application.ts';
import { columns, tables } from './back-office.ts';
import { databasePackages, startDatabase } from './database.ts';

const password = 'walked-by-night';

const program = (socket: string) => `<?php
function adminer_object() {
  class Bakery extends Adminer {
    function name() { return 'The bakery'; }
    function credentials() { return ['localhost:${socket}', 'root', '']; }
    function database() { return 'bakery'; }
    function login($name, $password) { return $name === 'dana' && $password === '${password}'; }
  }
  return new Bakery;
}
include './index.php';`;

/** A database editor, which shows tables as lists and forms. */
export const dataEditor: ForeignApplication = {
  packages: ['adminer', 'php-cli', 'php-mysql', ...databasePackages],
  async begin(folder, port) {
    const database = await startDatabase(folder, 'bakery');
    await database.sql(`USE bakery; ${tables}`);
    const site = join(folder, 'site');
    cpSync('/usr/share/adminer', site, { recursive: true, dereference: true });
    writeFileSync(join(site, 'editor/office.php'), program(database.socket));
    const address = `http://127.0.0.1:${port}/editor/office.php`;
    const stop = await serve(address, 'php', ['-S', `127.0.0.1:${port}`, '-t', site], {
      cwd: site,
      env: { PHP_CLI_SERVER_WORKERS: '6' },
    });
    return {
      ...{ address, password, user: 'dana' },
      menus: { pages: ['/editor/office.php?username=dana'], links: '#menu a' },
      secrets: [password, ...Object.values(columns)],
      rows: database.rows,
      marks: /^$/,
      stop: () => Promise.all([stop(), database.stop()]),
    };
  },
};
