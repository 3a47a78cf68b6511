/** Keys of the window's word tables that the main process uses too. The build copies only these. */
import type windowEnglish from '../renderer/words/window/en.json';
import { ACTION_KINDS, type ShownKind } from '../shared/action-kinds.ts';

/** Notes of an approval card that the owner must read before answering, also in the dialog that replaces a card. */
export const APPROVAL_WARNINGS = [
  'perm_background_note',
  'perm_own_network_note',
  'perm_replaces_note',
  'perm_no_undo_note',
] as const satisfies (keyof typeof windowEnglish)[];

const others = [
  ...APPROVAL_WARNINGS,
  'copy',
  'diagnostics',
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

export type WindowWord = (typeof others)[number] | `perm_kind_${ShownKind}`;
export const windowWords: string[] = [
  ...others,
  ...Object.keys(ACTION_KINDS).map((kind) => `perm_kind_${kind}`),
];
