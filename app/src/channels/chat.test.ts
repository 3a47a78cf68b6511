import { afterAll, beforeAll, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import {
  readyConversations,
  startPracticePlatform,
  type PracticePlatform,
} from '../../../practice-platform/index.ts';
import { longReport, numberedPieces } from '../../../practice-platform/scenes/long-replies.ts';
import { followedRuns } from '../runs/followed-runs.ts';
import { runNews, type RunMessage } from '../runs/run-news.ts';
import { openBuildIdentity } from '../settings/build-identity.ts';
import { openSessionSecret, saveSessionSecret } from '../settings/session-secret.ts';
import { openSettings, saveConfig } from '../settings/settings-record.ts';
import type { ChatStartInput } from '../shared/records/chat.ts';
import { makeShellInMemory } from '../shell/in-memory.ts';
import { useShell } from '../shell/index.ts';
import { registerBusinessChannels } from './businesses.ts';
import { registerChatChannels } from './chat.ts';
import { registerPassThroughChannels } from './pass-through-rows/index.ts';
import { registerRunChannels } from './runs.ts';

vi.setConfig({ testTimeout: 30_000 });

const shell = makeShellInMemory();
const workPlaces = { brief: vi.fn(async (): Promise<object | null> => null), adopt: vi.fn() };
const chatStart = 'POST /api/agents/{agent}/chat/start';
let platform: PracticePlatform;

beforeAll(async () => {
  platform = await startPracticePlatform();
  process.env.QV_DESKTOP_PLATFORM = platform.address;
  useShell(shell);
  const profile = shell.app.folder('profile');
  openSettings(profile);
  openSessionSecret(profile, shell.secrets);
  openBuildIdentity({ appFolder: profile, appVersion: '1.2.3', shellVersion: () => '1' });
  saveSessionSecret(platform.sessionToken('dana@practice.example'));
  saveConfig({ owner_id: 'owner-dana', device_id: 'desk' });
  registerBusinessChannels();
  registerPassThroughChannels();
  registerChatChannels(workPlaces);
  registerRunChannels();
});
beforeEach(async () => void (await shell.ask('business:select', 'business-bakery')));
afterAll(async () => {
  followedRuns.stopAll();
  await platform.stop();
});

/** Sends a message and then records the events of its run, as the window does. */
async function talk(input: ChatStartInput | string, agent = 'agent-omar') {
  const started = await shell.ask('chat:send', agent, typeof input === 'string' ? { message: input } : input);
  if (started.error) throw new Error(started.error);
  const id = started.conversation?.id ?? '';
  const heard: RunMessage[] = [];
  const stop = runNews.listen((...message) => message[1].conversationId === id && heard.push(message));
  onTestFinished(() => void stop());
  const events = () => heard.flatMap(([channel, told]) => (channel === 'run:event' ? [told.event] : []));
  const settles = () => heard.flatMap(([channel, told]) => (channel === 'run:settled' ? [told] : []));
  return {
    id,
    runId: started.followed_run_id,
    events,
    phases: () => heard.flatMap(([channel, told]) => (channel === 'run:phase' ? [told.phase] : [])),
    text: () =>
      events().reduce(
        (all, one) => all + (one.event_type === 'assistant_stream_delta' ? one.message : ''),
        '',
      ),
    settled: (nth = 1) => vi.waitUntil(() => settles()[nth - 1], { timeout: 20_000 }),
  };
}

describe('sending', () => {
  test('only named fields reach the platform, and the place chosen beforehand goes to the new conversation', async () => {
    workPlaces.brief.mockResolvedValueOnce({ path: '/work' });
    const references = Array.from({ length: 11 }, (_, index) => `ref-${index}`);
    const image_refs = ['', 7, 'x'.repeat(2049), ...references];
    const input = {
      message: ' Hi ',
      begun: 'begun:1',
      ui_language: 'he',
      interaction_mode: 'auto',
      image_refs,
      metadata: { a: 1 },
    };
    const { id } = await talk(input as ChatStartInput);
    expect(platform.requests(chatStart).at(-1)?.body).toEqual({
      message: ' Hi ',
      channel: 'agent_chat',
      image_refs: references.slice(0, 10),
      metadata: {
        source_ui: 'desktop_app',
        ui_language: 'he',
        suppress_unstructured_ack: true,
        device_id: 'desk',
        client: { app_version: '1.2.3', build_sha: expect.any(String), protocol_version: 2 },
        work_folder: { path: '/work' },
      },
    });
    expect(workPlaces.adopt.mock.calls).toEqual([
      [{ owner: 'owner-dana', agent: 'agent-omar', conversation: id }, 'begun:1'],
    ]);
  });

  test('an answer continues the run that waits for it; a refused one is stale, a refused message fails', async () => {
    const paused = await talk('#pause 60');
    await paused.settled();
    const answer = {
      message: 'Yes #slow',
      conversation_id: paused.id,
      team_mission_input_request_id: ' q1 ',
    };
    const answered = await talk(answer);
    expect(answered.runId).not.toBe(paused.runId);
    expect(await shell.ask('runs:active')).toContainEqual(
      expect.objectContaining({ run_id: answered.runId, reason: 'input_reply' }),
    );

    expect(await shell.ask('chat:send', 'agent-omar', answer)).toMatchObject({
      error: 'stale_input_request',
      status: 409,
    });
    platform.answer(chatStart, { status: 409, times: 1 });
    await expect(talk('Hello')).rejects.toThrow('409');
  });

  test('the reply is followed in the business it was asked in, whichever is open by then', async () => {
    await shell.ask('business:select', 'business-garden');
    const chat = await talk('How was the week?', 'agent-adam');
    await shell.ask('business:select', 'business-bakery');
    const { terminal_type, messages } = await chat.settled();
    expect([terminal_type, messages?.at(-1)?.content]).toEqual(['run_completed', chat.text()]);
  });

  test('a note is taken up by the reply and kept; after a stop it comes too late', async () => {
    const chat = await talk('#slow');
    expect(await shell.ask('runs:steer', 'agent-omar', chat.runId, 'Shorter')).toEqual({ steered: true });
    await vi.waitUntil(() => chat.text().includes('Shorter'), { timeout: 10_000 });
    await shell.ask('runs:cancel', 'agent-omar', chat.runId);
    expect(await shell.ask('runs:steer', 'agent-omar', chat.runId, 'Longer')).toMatchObject({
      steered: false,
    });
    const { terminal_type, messages } = await chat.settled();
    expect(terminal_type).toBe('run_cancelled');
    expect(chat.events().map(({ event_type }) => event_type)).toContain('run_cancel_requested');
    expect(messages?.map(({ content }) => content)).toEqual(['#slow', 'Shorter', chat.text()]);
  });
});

describe('scenes', () => {
  test.each(['#cut 0.5', '#deadline 0.3'])('%s: the reply has no gap and nothing twice', async (word) => {
    const chat = await talk(word);
    await chat.settled();
    expect(chat.text()).toBe(numberedPieces(1, 12).join(''));
    expect(chat.phases().includes('reconnecting')).toBe(word.startsWith('#cut'));
  });

  test('the others end as they say', async () => {
    const [long, steps, plan, fail, strange, followup, pause] = await Promise.all([
      talk('#long 5000'),
      talk('#steps'),
      talk('#plan'),
      talk('#fail'),
      talk('#strange'),
      talk('#followup'),
      talk('#pause 60'),
    ]);
    expect(await pause.settled()).toMatchObject({ kind: 'paused', active_run: { id: pause.runId } });
    await shell.ask('runs:follow', 'agent-omar', pause.id, pause.runId, 'restore');
    platform.endRun(pause.runId);
    expect(await pause.settled(2)).toMatchObject({ terminal_type: 'run_completed' });

    expect((await long.settled()).messages?.at(-1)?.content).toHaveLength(20_000);
    expect(long.text()).toBe(longReport());
    expect((await steps.settled()).messages).toHaveLength(2);
    expect(steps.events().filter(({ event_type }) => event_type === 'tool_error')).toHaveLength(1);
    expect((await plan.settled()).execution_plan?.steps.at(-1)?.status).toBe('completed');
    expect((await fail.settled()).terminal_type).toBe('run_failed');
    expect((await strange.settled()).messages?.at(-1)?.content).toBe(strange.text());
    const { active_run, messages } = await followup.settled();
    expect(active_run?.id ?? messages?.at(-1)?.run_id).not.toBe(followup.runId);
  });
});

describe('conversations', () => {
  const { agentId, conversationId } = readyConversations.of600;

  test('earlier pages lead to the first message without a gap', async () => {
    let { messages = [] } = await shell.ask('agents:messages', agentId, conversationId);
    for (let more = true; more;) {
      const page = await shell.ask('agents:messages-page', agentId, conversationId, String(messages[0]?.id));
      [messages, more] = [[...page.messages, ...messages], page.has_more];
    }
    expect(messages.map(({ id }) => id)).toEqual(
      Array.from({ length: 600 }, (_, index) => `${conversationId}-${index + 1}`),
    );
  });

  test('a change holds only what was given in the right type', async () => {
    const patch = { title: 'x'.repeat(201), pinned: 'yes', archived: false, read: false, owner: 'me' };
    await shell.ask('conversations:update', agentId, conversationId, patch as object);
    expect(platform.requests('PATCH /api/agents/{agent}/conversations/{id}').at(-1)?.body).toEqual({
      title: 'x'.repeat(200),
      archived: false,
    });
  });
});

test('drafts are only for the account that is signed in', async () => {
  await shell.ask('draft:write', 'owner-dana', 'agent-ben', '', { text: 'Half a', files: [] });
  expect(await shell.ask('draft:read', 'owner-dana', 'agent-ben')).toEqual({
    text: 'Half a',
    files: [],
    persistent: true,
  });
  await expect(shell.ask('draft:read', 'owner-tom', 'agent-ben')).rejects.toThrow('sign_in_required');
  await expect(
    shell.ask('draft:write', 'owner-tom', 'agent-ben', '', { text: '', files: [] }),
  ).rejects.toThrow('sign_in_required');
});
