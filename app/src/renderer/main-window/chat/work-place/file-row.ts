// One changed file in the pane: its head with the undo button, and its lines once it is unfolded.
import { newest } from '../../../../shared/late-answers.ts';
import type { WorkChange, WorkUndone } from '../../../../shared/records/work.ts';
import { iconButton } from '../../../controls/icon-button.ts';
import { loadingNote } from '../../../controls/load-notes.ts';
import { iconEl } from '../../../look/icons.ts';
import { el } from '../../../shared/element.ts';
import { qv2 } from '../../../shared/qv2.ts';
import { friendlyError } from '../../../words/failure-sentences.ts';
import { adviceText } from '../../../words/file-names.ts';
import { localize, nameControl } from '../../../words/bound-texts.ts';
import { inOwnDirection, isolate } from '../../../words/isolate.ts';
import { t, tf, type WordKey } from '../../../words/lookup.ts';
import { hideNotice, showPassingNotice } from '../../ground/layout/index.ts';
import { isOpen, openPlaceKeys, place } from '../../ground/place/index.ts';
import { sayAside } from '../run/index.ts';
import { fileLines } from './file-lines.ts';
import { secondClickButton } from './second-click-button.ts';
import { answerOf, askOfPlace, refresh, showInFolder } from './place.ts';
import { lineCounts, writtenLtr } from './work-words.ts';

export type FileRow = ReturnType<typeof fileRow>;
type Undone = Extract<WorkUndone, { ok: true }>;

const questions = new Map<string, WordKey>([
  ['changed_since', 'activity_undo_changed'],
  ['changed_beside', 'work_undo_doubtful'],
  ['needed', 'work_undo_needed'],
]);
const refusals = new Map<string, WordKey>([
  ['backup_gone', 'work_no_before'],
  ['nothing_to_undo', 'undo_refused_nothing_to_undo'],
  ['disk_away', 'restore_refused_disk_away'],
  ['changed_since', 'undo_refused_changed_since'],
]);
/** The id of the notice that is shown after an undo. */
const UNDONE = 'change-undone';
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
    name.replaceChildren(el('bdi', '', file.name));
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

const nameIn = (path: string) => path.split(/[\\/]/).at(-1);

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
  if (answer.ok && adviceAfter(path, answer)) sayAside(() => adviceAfter(path, answer));
  if (answer.ok && answer.undo_id) offerToTakeBack(answer.undo_id, path);
  if (asks) sayAside(() => t(asks));
  else await settle(answer);
  return Boolean(asks);
}

/** What the owner has to know, do or check after an undo; usually empty. */
function adviceAfter(path: string, undone: Undone): string {
  const { saved_path, moved_back } = undone;
  const isElsewhere = moved_back || nameIn(saved_path) !== nameIn(path);
  return [isElsewhere ? tf('saved_to', { path: inOwnDirection(saved_path) }) : '', adviceText(undone)]
    .filter(Boolean)
    .join('\n');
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

/** Offers for a moment to take an undo back. The activity log goes on offering it. With `question`, asks once more. */
function offerToTakeBack(undoId: string, path: string, question?: WordKey) {
  const { agentId, conversationId } = openPlaceKeys();
  showPassingNotice(UNDONE, {
    title: () => `${t('activity_undone')} · ${isolate(nameIn(path) ?? '')}`,
    body: () => (question ? t(question) : inOwnDirection(path)),
    tone: 'info',
    compact: !question,
    isHere: () => isOpen(agentId, conversationId),
    actionLabel: () => t(question ? 'activity_undo_force' : 'undo'),
    action: async () => {
      const answer = await askOfPlace((agent, conversation) =>
        qv2.workUndoBack(agent, conversation, undoId, { force: question !== undefined }),
      );
      hideNotice(UNDONE);
      if (!answer) return;
      if (answer.ok && adviceText(answer)) sayAside(() => adviceText(answer));
      if (answer.ok || !questions.has(answer.reason)) return settle(answer);
      if (answer.reason !== 'needed' || question) return sayAside(() => t('err_conflict'));
      offerToTakeBack(undoId, path, 'work_undo_needed');
    },
  });
}
