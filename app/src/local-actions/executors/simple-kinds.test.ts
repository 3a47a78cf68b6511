import { readFileSync } from 'node:fs';
import { join, relative } from 'node:path';
import { expect, test } from 'vitest';
import { openActions } from '../../../../tests/support/practice-actions.ts';
import { setMode } from '../../permissions/policy-changes.ts';
import type { Computer } from '../../shell/in-memory.ts';

async function openUnasked(computer: Partial<Computer> = {}) {
  const actions = await openActions({ computer });
  setMode('bypass');
  return actions;
}

const display = (id: string, x: number, primary: boolean) => {
  const bounds = { x, y: 0, width: 1920, height: 1080 };
  return { id, primary, bounds, workArea: bounds, scale: 1 };
};

test('a notice says what the desktop made of it', async () => {
  const { ask, shell } = await openActions();
  expect((await ask('notify', { message: '**Flour**' })).result).toEqual({ shown: true });
  expect(shell.desktop.notices.shown).toEqual([{ title: 'Maya', body: '**Flour**' }]);

  for (const [outcome, result] of [
    [
      { shown: false, reason: 'unsupported' },
      { shown: false, reason: 'notifications_unsupported' },
    ],
    [
      { shown: false, reason: 'refused', detail: 'x'.repeat(300) },
      { reason: 'os_rejected', detail: 'x'.repeat(200) },
    ],
    [null, { shown: true }],
  ] as const) {
    shell.computer.noticeOutcome = outcome;
    expect((await ask('notify')).result).toMatchObject(result);
  }
});

test('the card shows all that goes to the clipboard, and only a text that is really there counts as written', async () => {
  const { ask, answer, shell } = await openActions();
  const text = 'long '.repeat(30_000);
  const written = ask('clipboard_write', { text });
  expect((await answer({ choice: 'allow', bypass_hours: 1 })).subject).toBe(text);
  expect((await written).result).toEqual({ written: true });
  expect((await ask('clipboard_read')).result).toEqual({ text: text.slice(0, 100_000) });

  shell.computer.clipboardTakesText = false;
  expect((await ask('clipboard_write', { text: 'other' })).result).toMatchObject({ written: false });
});

test('only web addresses and files that exist are opened, a file by the path that was judged', async () => {
  const { ask, shell } = await openUnasked();
  const folder = shell.app.folder('documents');
  await ask('open_url', { url: 'HTTPS://mill.example/' });
  expect((await ask('open_path', { path: relative('.', folder) })).result).toEqual({ opened: folder });

  const refused = [
    await ask('open_url', { url: 'file:///etc/passwd' }),
    await ask('open_path', { path: 'calc' }),
    await ask('open_path'),
  ];
  expect(refused.map(({ status }) => status)).toEqual(['failed', 'failed', 'failed']);
  expect([shell.desktop.openedAddresses, shell.desktop.openedPaths]).toEqual([
    ['HTTPS://mill.example/'],
    [folder],
  ]);
});

test('the card names the display that is then pictured and read by the platform', async () => {
  const displays = [display('right', 1920, true), display('left', 0, false)];
  const { ask, answer, platform } = await openActions({ computer: { displays } });
  const seen = ask('screenshot', { display_index: 1.5 });
  expect((await answer({ choice: 'allow', remember: 'kind' })).subject).toBe('display 2 of 2 (primary)');
  expect((await seen).result).toMatchObject({ captured: true, display_index: 1, display_count: 2 });
  expect(platform.requests('POST /api/agents/agent-maya/attach')[0]?.body).toMatchObject({
    purpose: 'screen',
    caption: expect.stringContaining('(display 2 of 2 (primary))'),
    file: { name: 'screenshot.jpg', type: 'image/jpeg' },
  });

  for (const display_index of [2, -1]) {
    const { error } = await ask('screenshot', { display_index });
    expect(error).toBe(`this computer has 2 display(s); display_index ${display_index} does not exist`);
  }
});

test('a picture that the platform did not read stays with the owner; without a screen there is none', async () => {
  const { ask, platform, shell } = await openUnasked();
  platform.answer('POST /api/agents/{agent}/attach', { status: 500 });
  const { result } = await ask('screenshot');
  expect(result).toMatchObject({ captured: false, note: expect.stringContaining('NOT seen') });
  expect(result?.saved_path).toContain(join(shell.app.folder('pictures'), 'Zevovozo'));
  expect(readFileSync(String(result?.saved_path), 'utf8')).toBe('image/jpeg 1280x720');

  shell.computer.displays = [];
  expect((await ask('screenshot')).error).toBe('no screen available (capture returned nothing)');
});
