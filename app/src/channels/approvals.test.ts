import { setImmediate as nextTurn } from 'node:timers/promises';
import { afterEach, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest';
import { ask, cancelAll, connectSheet } from '../local-actions/approval-sheet.ts';
import { openSettings, saveConfig } from '../settings/settings-record.ts';
import type { ApprovalView } from '../shared/records/approval.ts';
import { makeShellInMemory, type ShellInMemory } from '../shell/in-memory.ts';
import { useShell } from '../shell/index.ts';
import { approvalCorner } from '../windows/approval-corner.ts';
import { approvalHost } from '../windows/approval-host.ts';
import { onSheetEvent } from '../windows/card-attention.ts';
import { createWindow, deliverWindowMessages } from '../windows/main-window.ts';
import { showSignInCard } from '../windows/sign-in-cards.ts';
import { registerApprovalChannels } from './approvals.ts';

let shell: ShellInMemory;
const main = () => shell.windows[0]!;
const corner = () => shell.windows.findLast(({ options }) => options.page === 'approval-sheet')!;
const heardByMain = (channel: string) =>
  main().page.messages.flatMap(([name, value]) => (name === channel ? [value] : []));
const drawCorner = (height: unknown = 200) =>
  shell.askFrom({ page: corner().page }, 'approval:resize', height as number);
const host = () => shell.askFrom({ page: main().page }, 'approval:host').finally(nextTurn);

const card: ApprovalView = {
  agent_id: 'agent-maya',
  agent_name: 'Maya',
  kind: 'read_file',
  conversation_id: 'talk-1',
  subject: '/work/prices.csv',
  remember: [],
  allow_bypass: true,
};

beforeAll(() => {
  deliverWindowMessages();
  connectSheet({ host: approvalHost, corner: approvalCorner, attention: onSheetEvent });
});
beforeEach(() => {
  useShell((shell = makeShellInMemory()));
  openSettings(shell.app.folder('profile'));
  registerApprovalChannels();
  createWindow({ hidden: false });
});
afterEach(() => {
  cancelAll();
  for (const window of shell.windows) window.destroy();
  vi.restoreAllMocks();
});

describe('the corner window', () => {
  test('appears once its card is drawn, without the keyboard, and takes it only when the owner asks', async () => {
    void ask(card);
    expect(corner().visible).toBe(false);
    await drawCorner();
    expect([corner().visible, corner().focused, main().focused]).toEqual([true, false, true]);

    expect(await shell.ask('approval:focus')).toBe(true);
    await drawCorner();
    expect(corner().focused).toBe(true);

    cancelAll();
    await drawCorner(); // a late message of the page doesn't show the corner window again
    expect(corner().visible).toBe(false);
    expect(await shell.ask('approval:focus')).toBe(false);
  });

  test('stands top right on the display where the owner works, and never outgrows it', async () => {
    const small = { x: 1920, y: 0, width: 800, height: 500 };
    shell.computer.displays.push({ id: 'second', primary: false, bounds: small, workArea: small, scale: 1 });
    shell.computer.cursor = { x: 2000, y: 100 };
    void ask(card);
    for (const [wanted, height] of [
      [1000, 560],
      [50, 140],
      ['abc', 240],
    ]) {
      await drawCorner(wanted);
      expect(corner().bounds()).toEqual({ x: 1464, y: 48, width: 440, height });
    }
    main().blur();
    await drawCorner(1000);
    expect(corner().bounds()).toEqual({ x: 2264, y: 16, width: 440, height: 468 });
  });

  test('is made anew when its page is lost under a waiting card', async () => {
    void ask(card);
    await drawCorner();
    const lost = corner();
    lost.page.emit('gone', 'crashed', 11);
    await drawCorner();
    expect([lost.destroyed, corner().visible]).toEqual([true, true]);
  });
});

describe('when no window can show a card', () => {
  beforeEach(() => {
    vi.spyOn(console, 'error').mockImplementation(() => {});
    vi.spyOn(shell, 'openWindow').mockImplementation(() => {
      throw new Error('no window');
    });
  });

  test('a dialog asks for one card after the other, and offers no "allow" for what it cannot show', async () => {
    const { questions } = shell.desktop.dialogs;
    const answers = [ask(card), ask({ ...card, detail: 'x'.repeat(1200) })];
    await nextTurn();
    expect(questions).toMatchObject([
      { message: 'Maya — read a file', detail: card.subject, yes: 'Allow once' },
    ]);
    questions[0]?.answer(true);
    await nextTurn();
    expect(questions[1]).toMatchObject({ yes: undefined, no: 'Deny' });
    cancelAll();
    expect(questions[1]?.signal?.aborted).toBe(true);
    expect(await Promise.all(answers)).toMatchObject([{ choice: 'allow' }, { choice: 'cancelled' }]);
  });

  test('without a dialog program the request is refused', async () => {
    shell.computer.hasQuestionDialog = false;
    expect(await ask(card)).toEqual({ choice: 'deny' });
  });
});

test('a card moves into the main window and back to the corner, announced once and armed once', async () => {
  main().blur();
  void ask(card);
  await drawCorner();
  expect(shell.desktop.notices.shown).toEqual([]); // a notice would cover the corner window
  const state = await host();
  expect(corner().visible).toBe(false);
  // `armed_at` is computed anew from `Date.now()` and `performance.now()`, so it may differ by a few milliseconds
  const armed_at = expect.closeTo(state?.item?.armed_at ?? 0, -1);
  const same = { ...state, item: { ...state?.item, armed_at } };
  expect(heardByMain('approval:update')).toEqual([same]);

  const [notice] = shell.desktop.notices.shown;
  expect(notice).toMatchObject({ title: 'Maya — approval needed', body: `read a file: ${card.subject}` });
  notice?.onClick?.();
  expect(main().focused).toBe(true);
  expect(heardByMain('approval:reveal')).toEqual([{ agent_id: 'agent-maya', conversation_id: 'talk-1' }]);

  main().blur();
  main().page.reload();
  await drawCorner();
  expect(corner().visible).toBe(true);
  expect(await shell.ask('approval:state')).toEqual(same);
  expect(shell.desktop.notices.shown).toHaveLength(1);
});

test.each([
  [true, ['Maya — the request ran out before you answered']],
  [false, []],
])('with notices %s, tray and window still count a card until it runs out', async (wanted, titles) => {
  saveConfig({ approval_notifications: wanted });
  main().blur();
  const answer = ask(card, { expiresAt: Date.now() + 200 });
  expect(shell.desktop.tray.tooltip).toBe('Zevovozo — 1 waiting for you');
  await answer;
  expect(shell.desktop.tray.tooltip).toBe('Zevovozo Desktop');
  expect(heardByMain('approvals:local')).toEqual([
    {
      count: 1,
      head: { agent_name: 'Maya', kind: 'read_file' },
      askers: [{ agent_id: card.agent_id, conversation_id: card.conversation_id }],
    },
    { count: 0, head: null, askers: [] },
  ]);
  expect(shell.desktop.notices.shown.map(({ title }) => title)).toEqual(titles);
});

test('a sign-in card follows the program: gone when done in time, kept until closed when done late', async () => {
  const request = { ...card, agent: 'codex', name: 'Codex', action_id: 'action-1' };
  const open = vi.fn().mockRejectedValueOnce(new Error('not installed'));
  expect(showSignInCard(request, open)).toBeNull();
  await host();
  const inTime = showSignInCard(request, open);
  const late = showSignInCard(request, open);
  const [first = '', second = ''] = (await shell.ask('local-signin:list')).map(({ id }) => id);

  await expect(shell.ask('local-signin:open', first)).rejects.toThrow('not installed');
  await shell.ask('local-signin:open', first);
  inTime?.done(false);
  late?.late();
  await shell.ask('local-signin:open', second);
  late?.done(true);
  expect(heardByMain('local-signin:update')).toMatchObject(
    ['waiting', 'waiting', 'opened', 'done', 'late', 'late_opened', 'done_late'].map((state) => ({ state })),
  );
  expect(await shell.ask('local-signin:list')).toMatchObject([{ id: second }]);

  await shell.ask('local-signin:close', second);
  expect([inTime?.closed(), late?.closed()]).toEqual([false, true]);
  expect(await shell.ask('local-signin:open', second)).toBe(false);
});
