/**
 * Every kind of action that agents may request on this computer, in the order in which the platform gets the list. To
 * add one, add a row. The compiler then asks for the rest: its code in `local-actions/kinds.ts`, its words `perm_kind_…`
 * and `step_…` in the window's table, and an example on the practice platform.
 *
 * The rules follow from the row's groups. Only the choices for "always allow" are made in `rememberOptions` of
 * `permissions/remember-offers.ts`: a kind that is neither about a file nor in the group `whole` has none until it is
 * added there.
 */
import type windowEnglish from '../renderer/words/window/en.json';

/** Properties of a kind that the owner's rules depend on. */
type Group =
  | 'content' // reads what is in a file
  | 'names' // sees only names of files
  | 'folder' // its path is the folder itself
  | 'write' // writes files
  | 'alsoReads' // does something else, but may show or use what is in files, so what forbids reading forbids it too
  | 'alsoWrites' // does something else, but may write files, so what forbids writing forbids it too
  | 'open' // opens a file or folder
  | 'url' // names an address
  | 'target' // names another program, and what that may do
  | 'program' // starts a program in a working folder
  | 'work' // follows or stops such a program
  | 'change' // changes something on the computer beside files
  | 'whole'; // no path or address, so "always" covers the whole kind

interface KindFacts {
  icon: string;
  groups: readonly Group[];
  /** Always allowed, for this reason. */
  neverAsked?: string;
  /** Rules for that kind apply to this one too, but not the reverse: an agent that may read a file may also search it. */
  coveredBy?: 'read_file' | 'write_file';
  /** Its subject is a sentence; that of all others is a path, a command or an address. */
  isProse?: true;
  /** The caption of the `detail` on its card. */
  detail?: keyof typeof windowEnglish;
}

const partOfCommand = 'part of a command that was already allowed';
const partOfJob = 'part of AI work that was already allowed';

export const ACTION_KINDS = {
  notify: {
    icon: 'bell',
    groups: [],
    neverAsked: 'notifications never need approval',
    isProse: true,
  },
  screenshot: { icon: 'camera', groups: ['whole'] },
  read_file: { icon: 'file', groups: ['content'] },
  list_dir: { icon: 'file', groups: ['names', 'folder'] },
  open_url: { icon: 'globe', groups: ['url'] },
  open_path: { icon: 'file', groups: ['open'] },
  run_command: { icon: 'bolt', groups: ['program', 'change'] },
  write_file: { icon: 'file', groups: ['write'], detail: 'perm_detail_content' },
  download_file: { icon: 'arrowIn', groups: ['write', 'url'] },
  clipboard_read: { icon: 'file', groups: ['whole'] },
  clipboard_write: { icon: 'file', groups: ['whole', 'change'], isProse: true },
  find_files: { icon: 'file', groups: ['names', 'folder'] },
  read_document: { icon: 'file', groups: ['content'] },
  edit_file: { icon: 'edit', groups: ['write', 'alsoReads'], coveredBy: 'write_file' },
  search_text: { icon: 'search', groups: ['content', 'folder'], coveredBy: 'read_file' },
  command_output: { icon: 'bolt', groups: ['work'], neverAsked: partOfCommand },
  command_stop: { icon: 'stop', groups: ['work'], neverAsked: partOfCommand },
  view_page: { icon: 'display', groups: ['content'], coveredBy: 'read_file' },
  video_probe: { icon: 'bolt', groups: ['content'] },
  video_render: { icon: 'bolt', groups: ['write'], detail: 'perm_detail_sources' },
  agents_list: {
    icon: 'bolt',
    groups: [],
    neverAsked: 'listing the AI programs on this computer reads only their names',
  },
  agent_run: {
    icon: 'bolt',
    groups: ['program', 'target', 'alsoReads', 'alsoWrites'],
    isProse: true,
    detail: 'perm_detail_task',
  },
  agent_output: { icon: 'bolt', groups: ['work'], neverAsked: partOfJob },
  agent_stop: { icon: 'bolt', groups: ['work'], neverAsked: partOfJob },
  agent_signin: {
    icon: 'bolt',
    groups: [],
    neverAsked: 'opens the sign-in window of an AI program; the owner decides there',
  },
  mcp_call: { icon: 'bolt', groups: ['target', 'change'], detail: 'perm_detail_arguments' },
  control_session: { icon: 'display', groups: ['change'], isProse: true },
  control_step: { icon: 'display', groups: [] },
  control_end: { icon: 'stop', groups: [], isProse: true },
} as const satisfies Record<string, KindFacts>;

export type ActionKind = keyof typeof ACTION_KINDS;
/** The kinds that are shown to the owner: all but the single steps of a control session. */
export type ShownKind = Exclude<ActionKind, 'control_step'>;

/** False for a kind of another version, which rules and the activity log may name. */
export const isActionKind = (kind: string): kind is ActionKind => Object.hasOwn(ACTION_KINDS, kind);

export const factsOf = (kind: string): KindFacts | undefined =>
  isActionKind(kind) ? ACTION_KINDS[kind] : undefined;

export function kindsIn(...groups: Group[]): ReadonlySet<string> {
  const rows = Object.entries<KindFacts>(ACTION_KINDS);
  return new Set(
    rows.flatMap(([kind, row]) => (row.groups.some((one) => groups.includes(one)) ? [kind] : [])),
  );
}
