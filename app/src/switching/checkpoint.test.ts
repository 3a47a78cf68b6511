import { mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { openCheckpoint } from './checkpoint.ts';
import { displayUrl, recordScreen, restoreVisual } from './visual.ts';

test('a stored capture opens as paused, each owner has their own, and a damaged file does not block its owner', async () => {
  const folder = join(mkdtempSync(join(tmpdir(), 'checkpoint-')), 'switching');
  const store = await openCheckpoint(folder, 'https://p.example:dana');
  await Promise.all([
    store.set({ switching_state: { status: 'running', windowId: 'w', queue: [1] } }),
    store.set({ summary: { captured: 2 } }),
  ]);
  const [file = ''] = readdirSync(folder);
  expect(readdirSync(folder)).toHaveLength(1);
  expect(JSON.parse(readFileSync(join(folder, file), 'utf8'))).toMatchObject({
    schema: 1,
    summary: { captured: 2 },
  });

  const again = await openCheckpoint(folder, 'https://p.example:dana');
  expect((await again.get(['switching_state', 'visual']))['switching_state']).toEqual({
    ...{ status: 'paused', pause_reason: 'restart', windowId: null, tabId: null, queue: [1] },
  });
  expect(await (await openCheckpoint(folder, 'https://p.example:tom')).get(['summary'])).toEqual({});

  writeFileSync(join(folder, file), '{"schema":1,');
  expect(await (await openCheckpoint(folder, 'https://p.example:dana')).get(['summary'])).toEqual({});
  expect(readdirSync(folder).some((name) => name.includes('.broken-'))).toBe(true);
});

test('the last twelve confirmed screens are kept for the panel', () => {
  let visual = restoreVisual({ capture_id: 'old', screens: [{ id: 'x' }] });
  for (let at = 0; at < 13; at++)
    visual = recordScreen(
      visual,
      'new',
      `s${at}`,
      { title: `S ${at}`, url: 'https://a.example/x?id=1#y' },
      '',
    );
  visual = recordScreen(
    visual,
    'new',
    's3',
    { title: 'again', state: 'modal', tables: [1] },
    'data:image/png;base64,a',
  );
  expect(visual.screens.map(({ id }) => id)).toEqual([
    ...[1, 2, 4, 5, 6, 7, 8, 9, 10, 11, 12].map((at) => `s${at}`),
    's3',
  ]);
  expect(visual.screens.at(-1)).toMatchObject({ kind: 'modal', tables: 1, image: '' });
  expect([visual.screens[0]?.url, displayUrl('ftp://a.example/')]).toEqual(['https://a.example/x', '']);
});
