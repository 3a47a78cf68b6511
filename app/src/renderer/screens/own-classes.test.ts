import { readdirSync, readFileSync } from 'node:fs';
import { sep } from 'node:path';
import { expect, test } from 'vitest';

const RENDERER = 'app/src/renderer';
/** Style sheets for the window or one screen. Those of `host/` and the kits are for all screens. */
const OWNER = /^(main-window|(?:web-)?screens\/(?!host|kits?\/)[^/]+)\/.*\.css$/;

test('no screen styles what another one or the window draws: its sheet stays when it is left', () => {
  const owners = new Map<string, Set<string>>();
  for (const path of readdirSync(RENDERER, { recursive: true, encoding: 'utf8' })) {
    const owner = OWNER.exec(path.replaceAll(sep, '/'))?.[1];
    if (!owner) continue;
    const sheet = readFileSync(`${RENDERER}/${path}`, 'utf8');
    for (const [, name] of sheet.matchAll(/^ {2}\.([\w-]+)(?=[ ,])/gm))
      owners.set(name!, (owners.get(name!) ?? new Set()).add(owner));
  }
  expect(owners.size).toBeGreaterThan(500);
  expect([...owners].filter(([, who]) => who.size > 1)).toEqual([]);
});
