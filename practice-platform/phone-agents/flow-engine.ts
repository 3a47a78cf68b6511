// Moves a conversation through its flow without an AI model: asks for the details of a step, answers questions on
// topics, reads the details back, saves them and ends. The simulator, test calls and customers' calls all use it.
import type { Exit, Field, FlowDocument, Receipt, RunState, Step, TurnResult } from './records.ts';

/** Messages with these words cause failures that an AI model can have. */
const PLAYED: [word: string, rejection: string][] = [
  ['#timeout', 'model_timeout'],
  ['#reject', 'invalid_decision'],
];

const YES = words('yes yeah yep correct right sure ok okay exactly כן נכון בסדר בטח מאשר מאשרת');
const NO = words('no nope wrong not change לא טעות לשנות');
/** Words that don't help to choose the exit by which the conversation leaves a step of the flow. */
const FILLERS = words(
  'caller customer when step details complete wants with that this they have from about says',
);

export const beginning = ({ start }: FlowDocument): RunState => ({
  node: start,
  status: 'active',
  facts: {},
  evidence: {},
});

interface Saying {
  document: FlowDocument;
  state: RunState;
  message: string;
  /** Whether these are the caller's first words, which don't answer a question yet. */
  isFirst: boolean;
  /** The failure to simulate instead of an answer. */
  rejection?: string;
  /** Carries out an action step. */
  save(action: string, facts: RunState['facts']): Receipt;
}

export function takeTurn({ document, state, message, isFirst, rejection, save }: Saying): TurnResult {
  const played = rejection ?? PLAYED.find(([word]) => message.includes(word))?.[1];
  if (played) return { state, speech: document.fallback, rejected: true, rejection: played };

  const from = document.nodes.find(({ id }) => id === state.node);
  if (!from) return { state: { ...state, status: 'completed' }, speech: document.goodbye, rejected: false };
  const say = phrasesOf(document);
  const next: RunState = { ...state, facts: { ...state.facts }, evidence: { ...state.evidence } };
  const asked = missing(document, from, next)[0];
  const stay = (speech: string, topic?: string): TurnResult => ({
    state: next,
    speech: `${speech} ${promptOf(document, from, next)}`.trim(),
    rejected: false,
    ...(topic !== undefined && { topic }),
  });

  if (/[?؟]/.test(message)) {
    const topic = document.topics.find(({ title }) => isAbout(message, title));
    if (topic) return stay(topic.answer, topic.id);
    const known = document.knowledge.split(/\n+/).find((line) => isAbout(message, line));
    if (known && !isFirst) return stay(known);
    // a number with a question mark, such as "40?", still counts as an answer
    if (!isFirst && (asked?.kind ?? 'text') === 'text') return stay(document.fallback);
  }

  const heard = collect(document, next, message, isFirst ? undefined : asked);
  if (from.kind === 'confirm' && asked) return stay(heard ? '' : document.fallback);
  const lacks = missing(document, from, next).length > 0;
  const hasRefused = from.kind === 'confirm' && answerIn(message) === 'no';
  const exit = hasRefused ? wayBack(document, from) : wayOn(from, message, lacks);
  if (hasRefused) forget(next, exit ? stepOf(document, exit.target)!.required : from.required);
  const isUnclear = from.kind === 'confirm' && !answerIn(message);
  if (!exit || (isUnclear && !isAbout(message, exit.when)))
    return stay(heard || isFirst || hasRefused ? '' : document.fallback);
  return goOn(document, next, exit, { from: from.id, save, say });
}

/** Goes on to the next question or the end. Carries out actions, and skips steps whose details are all known. */
function goOn(
  document: FlowDocument,
  state: RunState,
  first: Exit,
  { from, save, say }: { from: string; save: Saying['save']; say: Phrases },
): TurnResult {
  const path: string[] = [];
  const said: string[] = [];
  let receipt: Receipt | undefined;
  for (let exit: Exit | undefined = first; exit;) {
    const step = stepOf(document, exit.target);
    if (!step || path.includes(step.id)) break;
    path.push(step.id);
    state.node = step.id;
    exit = undefined;
    if (step.kind === 'action') {
      receipt = save(step.action, state.facts);
      said.push(step.success_speech);
      exit = step.exits[0];
    } else if (step.kind === 'end') {
      state.status = 'completed';
      if (!receipt) said.push(document.goodbye);
    } else if (step.kind === 'conversation' && step.required.length && !missing(document, step, state).length)
      exit = wayOn(step, '', false);
    else said.push(promptOf(document, step, state) || say.goOn);
  }
  return { state, speech: said.join(' ') || say.goOn, rejected: false, trace: { from, path }, receipt };
}

const stepOf = ({ nodes }: FlowDocument, id: string) => nodes.find((step) => step.id === id);

/** The exit by which the conversation leaves a step. Exits that need details are closed until all details are known. */
function wayOn({ exits }: Step, message: string, lacks: boolean): Exit | undefined {
  const open = exits.filter(({ requires_details }) => !lacks || requires_details === false);
  const named = open.find(({ when }) => isAbout(message, when));
  return named ?? (lacks ? undefined : (open.find((one) => one.requires_details !== false) ?? open[0]));
}

const wayBack = (document: FlowDocument, { exits }: Step) =>
  exits.find(({ target }) => stepOf(document, target)?.kind === 'conversation');

function forget({ facts, evidence }: RunState, keys: string[]) {
  for (const key of keys) {
    delete facts[key];
    delete evidence[key];
  }
}

const missing = ({ fields }: FlowDocument, { required }: Step, { facts }: RunState) =>
  fields.filter(({ key }) => required.includes(key) && !facts[key]);

/** The conversation's current step, and its first missing detail, which is the one that the agent has asked for. */
export function stepAt(document: FlowDocument, state: RunState) {
  const step = stepOf(document, state.node);
  return { step, asked: step && missing(document, step, state)[0] };
}

/** The agent's question at a step. */
function promptOf(document: FlowDocument, step: Step, state: RunState): string {
  const say = phrasesOf(document);
  const [asked] = missing(document, step, state);
  if (asked) return say.ask(asked);
  if (step.kind !== 'confirm') return '';
  const told = document.fields
    .filter(({ key }) => state.facts[key])
    .map(({ key, label }) => `${label}: ${state.facts[key]}`);
  return `${told.join(', ')}. ${document.confirmation_question}`;
}

/**
 * Stores every detail that is recognisable in the message, such as a phone number, and the message itself for the
 * detail that was asked for.
 */
function collect({ fields }: FlowDocument, { facts, evidence }: RunState, message: string, asked?: Field) {
  let heard = false;
  if (/^(my name is|קוראים לי|שמי)\s/i.test(message))
    asked = fields.find(({ key, label }) => !facts[key] && /name|שם/i.test(`${key} ${label}`)) ?? asked;
  for (const field of fields) {
    if (facts[field.key]) continue;
    const isWanted = field === asked || (!asked && field.key === 'request' && words(message).length > 2);
    const value = valueIn(message, field, isWanted);
    if (!value) continue;
    facts[field.key] = value;
    evidence[field.key] = message;
    heard = true;
  }
  return heard;
}

const LEAD_IN = /^(my name is|this is|it[’']s|i[’']m|קוראים לי|שמי|מדבר|מדברת)\s+/i;

function valueIn(message: string, { kind, choices }: Field, isWanted: boolean) {
  switch (kind) {
    case 'phone':
      return /\+?\d[\d\s()-]{6,}\d/.exec(message)?.[0].replace(/[^+\d]/g, '');
    case 'email':
      return /[^\s@,]+@[^\s@,]+\.[^\s@,.]+/.exec(message)?.[0];
    case 'choice':
      return choices.find(
        (choice) => choice.trim() && message.toLowerCase().includes(choice.trim().toLowerCase()),
      );
    case 'number':
      return isWanted ? /\d+([.,]\d+)?/.exec(message)?.[0] : undefined;
    default:
      return isWanted && /\p{L}/u.test(message)
        ? message.trim().replace(LEAD_IN, '').replace(/[.!]$/, '')
        : undefined;
  }
}

function words(text: string): string[] {
  return text.toLowerCase().match(/[\p{L}\p{N}]+/gu) ?? [];
}
const isIn = (list: string[]) => (word: string) => list.includes(word);

/** Whether the message says yes or no, by the first word that means either; undefined if there is none. */
export function answerIn(message: string) {
  const word = words(message).find((one) => YES.includes(one) || NO.includes(one));
  return word && (YES.includes(word) ? 'yes' : 'no');
}

/** True if both texts share a significant word. */
export function isAbout(message: string, text: string) {
  const own = words(text).filter((word) => word.length > 3 && !FILLERS.includes(word));
  return words(message).some(isIn(own));
}

/** True if the message contains every word of the name. */
export function isNamed(message: string, name: string) {
  const own = words(name);
  return own.length > 0 && own.every(isIn(words(message)));
}

interface Phrases {
  ask(field: Field): string;
  goOn: string;
}

const phrasesOf = ({ language }: FlowDocument): Phrases =>
  language === 'he'
    ? { ask: ({ label }) => `אשמח לקבל: ${label}.`, goOn: 'במה עוד אפשר לעזור?' }
    : {
        ask: ({ label, kind, choices }) =>
          `And the ${label.charAt(0).toLowerCase()}${label.slice(1)}, please?${
            kind === 'choice' ? ` ${choices.join(', ')}?` : ''
          }`,
        goOn: 'What else can I do for you?',
      };
