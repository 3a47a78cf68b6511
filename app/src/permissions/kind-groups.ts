// The kinds of action, by what they mean to the owner's rules.

const group = (...kinds: string[]): ReadonlySet<string> => new Set(kinds);

export const READ_KINDS = group(
  'read_file',
  'list_dir',
  'find_files',
  'read_document',
  'video_probe',
  'search_text',
  'view_page',
);
export const WRITE_KINDS = group('write_file', 'edit_file', 'download_file', 'video_render');
export const PATH_KINDS = group(...READ_KINDS, ...WRITE_KINDS, 'open_path');
export const URL_KINDS = group('open_url', 'download_file');
export const TARGET_KINDS = group('agent_run', 'mcp_call');

/** They start a program in a working folder. */
export const RUNNING_KINDS = group('run_command', 'agent_run');
export const CONFINED_KINDS = group(...PATH_KINDS, ...RUNNING_KINDS);

export const CHANGES_MACHINE = group(
  ...WRITE_KINDS,
  'run_command',
  'clipboard_write',
  'open_path',
  'control_session',
  'mcp_call',
);

/** A rule of the second kind also covers a request of the first, never the reverse. */
export const SAME_AS: ReadonlyMap<string, string> = new Map([
  ['edit_file', 'write_file'],
  ['search_text', 'read_file'],
  ['view_page', 'read_file'],
]);
