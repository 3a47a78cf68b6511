// One changed file in the pane: its head with the undo button, and its lines once it is unfolded.
import { newest } from '../../../../shared/late-answers.ts';
import type { WorkChange, WorkUndone } from '../../../../shared/records/work.ts';
import { iconButton } from '../../../controls/icon-button.ts';
import { loadingNote } from '../../../controls/load-notes.ts';
import { iconEl } from '../../../look/icons.ts';
import { el } from '../../../shared/element.ts';
import { qv2 } from '../../../shared/qv2.ts';
import { friendlyError } from '../../../words/failure-sentences.ts';
import { localize, nameControl } from '../../../words/bound-texts.ts';
import { inOwnDirection } from '../../../words/isolate.ts';
import { t, type WordKey } from '../../../words/lookup.ts';
import { place } from '../../ground/place/index.ts';
import { sayAside } from '../run/index.ts';
import { fileLines } from './file-lines.ts';
import { secondClickButton } from './second-click-button.ts';
import { answerOf, askOfPlace, refresh, showInFolder } from './place.ts';
import { tellUndone } from './undone-notice.ts';
import { lineCounts, pathInParts, writtenLtr } from './work-words.ts';

export type FileRow = ReturnType<typeof fileRow>;

const questions = new Map<string, WordKey>([
  ['changed_since', 'activity_undo_changed'],
  ['changed_beside', 'work_undo_doubtful'],
  ['needed', 'work_undo_needed'],
]);
const refusals = new Map<string, WordKey>([
  ['backup_gone', 'work_no_before'],
  ['nothing_to_undo', 'undo_refused_nothing_to_undo'],
  ['disk_away', 'restore_refused_disk_away'],
  ['folder_gone', 'restore_refused_folder_gone'],
  ['changed_since', 'undo_refused_changed_since'],
]);
const undoWords = { usual: 'undo', insisting: 'activity_undo_force' } as const;

/** The row of a changed file. A refresh reuses it, so that it stays unfolded and scrolled. */
export function fileRow(file: WorkChange) {
  const name = writtenLtr(el('span', 'wd-name'));
  name.dataset.tip = inOwnDirection(file.path);
  const facts = el('span', 'wd-facts');
  const undo = secondClickButton('ghost tiny-btn wd-undo', undoWords, (force) => undoFile(file, force));
  const fold = iconEl('chevron', 11);
  fold.classList.add('wd-fold');
  const head = el('summary');
  const show = iconButton(
    'folder',
    () => t('show_in_folder'),
    () => showInFolder(file.path),
  );
  head.append(fold, name, facts, show, undo.element);

  const lines = el('div');
  const element = el('details');
  element.dataset.change = file.id;
  element.append(head, lines);
  element.ontoggle = readLines;
  const begin = newest();
  let drawn = '';

  async function readLines() {
    if (!element.open) return;
    if (!drawn) lines.replaceChildren(loadingNote());
    const isWanted = begin();
    const difference = await answerOf(qv2.workDifference(place.agentId, place.conversationId, file.id));
    const next = JSON.stringify(difference);
    const isWriting = lines.querySelector('.wd-remark');
    if (!isWanted() || next === drawn || isWriting) return;
    drawn = next;
    lines.replaceChildren(fileLines(file, difference));
  }

  function paint(now: WorkChange) {
    const isNews = JSON.stringify(now) !== JSON.stringify(file);
    file = now;
    const { status } = file;
    element.className = `wd-file ${status}`;
    name.replaceChildren(pathInParts(file.name));
    facts.replaceChildren(
      status === 'changed' ? '' : el('span', 'wd-status', () => t(`work_${status}`)),
      file.others && othersMark(file.others),
      file.unknown ? lostMark() : '',
      file.binary || file.unknown ? '' : lineCounts(file),
    );
    // the undo button may just be asking about changes by the owner or another program: this question stays
    if (isNews && !file.others) undo.startOver();
    void readLines();
  }
  return { element, paint };
}

/** Warns that the change can't be undone. */
function lostMark() {
  const mark = el('span', 'wd-status others');
  mark.append(iconEl('warning', 12));
  mark.role = 'img';
  return nameControl(mark, () => t('work_no_before'));
}

function othersMark(when: 'since' | 'beside') {
  const key = when === 'since' ? 'work_changed_since' : 'work_maybe_yours';
  const mark = el('span', 'wd-status others', () => t(key));
  return localize(mark, () => t(`${key}_tip`), 'tip');
}

/**
 * Undoes an agent's changes to one file. Returns true if nothing was undone because the owner may have changed the file
 * too: with `force`, the changes are undone all the same.
 */
async function undoFile({ id, path }: WorkChange, force: boolean): Promise<boolean> {
  const answer = await askOfPlace((agentId, conversationId) =>
    qv2.workUndo(agentId, conversationId, id, { force }),
  );
  if (!answer) return false;
  const asks = !answer.ok && !force && questions.get(answer.reason);
  if (answer.ok) tellUndone(path, answer, settleTakenBack);
  if (asks) sayAside(() => t(asks));
  else await settle(answer);
  return Boolean(asks);
}

/**
 * Shows the changes as they are after an undo, or says why nothing was undone. A change that had been undone before,
 * for example in the activity log, counts as undone.
 */
async function settle(answer: WorkUndone) {
  if (answer.ok || answer.reason === 'not_found' || answer.reason === 'already_undone') return refresh();
  const refusal = refusals.get(answer.reason);
  sayAside(() => (refusal ? t(refusal) : friendlyError(answer.detail || answer.reason)));
}

const settleTakenBack = (answer: WorkUndone) =>
  !answer.ok && questions.has(answer.reason) ? sayAside(() => t('err_conflict')) : settle(answer);
