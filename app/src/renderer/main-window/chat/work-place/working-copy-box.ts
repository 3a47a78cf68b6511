// Shows the conversation's private copy of its folder: which changes exist only in the copy, and the buttons to bring
// them to the folder and to close the copy.
import { newest } from '../../../../shared/late-answers.ts';
import { MOST_NAMED } from '../../../../shared/records/restore.ts';
import type { BroughtBack, CopyComparison, CopyState } from '../../../../shared/records/work.ts';
import { busyButton } from '../../../controls/busy-button.ts';
import { el } from '../../../shared/element.ts';
import { qv2 } from '../../../shared/qv2.ts';
import { friendlyError } from '../../../words/failure-sentences.ts';
import { adviceText, awayText, elsewhereText, fileNames, inUseText } from '../../../words/file-names.ts';
import { inOwnDirection } from '../../../words/isolate.ts';
import { t, tf } from '../../../words/lookup.ts';
import { place } from '../../ground/place/index.ts';
import { sayAside } from '../run/index.ts';
import { secondClickButton } from './second-click-button.ts';
import { askOfPlace, refresh, refusalWords } from './place.ts';
import { writtenLtr } from './work-words.ts';

export type CopyBox = ReturnType<typeof copyBox>;

/** The box for the conversation's private copy of its folder. The copy can be closed even if its files are gone. */
export function copyBox(folder: string) {
  /** Files that changed in both copy and folder, and that the owner wants from the copy. */
  const ticked = new Set<string>();
  const facts = el('div', 'wd-copy-facts');
  const bring = busyButton(
    'primary hidden',
    () => t('work_copy_bring'),
    () => bringBack(ticked),
  );
  const close = secondClickButton(
    '',
    { usual: 'work_copy_close', insisting: 'work_copy_close_sure' },
    closeCopy,
  );
  const buttons = el('div', 'wd-copy-buttons');
  buttons.append(bring, close.element);
  const element = el('section', 'wd-copy');
  element.append(
    el('h3', '', () => tf('work_in_copy', { folder: inOwnDirection(folder) })),
    facts,
    buttons,
  );
  const begin = newest();
  let drawn = '';

  async function paint() {
    const isWanted = begin();
    const state = await qv2
      .workCopyState(place.agentId, place.conversationId)
      .catch((failure: Error) => ({ error: failure.message }));
    if (!isWanted() || !state || JSON.stringify(state) === drawn) return;
    drawn = JSON.stringify(state);
    close.startOver(); // a first click on "close" was about the earlier state: it no longer counts
    bring.classList.toggle('hidden', 'error' in state || !hasWork(state));
    if ('error' in state) return facts.replaceChildren(el('p', 'failure', () => refusalWords(state.error)));
    for (const path of ticked) if (!state.both.includes(path)) ticked.delete(path);
    facts.replaceChildren(...factsOf(state, ticked));
  }
  return { element, paint };
}

const hasWork = ({ bring, remove, both, away }: CopyComparison) =>
  bring.length + remove.length + both.length + away.length > 0;

function factsOf(state: CopyState, ticked: Set<string>): HTMLElement[] {
  const { bring, remove, both, away, other, left_out } = state;
  const n = bring.length + remove.length;
  const facts: HTMLElement[] = [];
  if (n) facts.push(el('p', '', () => (n === 1 ? t('work_copy_ready_one') : tf('work_copy_ready', { n }))));
  else if (!hasWork(state) && !other.length && !left_out)
    facts.push(el('p', '', () => t('work_copy_nothing')));
  if (both.length) {
    facts.push(
      el('p', 'wd-warning', () => t('work_copy_both')),
      ...both.map((path) => tickBox(path, ticked)),
    );
  }
  if (away.length) facts.push(el('p', 'wd-warning', () => awayText(away)));
  if (other.length) {
    facts.push(
      el('p', 'wd-warning', () => tf('work_copy_other', { files: other.map(inOwnDirection).join(', ') })),
    );
  }
  // a program that looked for these files in the copy may have taken them for deleted, and changed others accordingly
  const warns = hasWork(state) ? 'wd-warning' : '';
  if (left_out) facts.push(el('p', warns, () => tf('work_copy_left_out', { files: fileNames(left_out) })));
  return facts;
}

function tickBox(path: string, ticked: Set<string>) {
  const tick = Object.assign(el('input'), { type: 'checkbox', checked: ticked.has(path) });
  tick.onchange = () => (tick.checked ? ticked.add(path) : ticked.delete(path));
  const label = el('label');
  label.append(tick, writtenLtr(el('span', '', path)));
  return label;
}

async function bringBack(ticked: Set<string>) {
  const brought = await askOfPlace((agentId, conversationId) =>
    qv2.workCopyBring(agentId, conversationId, [...ticked]),
  );
  if (!brought) return;
  sayAside(() => broughtWords(brought));
  await refresh();
}

function broughtWords({ done, failed: [failed], both, away, open_in_copy, open_anew }: BroughtBack) {
  const n = done.length;
  const result = n === 1 ? t('work_copy_brought_one') : tf('work_copy_brought', { n });
  const stillOpen =
    open_in_copy &&
    tf('work_copy_still_open', {
      programs: inOwnDirection(open_in_copy.programs.join(', ')),
      files: fileNames(open_in_copy),
    });
  const changed_together =
    n && both.length ? { names: both.slice(0, MOST_NAMED), count: both.length } : undefined;
  const words = [failed ? notBroughtWords(failed) : result, awayText(away), stillOpen];
  return [...words, adviceText({ open_anew, changed_together })].filter(Boolean).join('\n');
}

/** The sentence for a file that couldn't be brought to the folder. `failed` is a path, ": " and the reason. */
function notBroughtWords(failed: string) {
  const [path = '', ...reason] = failed.split(': ');
  return `${inOwnDirection(path)}: ${friendlyError(reason.join(': '))}`;
}

/**
 * Closes the copy. True if the copy still contains work, which only `discard` throws away. If programs have files of it
 * open, the owner has to close these first.
 */
async function closeCopy(discard: boolean): Promise<boolean> {
  const closed = await askOfPlace((agentId, conversationId) =>
    qv2.workCopyClose(agentId, conversationId, { discard }),
  );
  if (closed?.ok) await refresh();
  if (!closed) return false;
  if ('in_use' in closed) sayAside(() => inUseText(closed.in_use));
  else if (closed.changed_elsewhere) sayAside(() => elsewhereText(closed.changed_elsewhere));
  return !closed.ok && closed.reason === 'not_brought';
}
