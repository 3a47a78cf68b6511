import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { until } from '../../support/until.ts';
import { run, startServer } from './application.ts';

export const databasePackages = ['mariadb-server-core', 'mariadb-client-core'];

/** Starts a database server. Only programs on this computer can reach it, through a socket in this folder. */
export async function startDatabase(folder: string, name: string) {
  const data = join(folder, 'database');
  const socket = join(folder, 'database.socket');
  const options = ['--no-defaults', '--user=root', `--datadir=${data}`];
  await run('mariadb-install-db', [...options, '--auth-root-authentication-method=normal']);
  const stop = startServer(
    'mariadbd',
    [...options, `--socket=${socket}`, '--skip-networking', `--pid-file=${folder}/database.pid`],
    { cwd: folder },
  );
  await until('the database', () => existsSync(socket), 120_000);
  const asked = ['--no-defaults', `--socket=${socket}`, '--user=root'];
  const sql = (text: string) => run('mariadb', [...asked, '--execute', text]);
  await sql(`CREATE DATABASE ${name} CHARACTER SET utf8mb4`);
  return {
    socket,
    stop,
    sql,
    async rows() {
      const wanted = ['--skip-extended-insert', '--skip-comments', '--no-create-info', '--hex-blob', name];
      const { stdout } = await run('mariadb-dump', [...asked, ...wanted], { maxBuffer: 500_000_000 });
      const rows = new Map<string, string[]>();
      for (const [, table = '', row = ''] of stdout.matchAll(/^INSERT INTO `(\w+)` VALUES (.*);$/gm))
        rows.set(table, [...(rows.get(table) ?? []), row]);
      return rows;
    },
  };
}
