import { createHash } from 'node:crypto';
import { cpSync, mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileRows, serve, type ForeignApplication } from './application.ts';

const password = 'walked-by-night';
const topics = ['ovens', 'dough', 'deliveries', 'prices', 'cleaning', 'holidays', 'suppliers', 'recipes'];

const pageOf = (topic: string, at: number) => `====== All about ${topic} ======
Read [[start]] first, then [[bakery:${topics[(at + 1) % topics.length]}]].

===== Figures =====
^ Day ^ Loaves ^ Price ^
${Array.from({ length: 40 }, (_, day) => `| ${day + 1} | ${(day * 7 + at) % 90} | ${day + 2}.50 |`).join('\n')}
`;

export const wiki: ForeignApplication = {
  packages: ['dokuwiki', 'php-cli', 'php-xml'],
  async begin(folder, port) {
    const site = join(folder, 'site');
    const data = join(folder, 'data');
    const conf = join(folder, 'conf');
    const copy = (from: string, to: string) =>
      cpSync(from, to, { recursive: true, dereference: true, filter: (name) => !name.endsWith('.auth.php') });
    copy('/usr/share/dokuwiki', site);
    copy('/etc/dokuwiki', conf);
    rmSync(join(site, 'install.php'), { force: true });
    const kept = 'pages/bakery meta media media_meta media_attic attic cache index locks tmp log'.split(' ');
    for (const name of kept) mkdirSync(join(data, name), { recursive: true });
    writeFileSync(join(site, 'inc/preload.php'), `<?php define('DOKU_CONF', '${conf}/');`);
    writeFileSync(
      join(conf, 'local.php'),
      `<?php $conf['title'] = 'The bakery'; $conf['useacl'] = 1; $conf['superuser'] = '@admin';
      $conf['savedir'] = '${data}'; $conf['updatecheck'] = 0;`,
    );
    const secret = createHash('md5').update(password).digest('hex');
    writeFileSync(
      join(conf, 'users.auth.php'),
      `root:${secret}:Dana:dana@bakery.example:admin,user\\n`.replace('\\n', '\n'),
    );
    writeFileSync(join(conf, 'acl.auth.php'), '*\t@ALL\t1\n*\t@user\t8\n');
    const links = topics.map((topic) => `  * [[bakery:${topic}]]`).join('\n');
    writeFileSync(join(data, 'pages/start.txt'), `====== The bakery ======\n${links}\n`);
    writeFileSync(join(data, 'pages/sidebar.txt'), `${links}\n`);
    for (const [at, topic] of topics.entries())
      writeFileSync(join(data, 'pages/bakery', `${topic}.txt`), pageOf(topic, at));
    const address = `http://127.0.0.1:${port}`;
    return {
      ...{ address, password, user: 'root' },
      menus: {
        pages: ['/doku.php', '/doku.php?id=start&do=admin'],
        links:
          '#dokuwiki__header a, #dokuwiki__aside a, #dokuwiki__usertools a, .menuitem a, .admin_tasks a, .admin_plugins a',
      },
      secrets: [password, secret],
      rows: async () => new Map([...fileRows(data), ...fileRows(conf)]),
      // what changes when a page is merely visited: the caches made from the pages, and the records of visits
      marks: /^(?:cache|index|locks|tmp|log)\/|^meta\/\S*\.(?:indexed|meta) |^meta\/_htcookiesalt/,
      stop: await serve(address, 'php', ['-S', `127.0.0.1:${port}`, '-t', site], {
        cwd: site,
        env: { PHP_CLI_SERVER_WORKERS: '6' },
      }),
    };
  },
};
