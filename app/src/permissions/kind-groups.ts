// The kinds of action, by what they mean to the owner's rules.

const group = (...kinds: string[]): ReadonlySet<string> => new Set(kinds);

/** They read what is in a file; the other reading kinds see only names. */
export const CONTENT_KINDS = group('read_file', 'read_document', 'video_probe', 'search_text', 'view_page');
const NAME_KINDS = group('list_dir', 'find_files');
export const READ_KINDS = group(...CONTENT_KINDS, ...NAME_KINDS);
export const WRITE_KINDS = group('write_file', 'edit_file', 'download_file', 'video_render');
export const PATH_KINDS = group(...READ_KINDS, ...WRITE_KINDS, 'open_path');
export const URL_KINDS = group('open_url', 'download_file');
export const TARGET_KINDS = group('agent_run', 'mcp_call');

/** They start a program in a working folder. */
export const RUNNING_KINDS = group('run_command', 'agent_run');
/** Nobody tells which files they change. */
export const PROGRAM_KINDS = group(...RUNNING_KINDS, 'mcp_call');
export const CONFINED_KINDS = group(...PATH_KINDS, ...RUNNING_KINDS);

export const CHANGES_MACHINE = group(
  ...WRITE_KINDS,
  'run_command',
  'clipboard_write',
  'open_path',
  'control_session',
  'mcp_call',
);

/**
 * What a rule closes one way is closed every way: one that denies or asks for a kind of `ruledBy` covers all of
 * `covers`. A new kind that gives a file's content away, or writes files, joins here.
 */
export const FILE_GROUPS = [
  { name: 'read_file', ruledBy: CONTENT_KINDS, covers: group(...CONTENT_KINDS, 'edit_file', 'agent_run') },
  { name: 'write_file', ruledBy: WRITE_KINDS, covers: group(...WRITE_KINDS, 'agent_run') },
  { name: 'list_dir', ruledBy: NAME_KINDS, covers: group(...NAME_KINDS, 'search_text') },
] as const;

/** A rule of the second kind also covers a request of the first, never the reverse. All that widens an allow rule. */
export const SAME_AS: ReadonlyMap<string, string> = new Map([
  ['edit_file', 'write_file'],
  ['search_text', 'read_file'],
  ['view_page', 'read_file'],
]);
