// The request with which the platform plans an agent, and the reading of the platform's answer.
import { fieldsOf, listIn } from '../live-model/records.ts';
import { clip, shortName, str } from '../page/text.ts';
import { t, tKey } from '../words/words.ts';

/** Whether agents of each kind talk with customers; for "other" the platform decides. */
export const KINDS = {
  service: true,
  sales: true,
  marketing: false,
  assistant: false,
  ops: false,
  other: undefined,
} as const;
export type Kind = keyof typeof KINDS;

const SPEECH: Record<string, string> = {
  warm: 'Write warm, personal and close, as if you know the person. Everyday pleasant language, gentle emoji allowed.',
  professional: 'Write professional, precise and purposeful. No slang and no unnecessary emotion.',
  brief: 'Very short answers, a sentence or two, straight to the point.',
  salesy: 'Energetic and persuasive, drives action, highlights value and creates gentle urgency.',
  calm: 'Calm, patient and accepting. Let the person feel at ease, no pressure.',
};

export interface Answer {
  q: string;
  a: string;
}

export interface Plan {
  /** The agent's full name, as the platform suggests it. The owner edits `name`, the short form. */
  full: string;
  name: string;
  role: string;
  description: string;
  persona: string;
  mode: 'bot' | 'human';
  speech: string;
  knowledge: string;
}

export const kindWords = (kind: Kind) => ({ title: tKey(`na_k_${kind}`), line: tKey(`na_k_${kind}Sub`) });

/** Adds the chosen kind of agent as an answered question, before the owner's own answers. */
export function withKind(answers: Answer[], kind: Kind | ''): Answer[] {
  const q = t('na_kind');
  if (!kind || kind === 'other' || answers.some((one) => one.q === q)) return answers;
  const { title, line } = kindWords(kind);
  return [{ q, a: `${title} (${line})` }, ...answers];
}

type Planned = { questions: string[] } | { plan: Plan; isPublic: boolean };

/** Reads the answer to a request for a plan. Undefined if it has neither questions nor an agent. */
export function readPlanned(data: unknown, kind: Kind | ''): Planned | undefined {
  const { mode, questions, agent } = fieldsOf(data);
  if (mode === 'questions' && Array.isArray(questions) && questions.length)
    return { questions: questions.slice(0, 3).map(str).filter(Boolean) };
  if (mode !== 'ready' || !agent) return undefined;
  const planned = fieldsOf(agent);
  const full = str(planned.name);
  const speech = str(planned.speech_id);
  return {
    plan: {
      full,
      name: shortName(full),
      role: str(planned.role),
      description: str(planned.description),
      persona: str(planned.persona),
      mode: planned.mode === 'bot' ? 'bot' : 'human',
      speech: Object.hasOwn(SPEECH, speech) ? speech : 'warm',
      knowledge: str(planned.knowledge),
    },
    isPublic: (kind ? KINDS[kind] : undefined) ?? planned.type === 'public',
  };
}

/** The request that creates the agent. `name` is the short name, as the owner left it. */
export function newAgentBody(plan: Plan, name: string, role: string, isPublic: boolean, prompt: string) {
  const { full, description, persona, mode, speech, knowledge } = plan;
  return {
    app_id: 'local',
    name: (name === shortName(full) && full) || name || 'New agent',
    role,
    description,
    persona,
    engine: 'duzerizo',
    status: 'active',
    metadata: {
      created_from: 'agents_live',
      natural_language_prompt: prompt.slice(0, 4000),
      behavior: {
        type: isPublic ? 'public' : 'internal',
        mode,
        speech_id: speech,
        speech_instruction: SPEECH[speech],
      },
      knowledge,
    },
  };
}

export interface TeamTemplate {
  key: string;
  label: string;
  desc: string;
  agents: number;
}

export const readTemplates = (data: unknown): TeamTemplate[] =>
  listIn(data, 'templates')
    .map(({ key, label, desc, agents }) => ({
      key: str(key),
      label: str(label),
      desc: clip(desc, 300),
      agents: Math.max(0, Number(agents) || 0),
    }))
    .filter(({ key, label }) => key && label);
