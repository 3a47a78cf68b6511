// What the owner should know before answering: the risks of a command, and the notes of the request.
import { isWarning, warningIcon, type ApprovalNote } from '../../shared/approval-notes.ts';
import type { ApprovalView } from '../../shared/records/approval.ts';
import type { Finding } from '../../shared/records/permission.ts';
import { iconEl } from '../look/icons.ts';
import { el } from '../shared/element.ts';
import { fileNames } from '../words/file-names.ts';
import { t, tf } from '../words/lookup.ts';
import { codeNodes } from './text-blocks.ts';

/** Lists the risks found in a command, if any. A single dangerous one turns the whole block red. */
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

export function noteLines(notes: ApprovalNote[]): HTMLElement | undefined {
  if (!notes.length) return undefined;
  const list = el('ul', 'ask-notes');
  for (const note of notes) {
    const words = el('span', '', () => t(note));
    if (isWarning(note)) list.appendChild(el('li', 'caution')).append(iconEl(warningIcon(note), 15), words);
    else list.appendChild(el('li', 'ask-note')).append(words);
  }
  return list;
}
