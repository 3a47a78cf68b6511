// Approval cards of every shape, also of kinds that would need real files, commands or other programs.
import type { DiffLine } from '../../app/src/shared/line-diff.ts';
import type { ApprovalView } from '../../app/src/shared/records/approval.ts';

const card = (view: Pick<ApprovalView, 'kind' | 'subject'> & Partial<ApprovalView>): ApprovalView => ({
  agent_id: 'agent-maya',
  agent_name: 'Maya',
  conversation_id: '',
  remember: [],
  allow_bypass: true,
  ...view,
});

const folder = '/home/dana/Bakery/מחירים/חורף';
const inFolder: Partial<ApprovalView> = {
  remember: [{ id: 'folder', type: 'folder', folder, access: 'write' }],
  deny_pattern: folder,
};

/** A part of a change: lines marked "+", "-" or " ", numbered from `start` on. */
function hunk(start: number, ...marked: string[]) {
  let [o, n] = [start, start];
  const lines = marked.map((line): DiffLine => {
    const text = line.slice(1);
    if (line.startsWith('+')) return { t: '+', text, n: n++ };
    return line.startsWith('-') ? { t: '-', text, o: o++ } : { t: ' ', text, o: o++, n: n++ };
  });
  return { old_start: start, new_start: start, lines };
}

export const longLetter = Array.from({ length: 40 }, (_, at) =>
  at % 3 === 1
    ? `${at + 1}. הזמנות לחג יתקבלו עד יום חמישי בצהריים, והאיסוף מהמאפייה ביום שישי בבוקר.`
    : `${at + 1}. From next week the café opens at seven, and the sourdough comes out of the oven at half past.`,
).join('\n\n');

export const sampleCards = {
  command: card({
    kind: 'run_command',
    agent_id: 'agent-ben',
    agent_name: 'Ben',
    subject: 'sudo ./tidy-up.sh --all && git push --force\n(cwd: /home/dana/Bakery/website)',
    risk: [
      { id: 'git_destroy', severity: 'danger' },
      { id: 'recursive_delete', severity: 'danger', in: 'tidy-up.sh' },
      { id: 'elevate', severity: 'caution' },
    ],
    protected_run: true,
    allow_bypass: false,
  }),
  edit: card({
    ...inFolder,
    kind: 'edit_file',
    subject: `${folder}/prices.csv`,
    change: {
      added: 3,
      removed: 2,
      hunks: [
        hunk(1, ' item,price', '-Sourdough,24', '+Sourdough,26', ' Rye,22'),
        hunk(98, ' Croissant,11', '-חלה מתוקה,18', '+חלה מתוקה,19', '+Cinnamon roll,14', ' Coffee,12'),
      ],
    },
  }),
  'huge-file': card({
    ...inFolder,
    kind: 'write_file',
    subject: `${folder}/orders.csv`,
    detail: Array.from({ length: 20_000 }, (_, at) => `${at + 1},Sourdough,2,paid`).join('\n'),
  }),
  'protected-file': card({
    kind: 'read_file',
    agent_id: 'agent-noa',
    agent_name: 'נועה',
    subject: '/home/dana/.ssh/id_ed25519',
    protected: 'sensitive',
    allow_bypass: false,
  }),
  link: card({
    kind: 'read_file',
    subject: '/home/dana/Downloads/menu.txt',
    real_place: '/home/dana/Bakery/Salaries/2026.csv',
  }),
  'other-computer': card({
    kind: 'write_file',
    subject: '\\\\bakery-server\\Orders\\מחירים\\prices.csv',
    server: 'bakery-server',
    note_keys: ['perm_may_replace_note'],
    detail: 'item,price\nSourdough,26\n',
    allow_bypass: false,
  }),
  'new-server': card({
    kind: 'mcp_call',
    subject: 'orders → add_order',
    note_keys: ['perm_mcp_call_note', 'perm_mcp_start_note'],
    starts: 'npx -y @bakery/orders --folder /home/dana/Bakery\nORDERS_API_KEY=[hidden]',
    detail: '{\n "item": "Rye",\n "count": 2\n}',
  }),
  'other-program': card({
    kind: 'agent_run',
    subject: 'Claude · full\n(/home/dana/Bakery/Reports)',
    detail:
      'Read the sales of the last twelve months and write one page on what sold better than a year ago.',
    note_keys: ['perm_agent_run_note', 'perm_agent_run_full_note'],
    run: {
      program: 'claude',
      program_name: 'Claude',
      access: 'full',
      folder: '/home/dana/Bakery/Reports',
      folder_name: 'Reports',
      more_folders: 1,
      folders: ['/home/dana/Bakery/Sales'],
      purpose: 'in order to prepare the yearly report.',
    },
  }),
  screenshot: card({ kind: 'screenshot', subject: '' }),
};
