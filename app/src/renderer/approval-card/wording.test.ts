import { expect, test } from 'vitest';
import type { ApprovalView, RunCard } from '../../shared/records/approval.ts';
import { BYPASS_HOURS } from '../../shared/records/permission.ts';
import { codePlace, offersOf } from './offers.ts';
import { sentence } from './wording.ts';

const view = (more: Partial<ApprovalView>): ApprovalView => ({
  agent_id: '',
  agent_name: 'Maya',
  kind: 'agent_run',
  conversation_id: '',
  subject: '',
  remember: [],
  allow_bypass: false,
  ...more,
});
const run: RunCard = {
  program: 'claude',
  program_name: '',
  access: 'full',
  folder: '/work/Reports',
  folder_name: 'Reports',
  more_folders: 2,
  folders: [],
  purpose: 'In order to  sum up the year.',
};

test.each<[Partial<ApprovalView>, string]>([
  [{ kind: 'edit_file' }, 'Maya wants to change a file'],
  [{ kind: 'teleport', agent_name: '' }, 'An agent wants to teleport'],
  [{ kind: 'control_session', session_mode: 'computer' }, 'Maya wants to control this computer for 5 min'],
  [
    { run },
    '[Maya] wants [Claude] on your computer to work in the folder [Reports] and also run commands (and 2 more of your folders) to [sum up the year].',
  ],
  [
    {
      run: {
        ...run,
        program: 'own',
        program_name: 'Own {folder}',
        access: 'read',
        more_folders: 0,
        purpose: '.!',
      },
    },
    '[Maya] wants [Own {folder}] on your computer to read the folder [Reports].',
  ],
])('the question is one sentence: %#', (more, words) => {
  expect(sentence(view(more)).replaceAll('\u2068', '[').replaceAll('\u2069', ']')).toBe(words);
});

test('every further answer says what it covers, and "never" comes last on any card', () => {
  const labels = (more: Partial<ApprovalView>) =>
    offersOf(view({ kind: 'run_command', ...more })).map(({ words, code = '' }) =>
      words().replace(codePlace, code),
    );
  const rule = { effect: 'allow', kind: 'run_command', pattern: 'make*', whole: true } as const;
  const beginning = { effect: 'allow', kind: 'run_command', pattern: 'ls*' } as const;

  expect(labels({})).toEqual(['Never allow this agent to run a command']);
  for (const [session_mode, phrase] of [
    ['computer', 'control this computer'],
    ['browser', 'use a browser here'],
  ] as const) {
    const session = { kind: 'control_session', session_mode, deny_pattern: session_mode };
    expect(labels(session)).toEqual([`Never allow this agent to ${phrase}`]);
  }
  expect(
    labels({
      remember: [
        { id: 'command', type: 'rule', rule },
        { id: 'beginning', type: 'rule', rule: beginning },
      ],
      allow_bypass: true,
      protected_run: true,
      deny_pattern: 'make*',
    }),
  ).toEqual([
    'Always allow make*',
    'Always allow commands that begin with ls',
    'Let agents work without asking for 1 hour',
    `Let agents work without asking for ${BYPASS_HOURS.long} hours`,
    'Run once without protection',
    'Never allow this agent to run a command: make*',
  ]);
});
