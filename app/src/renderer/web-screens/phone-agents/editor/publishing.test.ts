import { expect, test, vi } from 'vitest';
import type { VoiceAgentProfile, VoiceFlowDocument } from '../records.ts';
import { editFlow, isEdited, openAgent, takeAnswer, type AgentDraft } from './agent-draft.ts';
import { publishAgent, saveAgent } from './publishing.ts';
import { flows } from './routes.ts';

type Fate = 'answered' | 'answer lost' | 'never arrived' | 'refused' | 'overtaken' | 'overtaken, answer lost';

const flow = (name: string) =>
  ({ name, start: '', nodes: [], fields: [], topics: [] }) as unknown as VoiceFlowDocument;
const FAULTY = 'No way out';
const profile = (name = 'Orders'): VoiceAgentProfile => ({
  ...{ id: 'a', business_id: 'b', name, version: 3, enabled: true, draft: flow(name), published_id: 'r1' },
});

/** A platform with one agent. `fate` is what happens to a change that is sent to it. */
function platformOf(stored: VoiceAgentProfile, fate: Fate) {
  const changes: string[] = [];
  const webScreenFetch = async ({ method, path, body }: { method: string; path: string; body?: any }) => {
    const answer = (value: unknown, status = 200) => ({
      ...{ status, statusText: '', headers: {}, body: new TextEncoder().encode(JSON.stringify(value)) },
    });
    const sent = JSON.parse(body?.text ?? '{}');
    if (path.endsWith('/validate')) return answer({ valid: sent.document.name !== FAULTY, issues: [] });
    if (method === 'GET') return answer({ profiles: [stored] });

    changes.push(path);
    const { version } = stored;
    if (fate.startsWith('overtaken')) stored = { ...stored, version: version + 1, draft: flow('Theirs') };
    const isLost = fate === 'never arrived' || fate.endsWith('answer lost');
    if (fate === 'refused') return answer({ detail: 'agent_paused' }, 409);
    if (fate === 'answered' || fate === 'answer lost') {
      const done = path.endsWith('/publish')
        ? { published_id: 'r2' }
        : path.endsWith('/restore')
          ? { draft: flow('First') }
          : { draft: sent.document, enabled: sent.enabled };
      stored = { ...stored, ...done, version: version + 1 };
    }
    if (isLost) throw new Error('No answer [qv::NO_ANSWER]');
    return sent.version === stored.version - 1 && fate === 'answered'
      ? answer(stored)
      : answer({ detail: 'version_conflict' }, 409);
  };
  vi.stubGlobal('qv2', { webScreenFetch, settleWrite: async () => {} });
  return changes;
}

const opened = openAgent(profile());
const edited = editFlow(opened, flow('Mine'));
const faulty = openAgent(profile(FAULTY));
const first = { id: 'r0', created_at: '', document: flow('First') };
const ways = {
  save: saveAgent,
  publish: publishAgent,
  restore: (api: typeof flows, { profile: agent }: AgentDraft) => api.restore(agent, first),
};

/** `told` is the outcome; `then` is the open agent: flow, version, whether it is edited, published revision. */
test.each<[keyof typeof ways, Fate, AgentDraft, told: string, then: string]>([
  ['save', 'answered', edited, 'done', 'Mine 4 saved r1'],
  ['save', 'answer lost', edited, 'done', 'Mine 4 saved r1'],
  ['save', 'never arrived', edited, 'NO_ANSWER', 'Mine 3 edited r1'],
  ['save', 'refused', edited, 'agent_paused', 'Mine 3 edited r1'],
  ['save', 'overtaken', edited, 'version_conflict', 'Mine 3 edited r1'],
  ['save', 'overtaken, answer lost', edited, 'NO_ANSWER', 'Mine 3 edited r1'],
  ['save', 'answered', editFlow(opened, flow(FAULTY)), 'not sent', `${FAULTY} 3 edited r1`],
  // faults in its flow must not keep an agent from being paused
  ['save', 'answered', { ...faulty, enabled: false }, 'done', `${FAULTY} 4 saved r1`],
  ['publish', 'answered', opened, 'done', 'Orders 4 saved r2'],
  ['publish', 'answer lost', opened, 'done', 'Orders 4 saved r2'],
  ['publish', 'never arrived', opened, 'NO_ANSWER', 'Orders 3 saved r1'],
  ['publish', 'overtaken', opened, 'version_conflict', 'Orders 3 saved r1'],
  ['publish', 'answered', faulty, 'not sent', `${FAULTY} 3 saved r1`],
  ['restore', 'answer lost', opened, 'done', 'First 4 saved r1'],
  ['restore', 'overtaken, answer lost', opened, 'NO_ANSWER', 'Orders 3 saved r1'],
])('%s: %s', async (way, fate, now, told, then) => {
  vi.stubGlobal('setTimeout', (next: () => void) => queueMicrotask(next)); // skips the pause before the app asks again
  const changes = platformOf(now.profile, fate);
  const seen = vi.fn();
  const outcome = await ways[way](flows, now, seen).catch((failure: Error) => failure.message);
  vi.unstubAllGlobals();

  const answer = typeof outcome === 'object' ? outcome : undefined;
  expect(answer ? 'done' : (outcome ?? 'not sent')).toBe(told);
  expect(changes).toHaveLength(told === 'not sent' ? 0 : 1);
  if (told === 'not sent') expect(seen.mock.lastCall![0].report.valid).toBe(false);
  const open = answer ? takeAnswer(now, answer) : now;
  const { version, published_id } = open.profile;
  expect(`${open.flow.present.name} ${version} ${isEdited(open) ? 'edited' : 'saved'} ${published_id}`).toBe(
    then,
  );
});
