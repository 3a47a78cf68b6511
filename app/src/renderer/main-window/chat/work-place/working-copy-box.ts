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
import { localize } from '../../../words/bound-texts.ts';
import { inOwnDirection } from '../../../words/isolate.ts';
import { t, tf } from '../../../words/lookup.ts';
import { readyText } from '../../../words/working-copy.ts';
import { showNotice } from '../../ground/layout/index.ts';
import { isOpen, openPlaceKeys, place } from '../../ground/place/index.ts';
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
  /** What the last click on "bring" has done. It stays, as the owner may have something to do or to check. */
  const result = el('p', 'wd-result');
  result.role = 'status';
  const bring = busyButton(
    'primary hidden',
    () => t('work_copy_bring'),
    () => bringBack(ticked, result),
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
    result,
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
  if (n) facts.push(el('p', '', () => readyText(n)));
  else if (!hasWork(state) && !other.length && !left_out)
    facts.push(el('p', '', () => t('work_copy_nothing')));
  if (both.length) {
    facts.push(
      el('p', 'wd-warning', () => t('work_copy_both')),
      ...both.map((path) => tickBox(path, ticked, () => otherwise(path, state))),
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

/** What has happened to the file in one of the two places, if it wasn't just changed there. */
function otherwise(path: string, { deleted }: CopyState): string {
  if (deleted?.inCopy.includes(path)) return t('work_copy_deleted');
  return deleted?.inFolder.includes(path) ? t('work_copy_deleted_here') : '';
}

function tickBox(path: string, ticked: Set<string>, mark: () => string) {
  const tick = Object.assign(el('input'), { type: 'checkbox', checked: ticked.has(path) });
  tick.onchange = () => (tick.checked ? ticked.add(path) : ticked.delete(path));
  const label = el('label');
  const text = el('span');
  text.append(writtenLtr(el('span', '', path)), ' ', mark() && el('span', 'wd-status', mark));
  label.append(tick, text);
  return label;
}

async function bringBack(ticked: Set<string>, result: HTMLElement) {
  const brought = await askOfPlace((agentId, conversationId) =>
    qv2.workCopyBring(agentId, conversationId, [...ticked]),
  );
  if (!brought) return;
  localize(result, () => broughtText(brought));
  await refresh();
}

function broughtText(brought: BroughtBack): string {
  const { done, removed_files, in_use, failed, both, away, to_make_again, open_in_copy, open_anew } = brought;
  const n = done.length;
  const changed_together =
    n && both.length ? { names: both.slice(0, MOST_NAMED), count: both.length } : undefined;
  return [
    n === 1 ? t('work_copy_brought_one') : tf('work_copy_brought', { n }),
    removed_files && tf('work_copy_removed', { files: fileNames(removed_files) }),
    in_use && inUseText(in_use),
    ...notBroughtLines(failed),
    awayText(away),
    to_make_again && tf('work_copy_make_again', { files: fileNames(to_make_again) }),
    open_in_copy &&
      tf('work_copy_still_open', {
        programs: inOwnDirection(open_in_copy.programs.join(', ')),
        files: fileNames(open_in_copy),
      }),
    adviceText({ open_anew, changed_together }),
  ]
    .filter(Boolean)
    .join('\n');
}

/** A line for each reason why files couldn't be brought to the folder. `failed` has a path, ": " and the reason. */
function notBroughtLines(failed: string[]): string[] {
  const paths = new Map<string, string[]>();
  for (const failure of failed) {
    const [path = '', ...reason] = failure.split(': ');
    const sentence = friendlyError(reason.join(': '));
    paths.set(sentence, [...(paths.get(sentence) ?? []), path]);
  }
  return [...paths].map(
    ([sentence, all]) => `${fileNames({ names: all.slice(0, MOST_NAMED), count: all.length })}: ${sentence}`,
  );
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
  else if (closed.changed_elsewhere) {
    const advice = () => elsewhereText(closed.changed_elsewhere);
    if (closed.ok) tellClosed(advice);
    else sayAside(advice);
  }
  return !closed.ok && closed.reason === 'not_brought';
}

/** Stays until the owner closes it: they may have to restore files. */
function tellClosed(body: () => string) {
  const { agentId, conversationId } = openPlaceKeys();
  const isHere = () => isOpen(agentId, conversationId);
  showNotice(['copy-closed', agentId, conversationId].join(' '), {
    body,
    tone: 'info',
    closable: true,
    isHere,
  });
}
