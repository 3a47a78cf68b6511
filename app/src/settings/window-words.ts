/** Keys of the window's words that the main process uses too. The build gives the main process only these words. */
import type windowEnglish from '../renderer/words/window/en.json';
import { WARNINGS, type Warning } from '../shared/approval-notes.ts';
import { ACTION_KINDS, type ShownKind } from '../shared/action-kinds.ts';

const others = [
  'agent',
  'copy',
  'diagnostics',
  'err_disk_full',
  'perm_allow_once',
  'perm_changed_since',
  'perm_deny',
  'perm_unsaved_more_note',
  'perm_unsaved_note',
  'perm_unsaved_note_one',
  'permissions_title',
  'share_copy',
  'updates_ready',
] as const satisfies (keyof typeof windowEnglish)[];

export type WindowWord = (typeof others)[number] | Warning | `perm_kind_${ShownKind}`;
export const windowWords: string[] = [
  ...others,
  ...WARNINGS,
  ...Object.keys(ACTION_KINDS).map((kind) => `perm_kind_${kind}`),
];
