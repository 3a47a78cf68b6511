// A card is one piece of work that an agent was given for the owner's request. Here are also the words for its state.
import type { Approval, Handoff } from '../routes.ts';
import type { Made } from '../results/addresses.ts';
import type { Member } from '../member.ts';
import { t, words } from '../words.ts';

export interface Card extends Handoff {
  /** The kind of work, if it is known from the start. Otherwise `kindOf` guesses the kind from the goal. */
  kind?: WorkKind;
  /** What the card's agent does now, in a few words. */
  now: string;
  /** Whether the agent is using a tool at the moment. */
  isDoing: boolean;
  steps: Step[];
  made: Made[];
  /** Address of the picture that a tile shows until its film plays. */
  still: string;
  answer: string;
  read: { events: Set<string>; isAnswerRead: boolean; filesAt: number };
}

interface Step {
  text: string;
  /** How many times in a row the agent did this step. */
  count: number;
}

export const newCard = (handoff: Handoff, more: Pick<Card, 'kind'> = {}): Card => ({
  ...handoff,
  ...more,
  now: '',
  isDoing: false,
  steps: [],
  made: [],
  still: '',
  answer: '',
  read: { events: new Set(), isAnswerRead: false, filesAt: 0 },
});

const STATES = {
  queued: 'stQueued',
  working: 'stWorking',
  waiting: 'stWaiting',
  done: 'stDone',
  failed: 'stFailed',
} as const;
export type CardState = keyof typeof STATES;

export const hasEnded = ({ state }: Pick<Card, 'state'>) => ['done', 'failed', 'cancelled'].includes(state);

export const approvalOf = (card: Pick<Card, 'run' | 'who'>, waiting: Approval[]) =>
  waiting.find(({ run_id, agent_id }) => (run_id && run_id === card.run) || agent_id === card.who);

export function stateOf(
  card: Pick<Card, 'run' | 'who' | 'state' | 'status'>,
  waiting: Approval[],
): CardState {
  if (approvalOf(card, waiting) || card.status === 'awaiting_user_input') return 'waiting';
  if (card.state === 'done') return 'done';
  if (card.state === 'failed' || card.state === 'cancelled') return 'failed';
  return card.run ? 'working' : 'queued';
}

export const stateWord = (state: CardState) => t(STATES[state]);

export function lineOf(card: Card, state: CardState): string {
  if (state !== 'working') return stateWord(state);
  if (card.isDoing) return card.now;
  return card.steps.length ? t('s_think') : t('starting');
}

export function nameOf(card: Card, member: Member | undefined): string {
  if (member) return member.name;
  const [name = ''] = card.name.split(' - ');
  return name && !/^(תת-סוכן|sub-?agent)/i.test(name) ? name : kindWord(kindOf(card));
}

const KINDS = [
  'video',
  'mail',
  'social',
  'phone',
  'app',
  'site',
  'work',
  'whatsapp',
  'image',
  'research',
  'document',
] as const;
export type WorkKind = (typeof KINDS)[number];

const isKind = (kind: string | undefined): kind is WorkKind => KINDS.includes(kind as WorkKind);

export function kindWord(kind: WorkKind): string {
  const key = `k_${kind}`;
  return words.has(key) ? t(key) : '';
}

/** Words that tell the kind of work. The first pattern that matches decides. */
const NAMED_BY: [WorkKind, RegExp][] = [
  ['video', /video|סרטון|וידאו|אווטר|avatar|reel|ריל/i],
  ['research', /research|competitor|מחקר|מתחרים/i],
  ['image', /logo|לוגו/i],
  ['document', /presentation|מצגת|מסמך/i],
  ['mail', /e-?mail|מייל|newsletter|דיוור/i],
  ['social', /instagram|facebook|tiktok|linkedin|פוסט|רשתות|social/i],
  ['phone', /phone|call|טלפון/i],
  ['app', /\bapp\b|crm|מערכת|אפליקצי|ניהול/i],
  ['site', /landing|site|page|דף|אתר|נחיתה/i],
  ['image', /picture|image|תמונ/i],
];

export const kindOfWork = (text: string): WorkKind =>
  NAMED_BY.find(([, named]) => named.test(text))?.[0] ?? 'work';

export const kindOfPart = ({ kind, title }: { kind: string; title: string }): WorkKind =>
  isKind(kind) ? kind : kindOfWork(title);

/** `parts` maps the titles of the plan's parts to their kinds. */
export const kindOf = (card: Pick<Card, 'kind' | 'goal'>, parts?: ReadonlyMap<string, WorkKind>): WorkKind =>
  card.kind ?? parts?.get(card.goal) ?? kindOfWork(card.goal);
