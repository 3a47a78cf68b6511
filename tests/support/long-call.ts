// A phone call with any number of turns, which the practice platform would take long to play.
import type { PracticeApp } from './practice-app.ts';

const facts = {
  ...{ active: true, status: 'in_progress', status_pending: false, test: false, direction: 'inbound' },
  ...{ from_number: '+12125550103', to_number: '+12125550142' },
};
const STEPS = 12;
const nodes = Array.from({ length: STEPS }, (_, at) => ({
  ...{ id: `step-${at}`, title: `Step ${at}`, kind: 'conversation', instructions: 'Ask.', required: [] },
  ...{ action: '', success_speech: '', x: 50, y: at * 190 },
  exits: at < STEPS - 1 ? [{ target: `step-${at + 1}`, when: 'Then' }] : [],
}));
const flow = { name: 'Order line', greeting: 'Hello.', start: 'step-0', fields: [], topics: [], nodes };
const state = { node: 'step-3', facts: {}, evidence: {} };
const turn = (version: number) => ({
  ...{ version, created_at: '2026-03-01T10:00:00Z', input: `Words ${version}`, speech: 'Thank you.', state },
});

/** Makes the platform report this many live calls. The returned function sets how many turns the opened call has. */
export function playCalls({ platform }: Pick<PracticeApp, 'platform'>, calls = 1) {
  const rows = Array.from({ length: calls }, (_, at) => ({
    ...{ call_id: `call-${at}`, profile_name: `Order line ${at}`, ...facts },
  }));
  platform.answer('GET /api/voice-flows/live-calls', { body: { calls: rows, has_more: false } });
  let takeBack: (() => void) | undefined;
  return (turns: number) => {
    const body = {
      ...{ version: turns, document: flow, state, call: facts, transport: [] },
      turns: Array.from({ length: turns }, (_, at) => turn(at + 1)),
    };
    const before = takeBack;
    takeBack = platform.answer('GET /api/voice-flows/live-calls/{id}', { body });
    before?.();
  };
}
