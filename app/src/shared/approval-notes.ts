// The sentences that an approval card can add to an agent's request.
import type windowEnglish from '../renderer/words/window/en.json';
import type { Protection } from './records/permission.ts';

/**
 * All notes with their icons. To add a note, add a row; the compiler then asks for its text in the window's words. An
 * icon marks a warning, which the owner must read before answering. Warnings also appear in the system's dialog, which
 * asks the owner if no window can show the card.
 */
const NOTES = {
  perm_protected_note: 'lock',
  perm_logins_note: 'lock',
  perm_commands_note: 'lock',
  perm_protected_run_note: '',
  perm_background_note: 'clock',
  perm_own_network_note: 'warning',
  perm_replaces_note: 'warning',
  perm_may_replace_note: 'warning',
  perm_no_undo_note: 'warning',
  perm_session_note: '',
  perm_mcp_call_note: '',
  perm_mcp_start_note: 'warning',
  perm_agent_run_note: '',
  perm_agent_run_full_note: 'warning',
  perm_agent_run_upload_note: '',
  perm_agent_run_closed_note: 'lock',
  perm_video_render_note: '',
  perm_video_audio_leaves_note: '',
  perm_video_upload_note: '',
  perm_document_leaves_note: '',
  perm_document_image_note: '',
} as const satisfies Partial<Record<keyof typeof windowEnglish, 'lock' | 'clock' | 'warning' | ''>>;

export type ApprovalNote = keyof typeof NOTES;
export type Warning = {
  [Note in ApprovalNote]: (typeof NOTES)[Note] extends '' ? never : Note;
}[ApprovalNote];

export const isWarning = (note: ApprovalNote): note is Warning => NOTES[note] !== '';
export const warningIcon = (note: Warning) => NOTES[note];
export const WARNINGS = (Object.keys(NOTES) as ApprovalNote[]).filter(isWarning);

/** A list of notes, some on a condition: `notes('perm_mcp_call_note', isNew && 'perm_mcp_start_note')`. */
export const notes = (...all: (ApprovalNote | false)[]): ApprovalNote[] =>
  all.filter((note) => note !== false);

const ofProtection = {
  app_data: 'perm_protected_note',
  sensitive: 'perm_protected_note',
  logins: 'perm_logins_note',
  commands: 'perm_commands_note',
} as const;

interface Noted {
  kind: string;
  protected?: Protection | '';
  protected_run?: boolean;
  note_keys?: ApprovalNote[];
}

/** All notes of a request, in the order in which they are shown. */
export function notesOf(view: Noted): ApprovalNote[] {
  return notes(
    view.protected ? ofProtection[view.protected] : false,
    view.protected_run === true && 'perm_protected_run_note',
    ...(view.note_keys ?? []),
    view.kind === 'control_session' && 'perm_session_note',
  );
}
