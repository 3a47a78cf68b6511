// The choices before a call: its kind, the agent, how approvals are decided, and how the model sounds.
import { loadingNote } from '../../controls/load-notes.ts';
import { h, type Child } from '../host/index.ts';
import type { Persona } from './call/instructions.ts';
import type { Agent } from './routes.ts';
import { t } from './words.ts';

const MODES = ['build', 'agent', 'chat', 'meeting'] as const;
const VOICES = ['marin', 'cedar', 'shimmer', 'coral', 'sage', 'alloy'] as const;
const PERSONAS: Persona[] = ['free', 'service', 'sales'];
const DECIDING = ['voice', 'click'] as const;

export interface Choices {
  mode: (typeof MODES)[number];
  agent: string;
  /** How the owner decides on the agent's requests for approval. */
  approvalMode: (typeof DECIDING)[number];
  persona: Persona;
  voice: (typeof VOICES)[number];
}

interface Options {
  agents: Agent[];
  hasMeeting: boolean;
  /** Whether agents and settings are still being read, so that more choices may appear. */
  isLoading: boolean;
  hasFailed: boolean;
}

export function choiceRows(
  now: Choices,
  { agents, hasMeeting, isLoading, hasFailed }: Options,
  choose: (change: Partial<Choices>) => void,
): Child {
  const row = <Name extends keyof Choices>(
    name: Name,
    label: string,
    options: readonly Choices[Name][],
    word: (option: Choices[Name]) => string,
    ...more: Child[]
  ) =>
    field(label, [
      options.map((option) =>
        h(
          'button',
          {
            type: 'button',
            dataset: { choice: `${name}:${option}` },
            ariaPressed: String(now[name] === option),
            onclick: () => choose({ [name]: option }),
          },
          h('span', { dir: 'auto' }, word(option)),
        ),
      ),
      more,
    ]);
  const nameOf = (id: string) => agents.find((agent) => agent.id === id)?.name || id;

  return [
    row(
      'mode',
      t('label_mode'),
      hasMeeting ? MODES : MODES.slice(0, 3),
      (mode) => t(`mode_${mode}`),
      isLoading && loadingNote(),
    ),
    now.mode === 'agent' && [
      agents.length
        ? row(
            'agent',
            t('agent'),
            agents.map(({ id }) => id),
            nameOf,
          )
        : !isLoading && !hasFailed && field(t('agent'), h('p.ns-faint', t('no_agents'))),
      row('approvalMode', t('label_approval'), DECIDING, (way) => t(`approval_${way}`)),
    ],
    now.mode === 'chat' && row('persona', t('label_persona'), PERSONAS, (persona) => t(`persona_${persona}`)),
    row('voice', t('voice'), VOICES, (voice) => t(`voice_${voice}`)),
  ];
}

const field = (label: string, content: Child) =>
  h('.vt-field', h('span', label), h('.vt-options', { role: 'group', ariaLabel: label }, content));
