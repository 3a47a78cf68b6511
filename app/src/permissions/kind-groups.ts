// Sets of action kinds for the permission rules, made from the rows in `shared/action-kinds.ts`.
import { kindsIn } from '../shared/action-kinds.ts';

export const CONTENT_KINDS = kindsIn('content');
const NAME_KINDS = kindsIn('names');
export const READ_KINDS = kindsIn('content', 'names');
export const WRITE_KINDS = kindsIn('write');
/** Opening a file counts as writing it: the program may run what is in it. */
export const RISKY_FILE_KINDS = kindsIn('write', 'open');
export const PATH_KINDS = kindsIn('content', 'names', 'write', 'open');
export const FOLDER_KINDS = kindsIn('folder');
export const URL_KINDS = kindsIn('url');
export const TARGET_KINDS = kindsIn('target');
export const WHOLE_KINDS = kindsIn('whole');
export const RUNNING_KINDS = kindsIn('program');
/** Kinds of actions for which the app can't know beforehand which files they will change. */
export const PROGRAM_KINDS = new Set([...kindsIn('program', 'target'), 'control_session']);
export const CONFINED_KINDS = kindsIn('content', 'names', 'write', 'open', 'program');
export const CHANGES_MACHINE = kindsIn('write', 'open', 'change');

/** Groups of action kinds. A deny or ask rule for any kind in `ruledBy` also covers all in `covers`. */
export const FILE_GROUPS = [
  { name: 'read_file', ruledBy: CONTENT_KINDS, covers: kindsIn('content', 'alsoReads') },
  { name: 'write_file', ruledBy: WRITE_KINDS, covers: kindsIn('write', 'alsoWrites') },
  { name: 'list_dir', ruledBy: NAME_KINDS, covers: FOLDER_KINDS },
] as const;
