import { rmSync, symlinkSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { makeFolder } from '../../../../tests/support/folders.ts';
import { openActions } from '../../../../tests/support/practice-actions.ts';
import { addFolder, addRule, setConfine, setMode } from '../../permissions/policy-changes.ts';
import { readAction } from '../outbox-action.ts';
import { readRule, servePageFile } from './page-files.ts';
import { isLocalAddress } from './page-visit.ts';

test('only addresses of this computer count as local', () => {
  const local = [
    'http://LOCALHOST:3000/',
    'https://127.8.0.1/',
    'http://[::1]/',
    'http://my-shop.localhost/',
  ];
  const others = [
    'http://0.0.0.0/',
    'http://127.0.0.1.example/',
    'http://localhost@example.com/',
    'ftp://localhost/',
    'file:///a.html',
  ];
  expect([...local, ...others].filter(isLocalAddress)).toEqual(local);
});

test('what cannot be viewed fails before anybody is asked', async () => {
  const { ask } = await openActions();
  for (const [payload, sentence] of [
    [{}, /^path or url is required/],
    [{ url: 'no address', path: '/a.html' }, /^url is not an address/],
    [{ url: 'https://example.com/' }, /only this computer's own pages/],
    [{ path: '/notes.txt' }, /for text use read_file$/],
  ] as const) {
    expect((await ask('view_page', payload)).error).toMatch(sentence);
  }
});

test('a page whose link was changed while its card waited is not opened', async () => {
  const { ask, card, answer } = await openActions();
  const folder = makeFolder({ 'shop/index.html': '', 'page.html': { link: 'shop/index.html' } });
  const report = ask('view_page', { path: join(folder, 'page.html') });
  await card();
  rmSync(join(folder, 'page.html'));
  symlinkSync('elsewhere/index.html', join(folder, 'page.html'));
  await answer({ choice: 'allow' });
  expect((await report).error).toMatch(/leads somewhere else now/);
});

test('a page reads its own folder and what the policy allows outright, and nothing that the owner keeps closed', async () => {
  const { profile } = await openActions();
  const folder = makeFolder({ 'shop/index.html': '', 'work/': '' });
  const [page, inShop] = [join(folder, 'shop/index.html'), (name: string) => join(folder, 'shop', name)];
  addFolder(join(folder, 'work'));
  setConfine(false);
  addRule({ effect: 'deny', kind: 'read_file', pattern: inShop('denied') });
  addRule({ effect: 'ask', kind: 'read_file', pattern: inShop('asked') });
  const ruleOf = (named: { path: string } | { url: string }) =>
    readRule({
      action: readAction({}),
      request: { kind: 'view_page', agent_id: 'maya', ...named },
      judgedPlace: page,
    });
  const [ofFile, ofAddress] = [ruleOf({ path: page }), ruleOf({ url: 'http://localhost/' })];
  const verdicts = (path: string) => [
    ofFile(path, { frame: false }),
    ofFile(path, { frame: true }),
    ofAddress(path, { frame: false }),
  ];

  expect(verdicts(inShop('pictures/loaf.png'))).toEqual([true, false, false]);
  expect(verdicts(join(folder, 'work/a.html'))).toEqual([true, true, true]);
  for (const closed of [inShop('denied'), inShop('asked'), join(folder, 'shop-two/a.png')]) {
    expect(verdicts(closed), closed).toEqual([false, false, false]);
  }
  // a served file is checked again, because some requests aren't checked before they are made
  const served = (path: string) => servePageFile(new Request(`http://served.localhost${path}`), ofFile);
  expect([(await served(page)).status, (await served(inShop('denied'))).status]).toEqual([200, 403]);

  setMode('bypass');
  expect(verdicts(join(profile, 'config.json'))).toEqual([false, false, false]);
  expect(verdicts(join(homedir(), '.ssh/id_rsa'))).toEqual([false, false, false]);
});
