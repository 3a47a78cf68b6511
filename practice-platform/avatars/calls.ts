// Visitors' calls as the routes return them: the conversation, what the call has left for the owner, such as a name or
// a summary, and a case with the owner's notes about it. A call that has left nothing has no case.
import { randomUUID } from 'node:crypto';
import { DAY_MS } from '../../app/src/shared/durations.ts';
import { timeAt } from '../server/routes.ts';

interface Review {
  status: string;
  note: string;
  follow_up_at: string | null;
  revision: number;
}

export interface PastCall {
  id: string;
  /** When the call began. */
  at: number;
  seconds: number;
  status: 'active' | 'ended';
  hasTranscript: boolean;
  turns: [role: 'user' | 'assistant', content: string][];
  capture?: Record<string, unknown>;
  /** Set if the visitor asked for a person. */
  handoff?: 'needs_attention' | 'resolved';
  hasFailedAction?: boolean;
  summary?: string;
  review: Review;
}

const labels = { field_topic: 'Topic', field_guests: 'Guests' };

const visitors = [
  'Noam Katz',
  'Julia Stein',
  'Omer Dahan',
  'Priya Nair',
  'מאיה לוי',
  'Tom Ward',
  'Ana Silva',
];
const wishes: [ask: string, answer: string, topic: string][] = [
  [
    'Do you bake a birthday cake without eggs?',
    'Yes, our almond cake has none. For how many guests?',
    'Birthday cake',
  ],
  ['Are you open on Friday?', 'We open at 7 and close at 2 in the afternoon.', 'Opening hours'],
  ['Can I order 40 rolls for tomorrow?', 'That works. Shall I note your phone number?', 'Rolls for tomorrow'],
  ['אפשר להזמין חלות לשבת?', 'בשמחה. כמה חלות, ולאיזו שעה?', 'חלות לשבת'],
  ['Do you deliver to the harbor?', 'We deliver there from 50 and up.', 'Delivery'],
];

const newReview = (): Review => ({ status: 'new', note: '', follow_up_at: null, revision: 1 });

/** Calls of the last 90 days, newest first. Among the newest is one in which the visitor asked for a person. */
export function readyCalls(count: number, seed: number): PastCall[] {
  return Array.from({ length: count }, (_, at): PastCall => {
    const turn = at + seed;
    const [ask, answer, topic] = wishes[turn % wishes.length]!;
    const name = visitors[turn % visitors.length]!;
    const isLead = turn % 3 !== 2;
    const guests = 4 + (turn % 9) * 2;
    return {
      id: `call-${seed}-${at + 1}`,
      at: Date.now() - Math.round((at + 0.15) ** 1.02 * ((88 * DAY_MS) / count)),
      seconds: 45 + ((turn * 37) % 240),
      status: at === 0 ? 'active' : 'ended',
      hasTranscript: at !== 1,
      turns: [
        ['assistant', 'Hello! What can I do for you?'],
        ['user', ask],
        ['assistant', answer],
        ['user', isLead ? `Great. I’m ${name}.` : 'Thank you, that helps.'],
      ],
      ...(isLead && {
        capture: {
          name,
          email: `${name.split(' ')[0]!.toLowerCase()}@mail.example`,
          phone: `+1 555 01${String(10 + (turn % 89))}`,
          field_topic: topic,
          ...(turn % 4 === 0 && { field_guests: { adults: guests, vegan: turn % 8 === 0 } }),
          run_id: `run-${turn}`,
        },
      }),
      ...((at === 2 || at === 9) && { handoff: at === 2 ? 'needs_attention' : 'resolved' }),
      hasFailedAction: turn % 11 === 5,
      summary: turn % 4 ? `Asked about: ${topic}.` : undefined,
      review: {
        ...newReview(),
        ...(at === 3 && {
          status: 'in_progress',
          note: 'Promised to call back with a price.',
          follow_up_at: `${timeAt(Date.now() - 2 * DAY_MS)}Z`,
        }),
        ...(at > 12 && { status: ['closed', 'qualified', 'closed', 'new'][turn % 4]! }),
      },
    };
  });
}

/** A call that has just ended: the visitor asked for a person and left a name. */
export const newCall = (greeting: string): PastCall => ({
  id: `call-${randomUUID().slice(0, 8)}`,
  at: Date.now(),
  seconds: 60,
  status: 'ended',
  hasTranscript: true,
  turns: [
    ['assistant', greeting || 'Hello!'],
    ['user', 'Hello! Can somebody call me back?'],
    ['assistant', 'Of course. I have passed it on.'],
  ],
  capture: { name: 'A new visitor', phone: '+1 555 0100' },
  handoff: 'needs_attention',
  summary: 'Wants to be called back.',
  review: newReview(),
});

const at = (call: PastCall, seconds: number) => timeAt(call.at + seconds * 1000);

export const conversationRow = (call: PastCall) => ({
  id: call.id,
  status: call.status,
  created_at: at(call, 0),
});

const stepsOf = ({ capture, handoff, hasFailedAction, summary }: PastCall) => [
  ...(capture ? [['capture', 'succeeded'] as const] : []),
  ...(hasFailedAction ? [['delegate', 'failed'] as const] : []),
  ...(handoff ? [['handoff', 'succeeded'] as const] : []),
  ...(summary ? [['summary', 'succeeded'] as const] : []),
];

export const conversationDetail = (call: PastCall) => ({
  conversation: conversationRow(call),
  transcript_status: call.hasTranscript ? 'ready' : 'pending',
  transcript: [
    ...(call.hasTranscript ? [{ role: 'system', content: 'The call begins.' }] : []),
    ...(call.hasTranscript ? call.turns : []).map(([role, content], turn) => ({
      role,
      content,
      timestamp: at(call, 4 + turn * 9),
    })),
  ],
  actions_status: 'complete',
  actions: stepsOf(call).map(([kind, status], step) => ({
    kind,
    status,
    timestamp: at(call, 20 + step * 8),
  })),
});

export const requestsOf = (call: PastCall) => {
  const entry = (kind: string, status: string, data: unknown, more = {}) => ({
    id: `${call.id}-${kind}`,
    kind,
    status,
    created_at: at(call, call.seconds),
    data,
    conversation_id: call.id,
    ...more,
  });
  return [
    call.handoff && entry('handoff', call.handoff, { message: call.turns[1]?.[1] }),
    call.capture && entry('capture', 'saved', call.capture, { fields: labels }),
    call.hasFailedAction && entry('agent_action', 'failed', { request: 'Check the stock' }),
    call.summary && entry('post_call_summary', 'recorded', call.summary),
  ].filter((one) => !!one);
};

export const caseOf = (call: PastCall) => ({
  conversation_id: call.id,
  latest_at: at(call, call.seconds),
  summary: call.summary,
  captures: call.capture
    ? [{ data: call.capture, fields: { name: 'Name', email: 'Email', phone: 'Phone', ...labels } }]
    : [],
  failures: call.hasFailedAction ? 1 : 0,
  needs_attention: call.handoff === 'needs_attention',
  contact: call.capture ? { phone: call.capture.phone } : null,
  actions: stepsOf(call).length,
  review: call.review,
});

export const isCase = ({ capture, handoff, summary, hasFailedAction }: PastCall) =>
  !!(capture || handoff || summary || hasFailedAction);

export function dailyActions(calls: PastCall[], days: number) {
  const counts = new Map(
    Array.from({ length: days }, (_, back) => [
      timeAt(Date.now() - (days - 1 - back) * DAY_MS).slice(0, 10),
      0,
    ]),
  );
  for (const call of calls) {
    const day = timeAt(call.at).slice(0, 10);
    const count = counts.get(day);
    if (count !== undefined) counts.set(day, count + stepsOf(call).length);
  }
  return [...counts].map(([date, actions]) => ({ date, actions }));
}

export const within = (days: number) => (call: PastCall) => call.at >= Date.now() - days * DAY_MS;
