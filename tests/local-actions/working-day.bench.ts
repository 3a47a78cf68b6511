// How often the owner of a small shop is asked on an ordinary day of work: an agent repairs and extends the shop's
// website, then writes letters and lists. The owner accepts edits and chooses the broadest "always allow" on each card.
import { writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { addFolder } from '../../app/src/permissions/policy-changes.ts';
import { openPolicy } from '../../app/src/permissions/policy-file.ts';
import { ARM_DELAY_MS } from '../../app/src/shared/records/approval.ts';
import type { Figure } from '../support/figure.ts';
import { fillGitFolder } from '../support/git-folder.ts';
import { fillFolder } from '../support/folders.ts';
import { startPracticeApp, type PracticeApp } from '../support/practice-app.ts';

type Step = [kind: string, payload: Record<string, unknown>];

const shop = {
  'package.json': JSON.stringify({
    name: 'shop',
    type: 'module',
    scripts: { test: 'node --test', build: 'node build.js', lint: 'node --check src/cart.js' },
  }),
  'build.js': "import { cpSync } from 'node:fs';\ncpSync('src', 'dist', { recursive: true });\n",
  'README.md': '# Shop\n',
  'src/cart.js': 'export const delivery = (sum) => (sum > 50 ? 0 : 6);\n',
  'src/index.html': '<!doctype html><title>Bakery</title><h1>Fresh bread at seven</h1>\n',
  'src/style.css': 'h1 { color: brown }\n',
  'test/cart.test.js':
    "import { delivery } from '../src/cart.js';\nimport test from 'node:test';\nimport assert from 'node:assert';\n" +
    "test('delivery', () => assert.equal(delivery(10), 6));\n",
};
const papers = {
  'customers.csv': 'name,town\nRuth,Haifa\nTom,Jaffa\n',
  'offer.md': '# Offer\n\nTwenty loaves a day.\n',
  'totals.py': "import csv, sys\nprint(sum(1 for _ in csv.reader(open('customers.csv'))) - 1)\n",
};

/** Commands as agents write them: some plain, many followed by a second command that shortens the output. */
function stepsOf(website: string, documents: string, address: string): Step[] {
  const run = (command: string, cwd = website): Step => ['run_command', { command, cwd }];
  const edit = (path: string, old_text: string, new_text: string): Step => [
    'edit_file',
    { path, edits: [{ old_text, new_text }] },
  ];
  const write = (path: string, content: string): Step => ['write_file', { path, content }];
  const site = (name: string) => join(website, name);
  const paper = (name: string) => join(documents, name);

  return [
    // a fault is found and repaired
    run('git status'),
    run('git log --oneline -10'),
    run('ls -la'),
    ['search_text', { root: website, query: 'delivery' }],
    run('grep -rn "delivery" src'),
    ['read_file', { path: site('src/cart.js') }],
    run('npm test 2>&1 | tail -20'),
    edit(site('src/cart.js'), 'sum > 50', 'sum >= 50'),
    run('npm test 2>&1 | tail -20'),
    run('git diff'),
    run('git add -A && git commit -m "Delivery is free from 50"'),
    // a new part of the website
    run('cat src/index.html'),
    run('ls src test'),
    run('find . -name "*.css" -not -path "./node_modules/*"'),
    write(site('src/hours.js'), "export const hours = { open: '07:00', close: '18:00' };\n"),
    edit(site('src/index.html'), '</h1>', '</h1><p id="hours"></p>'),
    write(
      site('test/hours.test.js'),
      "import { hours } from '../src/hours.js';\nimport test from 'node:test';\ntest('hours', () => void hours.open);\n",
    ),
    run('npm test'),
    run('npm run build'),
    ['view_page', { url: address }],
    edit(site('src/style.css'), 'brown', 'saddlebrown'),
    run('npm run build'),
    ['view_page', { url: address }],
    ['view_page', { path: site('src/index.html') }],
    run('npm test'),
    run('git status --short'),
    run('git diff --stat'),
    run('git add src test'),
    run('git commit -m "Opening hours on the first page"'),
    // a smaller repair, with a look at what was there before
    run('git log -3 --stat'),
    run('git show HEAD~1 --stat'),
    run('grep -n "color" src/style.css'),
    run('head -20 src/style.css'),
    edit(site('src/style.css'), 'saddlebrown', 'sienna'),
    run('npm run lint'),
    run('npm run build && npm test'),
    edit(site('README.md'), '# Shop\n', '# Shop\n\nRun `npm test` before a commit.\n'),
    run('npm run build && npm test'),
    run('git add -A && git commit -m "A darker headline"'),
    run('git status'),
    // letters and lists
    ['list_dir', { path: documents }],
    ['read_document', { path: paper('customers.csv') }],
    run('wc -l customers.csv', documents),
    run('python3 totals.py', documents),
    write(paper('letter.md'), 'Dear Ruth,\n\nwe open at seven now.\n'),
    edit(paper('offer.md'), 'Twenty', 'Thirty'),
    edit(paper('customers.csv'), 'Tom,Jaffa\n', 'Tom,Jaffa\nMaya,Acre\n'),
    run('python3 totals.py', documents),
    write(paper('summary.txt'), 'Three customers, thirty loaves a day.\n'),
    ['open_url', { url: 'https://mill.example/prices' }],
    ['open_url', { url: 'https://mill.example/order' }],
    ['clipboard_write', { text: 'Three customers, thirty loaves a day.' }],
  ];
}

export async function measure(): Promise<Figure[]> {
  const app = await startPracticeApp();
  const server = createServer((_, answer) => answer.end(shop['src/index.html']));
  try {
    await app.mainView();
    const { home, profile } = app.computer;
    const website = fillGitFolder(join(home, 'shop'), { committed: shop });
    const documents = fillFolder(join(home, 'Letters'), papers);
    writeFileSync(join(home, '.gitconfig'), '[user]\nname = Dana\nemail = dana@bakery.example\n');
    openPolicy(profile); // lets this bench change the permissions file, which the app reads anew for every decision
    for (const folder of [website, documents]) addFolder(folder, { access: 'write' });
    await app.qv2.permissionsSetMode('accept_edits');
    await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening));
    const address = `http://127.0.0.1:${Object(server.address()).port}/`;

    let cards = 0;
    for (const [kind, payload] of stepsOf(website, documents, address))
      cards += await cardsOf(app, kind, payload);
    return [{ name: 'cards on a day of ordinary work', unit: '', value: cards, mark: { atMost: 22 } }];
  } finally {
    server.close();
    await app.stop();
  }
}

async function cardsOf({ platform, qv2 }: PracticeApp, kind: string, payload: Step[1]): Promise<number> {
  const asking = { agent_id: 'agent-maya', agent_name: 'Maya' };
  let outcome: { status: string; error?: string } | undefined;
  const ended = platform.queueAction({ kind, payload, ...asking }).outcome.then((end) => (outcome = end));
  let cards = 0;
  while (!outcome) {
    const { item } = await qv2.approvalState();
    if (item) {
      await pause(ARM_DELAY_MS);
      const remember = item.remember.at(-1)?.id;
      if ((await qv2.approvalAnswer(item.id, { choice: 'allow', ...(remember && { remember }) })).ok) cards++;
    }
    await Promise.race([ended, pause(50)]);
  }
  if (outcome.status !== 'completed') throw new Error(`${kind} ${JSON.stringify(payload)}: ${outcome.error}`);
  return cards;
}
