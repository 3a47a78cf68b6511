// The rules of the campaign form: what a new campaign starts from, and what it may hold.
import { readAmount } from '../../../words/figures.ts';
import { readNumber } from '../../kit/index.ts';
import type { Speech } from '../../runtime/index.ts';
import type { Say } from './labels.ts';
import type {
  CallingWindow,
  CampaignOutcome,
  OpeningVariant,
  SpeechVoice,
  SpeechVoiceChoice,
  VoiceCampaignConfig,
  VoiceCampaignOptions,
} from './records.ts';

export const MOST_OUTCOMES = 12;
export const MOST_VARIANTS = 4;
export const MOST_WINDOWS = 14;
const MOST_LINES = 20;
const USUAL_LINES = 5;
const VARIANT_IDS = ['a', 'b', 'c', 'd'];

export function speechChoice({ provider, model, voice, pace }: SpeechVoice): SpeechVoiceChoice {
  return { provider, model, voice, ...(pace && { pace }) };
}

export function defaultCampaignConfig(
  { say, lang }: Pick<Speech, 'say' | 'lang'>,
  { numbers, capacity, speech_voices: [firstVoice] }: VoiceCampaignOptions,
): VoiceCampaignConfig {
  const isHebrew = lang === 'he';
  const outcome = (id: string, label: string, success = false) => ({ id, label, success });
  return {
    name: '',
    purpose: 'informational',
    language: isHebrew ? 'he' : 'en',
    agent: {
      kind: 'dynamic',
      profile_id: '',
      business_name: '',
      agent_name: '',
      goal: '',
      knowledge: '',
      talking_points: [],
      questions: [],
      style: '',
      callback_number: '',
      speech: isHebrew && firstVoice ? speechChoice(firstVoice) : null,
    },
    outcomes: [
      outcome('interested', say('Interested'), true),
      outcome('not_interested', say('Not interested')),
      outcome('callback', say('Asked to be called back')),
      outcome('wrong_person', say('Wrong person')),
    ],
    variants: [newVariant('a', 100)],
    caller_numbers: numbers.slice(0, 1),
    timezone: 'Asia/Jerusalem',
    windows: [
      { days: [6, 0, 1, 2, 3], start: '09:00', end: '20:00' },
      { days: [4], start: '09:00', end: '13:00' },
    ],
    max_concurrent: Math.min(USUAL_LINES, capacity.lines || USUAL_LINES),
    calls_per_second: 1,
    max_attempts: 2,
    retry_after_minutes: 120,
    max_call_seconds: 300,
    budget_usd: 0,
    require_consent: false,
  };
}

const newVariant = (id: string, weight: number): OpeningVariant => ({
  id,
  name: id.toUpperCase(),
  weight,
  opening: '',
  guidance: '',
  voice: '',
});

export function withNewOutcome(outcomes: CampaignOutcome[]): CampaignOutcome[] {
  let number = outcomes.length + 1;
  while (outcomes.some(({ id }) => id === `o${number}`)) number++;
  return [...outcomes, { id: `o${number}`, label: '', success: false }];
}

/** Adds a version of the agent's first words, and gives all versions the same weight. */
export function withNewVariant(variants: OpeningVariant[]): OpeningVariant[] {
  const id = VARIANT_IDS.find((one) => variants.every((variant) => variant.id !== one));
  if (!id) return variants;
  const weight = Math.floor(100 / (variants.length + 1));
  return [...variants, newVariant(id, weight)].map((variant) => ({ ...variant, weight }));
}

/** Adds the day to a calling window, or removes it. The last day can't be removed. */
export function withDay(window: CallingWindow, day: number): CallingWindow {
  const others = window.days.filter((one) => one !== day);
  if (others.length === window.days.length) return { ...window, days: [...window.days, day] };
  return others.length ? { ...window, days: others } : window;
}

export const linesOf = (text: string) =>
  text
    .split('\n')
    .map((line) => line.trim())
    .filter(Boolean)
    .slice(0, MOST_LINES);

export const readWeight = (text: string) => Math.min(100, Math.max(1, readNumber(text) || 1));

interface Range {
  from: number;
  to: number;
  /** If missing, only whole numbers are allowed. */
  step?: number;
  /** The value of an empty field. */
  usual: number;
}

export type FigureName = keyof typeof FIGURES;

export const FIGURES = {
  max_concurrent: { from: 1, to: 500, usual: 1 },
  calls_per_second: { from: 0.1, to: 30, step: 0.1, usual: 1 },
  max_attempts: { from: 1, to: 5, usual: 1 },
  retry_after_minutes: { from: 5, to: 10_080, usual: 5 },
  max_call_seconds: { from: 30, to: 1800, usual: 30 },
  budget_usd: { from: 0, to: 100_000, usual: 0 },
} satisfies Record<string, Range>;

/**
 * Reads a typed number. If the text is empty, unreadable or zero, returns the field's usual value. For a budget, empty
 * and negative texts return 0, which means no limit, and unreadable texts return undefined.
 */
export function readFigure(name: FigureName, text: string): number | undefined {
  if (name !== 'budget_usd') return readNumber(text) || FIGURES[name].usual;
  return /^\s*(-|$)/.test(text) ? 0 : readAmount(text);
}

/** What prevents saving, with the path of its setting. */
export interface FormFault {
  path: string;
  text: string;
}

/** The first fault from the top of the form. */
export function faultOf(
  config: VoiceCampaignConfig,
  asksForCallback: boolean,
  say: Say,
): FormFault | undefined {
  const { agent, outcomes, variants, windows } = config;
  const required: [path: string, value: string][] = [
    ['name', config.name],
    ['agent.business_name', agent.business_name],
    ['agent.goal', agent.goal],
    ...outcomes.map(({ label }, at): [string, string] => [`outcomes.${at}`, label]),
  ];
  const missing = ([path, value]: [string, string]) =>
    value.trim() ? [] : [{ path, text: say('Fill in this field.') }];
  const isWhole = (value: number, step = 1) => Math.abs(value / step - Math.round(value / step)) < 1e-6;
  const faults = [
    ...required.flatMap(missing),
    ...variants.flatMap(({ weight }, at) =>
      isWhole(weight) ? [] : [{ path: `variants.${at}`, text: say('Enter a whole number.') }],
    ),
    ...(asksForCallback ? missing(['agent.callback_number', agent.callback_number]) : []),
    ...windows.flatMap(({ start, end }, at) =>
      start && end ? [] : [{ path: `windows.${at}`, text: say('Enter both times.') }],
    ),
    ...(Object.entries(FIGURES) as [FigureName, Range][]).flatMap(([path, { from, to, step }]) => {
      const value = config[path];
      if (value < from || value > to)
        return [{ path, text: say('Enter a number from {0} to {1}.', [from, to]) }];
      if (isWhole(value, step)) return [];
      return [{ path, text: step ? say('Enter at most one decimal.') : say('Enter a whole number.') }];
    }),
  ];
  return faults[0];
}
