// What the owner should know before answering: what a command may do, and the notes of the request.
import type { ApprovalView } from '../../shared/records/approval.ts';
import type { Finding } from '../../shared/records/permission.ts';
import { iconEl } from '../look/icons.ts';
import { el } from '../shared/element.ts';
import { fileNames } from '../words/file-names.ts';
import { t, tf } from '../words/lookup.ts';
import { codeNodes } from './text-blocks.ts';
import { wordIfAny } from './wording.ts';

/** The notes that change what the answer means, with their icons. */
const WARNINGS: Partial<Record<string, string>> = {
  perm_protected_note: 'lock',
  perm_agent_run_closed_note: 'lock',
  perm_no_undo_note: 'warning',
  perm_replaces_note: 'warning',
  perm_background_note: 'clock',
};

export const isWarning = (noteKey: string) => noteKey in WARNINGS;

/** Every finding; one danger among them makes the whole block red. */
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

/** The keys of a card's notes, in their order. */
export function noteKeys(view: ApprovalView): string[] {
  return [
    ...(view.protected ? ['perm_protected_note'] : []),
    ...(view.protected_run ? ['perm_protected_run_note'] : []),
    ...(view.note_keys ?? []),
    ...(view.kind === 'control_session' ? ['perm_session_note'] : []),
  ];
}

/** What the command could destroy for good. It is never folded away. */
export function uncoveredNote({ uncovered }: ApprovalView): HTMLElement | undefined {
  if (!uncovered) return undefined;
  const list = el('ul', 'ask-notes');
  const words = el('span', '', () =>
    uncovered.count ? tf('perm_unsaved_note', { files: fileNames(uncovered) }) : t('perm_unsaved_more_note'),
  );
  list.appendChild(el('li', 'caution')).append(iconEl('warning', 15), words);
  return list;
}

export function noteLines(keys: string[]): HTMLElement | undefined {
  if (!keys.length) return undefined;
  const list = el('ul', 'ask-notes');
  for (const key of keys) {
    const words = el('span', '', () => wordIfAny(key) || key);
    const icon = WARNINGS[key];
    if (icon) list.appendChild(el('li', 'caution')).append(iconEl(icon, 15), words);
    else list.appendChild(el('li', 'ask-note')).append(words);
  }
  return list;
}
