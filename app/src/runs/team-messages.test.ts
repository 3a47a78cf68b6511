import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { startPracticePlatform, type PracticePlatform } from '../../../practice-platform/index.ts';
import { openSessionSecret, saveSessionSecret } from '../settings/session-secret.ts';
import { openSettings, saveConfig } from '../settings/settings-record.ts';
import type { FileState } from '../shared/message-files.ts';
import type { TeamMessage, TeamOutcome } from '../shared/records/team.ts';
import { makeShellInMemory } from '../shell/in-memory.ts';
import type { ShellPage } from '../shell/index.ts';
import { openMessages } from './messages.ts';
import { forgetTeamMessages, listenToTeam, sendFromTeam, takeBack } from './team-messages.ts';

const START = 'POST /api/agents/{agent}/chat/start';
const BUSINESS = 'business-bakery';
const { app, secrets } = makeShellInMemory();
const profile = app.folder('profile');
let platform: PracticePlatform;

beforeAll(async () => {
  platform = await startPracticePlatform();
  openSettings(profile);
  openSessionSecret(profile, secrets);
  saveSessionSecret(platform.sessionToken('dana@practice.example'));
  saveConfig({ owner_id: 'owner-dana', api_base: platform.address });
  openMessages(profile, secrets);
});
afterAll(() => platform.stop());

/** A page that receives the outcomes of messages. */
function listen() {
  const told: TeamOutcome[] = [];
  listenToTeam({
    send: (_channel: string, outcome: TeamOutcome) => told.push(outcome),
  } as unknown as ShellPage);
  const end = (id: string) =>
    vi.waitUntil(() => told.findLast((one) => one.id === id && one.status !== undefined), {
      timeout: 20_000,
    });
  return { told, end };
}

/** The body as the page sends it. Because of `source_ui`, the next message joins the run that is still active. */
const bodyOf = (words: string) => ({
  message: words,
  channel: 'agent_chat',
  metadata: { source_ui: 'agents_live' },
});
const message = (id: string, written: string, more: Partial<TeamMessage> = {}): TeamMessage => ({
  ...{ id, agentId: 'agent-ben', written, body: bodyOf(written) },
  ...{ waitsForEarlier: true, continuesConversation: true, after: '', conversation: '' },
  ...more,
});

test('an agent’s messages leave one after the other, with their files; what surely wasn’t sent comes back whole', async () => {
  const { end } = listen();
  const prices = {
    kind: 'file',
    name: 'prices.txt',
    text: 'Rye 4.20',
    said: '',
    ref: '',
    at: Date.now(),
  } as const;
  let read = (_files: FileState[]) => {};
  const reading = new Promise<FileState[]>((resolve) => (read = resolve));
  sendFromTeam(
    BUSINESS,
    message('m1', 'Compare these', { body: bodyOf(''), continuesConversation: false }),
    reading,
  );
  sendFromTeam(BUSINESS, message('m2', 'And then these', { after: 'm1' }));
  expect(platform.requests(START)).toEqual([]);
  read([prices]);
  expect([(await end('m1'))?.status, (await end('m2'))?.status]).toEqual([200, 200]);
  const [first, second] = platform
    .requests(START)
    .map(({ body, businessId }) => ({ ...Object(body), businessId }));
  expect(first.message).toMatch(/^Compare these\n\n.*prices\.txt.*\nRye 4\.20/);
  expect(second).toMatchObject({ message: 'And then these', businessId: BUSINESS });
  expect(second.conversation_id).toBeTruthy();

  platform.answer(START, { status: 503, times: 1 });
  sendFromTeam(
    BUSINESS,
    message('m3', 'Once more', { body: bodyOf('Once more, Rye 4.20') }),
    Promise.resolve([prices]),
  );
  expect(await end('m3')).toMatchObject({ status: 503, written: 'Once more', files: [prices] });

  // the app restarts before the page has taken the text back
  forgetTeamMessages();
  openMessages(profile, secrets);
  const next = listen();
  expect(await next.end('m3')).toMatchObject({ written: 'Once more', files: [prices] });
  takeBack('m3');
  forgetTeamMessages();
  openMessages(profile, secrets);
  expect(listen().told).toEqual([]);
});
