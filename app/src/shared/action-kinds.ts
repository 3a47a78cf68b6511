/**
 * Every kind of action that agents may request on this computer, in the order in which the platform gets the list. To
 * add a kind, add a row. The compiler then asks for the rest: its code in `local-actions/kinds.ts`, its words
 * `perm_kind_…` and `step_…` in the window's table, and an example on the practice platform.
 *
 * The groups of the row decide how the permission rules apply. If the kind is neither about a file nor in the group
 * `whole`, also add its choices for "always allow" to `rememberOptions` in `permissions/remember-offers.ts`.
 */
import type windowEnglish from '../renderer/words/window/en.json';

/** Properties of a kind of action that decide how the owner's permission rules apply to it. */
type Group =
  | 'content' // reads the content of a file
  | 'names' // shows only the names of files
  | 'folder' // the path of the action is a folder, not a file in it
  | 'write' // writes files
  // may also show or use the content of files, so a rule against reading forbids it too
  | 'alsoReads'
  | 'alsoWrites' // may also write files, so a rule against writing forbids it too
  | 'open' // opens a file or folder
  | 'url' // names a web address
  | 'target' // names another program and what that program may do
  | 'program' // starts a program in a working folder
  | 'work' // follows or stops a program that was started before
  | 'change' // changes something on the computer other than files
  | 'whole'; // has no path or address, so "always allow" covers the whole kind

interface KindFacts {
  icon: string;
  groups: readonly Group[];
  /** The reason why the owner is never asked about this kind. */
  neverAsked?: string;
  /** Rules for the named kind also apply to this one: an agent that may read a file may also search it. */
  coveredBy?: 'read_file' | 'write_file';
  /** The subject of the action is a sentence, not a path, command or address. */
  isProse?: true;
  /** The key of the caption above the `detail` on the action's approval card. */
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
/** The kinds that the owner sees: all except the single steps by which an agent controls a browser or the computer. */
export type ShownKind = Exclude<ActionKind, 'control_step'>;

/** Whether this version of the app knows the kind. Rules and the activity log may name kinds of other versions. */
export const isActionKind = (kind: string): kind is ActionKind => Object.hasOwn(ACTION_KINDS, kind);

export const factsOf = (kind: string): KindFacts | undefined =>
  isActionKind(kind) ? ACTION_KINDS[kind] : undefined;

export function kindsIn(...groups: Group[]): ReadonlySet<string> {
  const rows = Object.entries<KindFacts>(ACTION_KINDS);
  return new Set(
    rows.flatMap(([kind, row]) => (row.groups.some((one) => groups.includes(one)) ? [kind] : [])),
  );
}
