// What the owner should know before answering: the risks of a command, and the notes of the request.
import type { ApprovalView } from '../../shared/records/approval.ts';
import type { Finding } from '../../shared/records/permission.ts';
import { iconEl } from '../look/icons.ts';
import { el } from '../shared/element.ts';
import { fileNames } from '../words/file-names.ts';
import { t, tf } from '../words/lookup.ts';
import { codeNodes } from './text-blocks.ts';
import { wordIfAny } from './wording.ts';

/** Icons of the notes that warn. All other notes are plain text. */
const WARNING_ICONS: Partial<Record<string, string>> = {
  perm_protected_note: 'lock',
  perm_logins_note: 'lock',
  perm_commands_note: 'lock',
  perm_mcp_start_note: 'warning',
  perm_agent_run_full_note: 'warning',
  perm_agent_run_closed_note: 'lock',
  perm_own_network_note: 'warning',
  perm_no_undo_note: 'warning',
  perm_replaces_note: 'warning',
  perm_may_replace_note: 'warning',
  perm_background_note: 'clock',
};

/** Lists all risks found in a command. A single dangerous one turns the whole block red. */
export function riskLines(findings: Finding[] = []): HTMLElement | undefined {
  if (!findings.length) return undefined;
  const list = el('ul', 'ask-risks');
  for (const { id, severity, in: script } of findings) {
    const words = el('span');
    words.append(el('span', '', () => t(`risk_${id}`)));
    if (script) {
      const name = el('code');
      name.dir = 'ltr';
      name.append(...codeNodes(script));
      words.append(' — ', name);
    }
    list.appendChild(el('li', severity)).append(iconEl('warning', 15), words);
  }
  return list;
}

const protectionNotes = {
  app_data: 'perm_protected_note',
  sensitive: 'perm_protected_note',
  logins: 'perm_logins_note',
  commands: 'perm_commands_note',
} as const;

/** The word keys of a card's notes, in the order shown. */
export function noteKeys(view: ApprovalView): string[] {
  return [
    ...(view.protected ? [protectionNotes[view.protected]] : []),
    ...(view.protected_run ? ['perm_protected_run_note'] : []),
    ...(view.note_keys ?? []),
    ...(view.kind === 'control_session' ? ['perm_session_note'] : []),
  ];
}

/** Warns of files that the command could destroy and that no restore point covers. */
export function uncoveredNote({ uncovered }: ApprovalView): HTMLElement | undefined {
  if (!uncovered) return undefined;
  const list = el('ul', 'ask-notes');
  const words = el('span', '', () => {
    if (!uncovered.count) return t('perm_unsaved_more_note');
    const key = uncovered.count === 1 ? 'perm_unsaved_note_one' : 'perm_unsaved_note';
    return tf(key, { files: fileNames(uncovered) });
  });
  list.appendChild(el('li', 'caution')).append(iconEl('warning', 15), words);
  return list;
}

export function noteLines(keys: string[]): HTMLElement | undefined {
  if (!keys.length) return undefined;
  const list = el('ul', 'ask-notes');
  for (const key of keys) {
    const words = el('span', '', () => wordIfAny(key) || key);
    const icon = WARNING_ICONS[key];
    if (icon) list.appendChild(el('li', 'caution')).append(iconEl(icon, 15), words);
    else list.appendChild(el('li', 'ask-note')).append(words);
  }
  return list;
}
