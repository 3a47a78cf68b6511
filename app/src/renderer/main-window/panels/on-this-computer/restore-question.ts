// The dialog before a restore: every file that would change, with a choice for each. Files that only agents have changed
// are selected already. No rule can tell whether one of them holds something that is nowhere else.
import {
  MOST_NAMED,
  type ConfirmedFile,
  type PlannedFile,
  type RestorePreview,
  type RestoreRefusal,
  type RunningCommand,
} from '../../../../shared/records/restore.ts';
import { withUnseenSpelled } from '../../../../shared/unseen-marks.ts';
import { confirmDialog } from '../../../controls/dialogs.ts';
import { oneWrite } from '../../../controls/one-write.ts';
import { literal } from '../../../controls/panel-parts.ts';
import { button, el } from '../../../shared/element.ts';
import { qv2 } from '../../../shared/qv2.ts';
import { awayText, elsewhereText } from '../../../words/file-names.ts';
import { inOwnDirection } from '../../../words/isolate.ts';
import { t, tf, type WordKey } from '../../../words/lookup.ts';
import { messageTime } from '../../../words/relative-time.ts';
import { stillRunningText } from '../../../words/running-commands.ts';
import { lostText } from './restore-words.ts';

/** The word beside a file that was added or deleted; a changed file has none. The key is what the restore would do. */
const OWNERS_ACT = { recreate: 'work_deleted', remove: 'work_added', replace: '' } as const;
const FILES_IN_A_GROUP = 100;

/** Returns what the restore would do if the files `kept` stay as they are. */
type PreviewWith = (kept: string[]) => Promise<RestorePreview | RestoreRefusal>;

/** The dialog's list, and the box of each file in it. */
interface Choice {
  lists: HTMLElement;
  ticks: Map<PlannedFile, HTMLInputElement>;
}

/**
 * Asks which files to restore. Undefined if the owner cancels. Asks again if the choice would destroy the only copy of
 * something: an agent has moved a letter, and the owner has deselected its old place but not its new one.
 */
export async function askBeforeRestore(
  preview: RestorePreview,
  previewWith: PreviewWith,
): Promise<ConfirmedFile[] | undefined> {
  const files = await ask(preview);
  return files && askAgain(preview, files, previewWith);
}

async function askAgain(
  shown: RestorePreview,
  files: ConfirmedFile[],
  previewWith: PreviewWith,
): Promise<ConfirmedFile[] | undefined> {
  const chosen = new Set(files.flatMap(({ rel, keep }) => (keep ? [] : rel)));
  const kept = shown.files.flatMap(({ rel, yours }) => (yours || chosen.has(rel) ? [] : rel));
  const next = kept.length ? await previewWith(kept) : undefined;
  const known = new Set(shown.files.flatMap(({ rel, yours }) => (yours ? rel : [])));
  if (!next?.ok) return files; // if it is refused, so is the restore
  const needed = next.files.filter(({ rel, yours }) => yours && !known.has(rel) && chosen.has(rel));
  if (!needed.length) return files;
  for (const { rel } of needed) chosen.delete(rel);
  const again = await ask(next, chosen);
  return again && askAgain(next, again, previewWith);
}

/** `chosen`: the files that are selected at first; by default those that only agents have changed. */
async function ask(preview: RestorePreview, chosen?: Set<string>): Promise<ConfirmedFile[] | undefined> {
  const { folder, at, files } = preview;
  const agents = files.filter(({ yours }) => !yours);
  const lists = el('div', 'restore-lists');
  lists.tabIndex = 0;
  const ticks = new Map(
    files.map((file) => {
      const checked = chosen ? chosen.has(file.rel) : !file.yours;
      return [file, Object.assign(el('input'), { type: 'checkbox', checked })];
    }),
  );
  const choice = { lists, ticks };
  // stands first, as the owner may agree without scrolling to the end
  if (preview.at_work) lists.append(el('p', 'restore-lost', () => t('restore_at_work')));
  if (preview.commands) lists.append(runningNote(preview.commands));
  const { lost } = preview;
  // the result names more of them
  const some = lost && { ...lost, names: lost.names.slice(0, MOST_NAMED) };
  if (some) lists.append(el('p', 'restore-lost', () => lostText(some)));
  if (preview.changed_elsewhere)
    lists.append(el('p', 'restore-lost', () => elsewhereText(preview.changed_elsewhere)));
  if (preview.away) lists.append(el('p', 'restore-lost', () => awayText(preview.away)));
  const addAgents = (act: PlannedFile['does'], hint?: WordKey) => {
    const own = agents.filter((file) => actOn(file) === act);
    if (own.length) lists.append(section(act, own, choice, hint));
  };
  // what is deleted unless the owner deselects it may be nowhere else, and other lists may be long
  addAgents('remove', 'restore_ask_remove_hint');
  for (const share of ['needed', 'maybe', 'overwritten', 'yes'] as const) {
    const own = files.filter((file) => shareOf(file) === share);
    if (own.length) lists.append(section(`yours_${share}`, own, choice, `restore_ask_yours_${share}_hint`));
  }
  addAgents('recreate');
  addAgents('replace');
  if (preview.remove_skipped) lists.append(el('p', 'muted', () => t('restore_point_newer_stay')));

  const path = el('p', 'restore-folder');
  path.append(literal(withUnseenSpelled(folder)));
  const agrees = await confirmDialog({
    title: () => t('restore_ask_title'),
    body: () => tf('restore_ask_body', { time: inOwnDirection(messageTime(Date.parse(at))) }),
    content: [path, lists],
    confirm: () => t('restore_point_confirm'),
    danger: true,
  });
  if (!agrees) return undefined;
  return files.map((file) => {
    const { rel, seen, yours } = file;
    return { rel, seen, ...(yours && { yours }), ...(!ticks.get(file)?.checked && { keep: true }) };
  });
}

/** Names the commands that may undo the restore at once. The note goes when the owner has stopped them. */
function runningNote(commands: RunningCommand[]) {
  const note = el('div', 'restore-running');
  note.dataset.writeRow = '';
  const stop = button(
    'tiny-btn',
    () => t('stop'),
    async () => {
      const stopAll = () => Promise.all(commands.map(({ id }) => qv2.workCommandStop(id)));
      if (await oneWrite(stop, stopAll, { marks: false })) note.remove();
    },
  );
  note.append(
    el('p', 'restore-lost', () => stillRunningText(commands)),
    stop,
  );
  return note;
}

/**
 * The heading under which the owner is asked about a file: it is theirs, also if an agent has overwritten it since, may
 * be theirs, or they may still need it.
 */
const shareOf = ({ yours, isNeeded, isOverwritten }: PlannedFile) =>
  yours === 'maybe' && isNeeded ? 'needed' : isOverwritten ? 'overwritten' : yours;

/**
 * The action as the owner is told of it. A repository that still exists but lacks some of its branches is called
 * "replaced", because "recreated" would mean that it had been deleted.
 */
const actOn = ({ does, seen }: PlannedFile) => (does === 'recreate' && seen ? 'replace' : does);

function section(
  about: PlannedFile['does'] | `yours_${'needed' | 'maybe' | 'overwritten' | 'yes'}`,
  files: PlannedFile[],
  choice: Choice,
  hint?: WordKey,
) {
  const made = el('section');
  made.append(el('h3', '', () => tf(`restore_ask_${about}`, { n: files.length })));
  if (hint) made.append(el('p', 'muted', () => t(hint)));
  if (files.length > 1) made.append(tickAll(files, choice));
  // draws the files in groups: the browser skips the layout of groups out of sight, so even thousands appear quickly
  for (let from = 0; from < files.length; from += FILES_IN_A_GROUP) {
    const group = made.appendChild(el('ul'));
    const own = files.slice(from, from + FILES_IN_A_GROUP);
    group.style.setProperty('--rows', String(own.length));
    for (const file of own) group.appendChild(el('li')).append(tickLine(file, choice));
  }
  return made;
}

function tickLine(file: PlannedFile, choice: Choice) {
  const tick = choice.ticks.get(file)!;
  tick.onchange = () => choose([file], tick.checked, choice);
  const line = el('label');
  line.append(tick, name(file.rel));
  const act = file.yours && OWNERS_ACT[actOn(file)];
  if (act) line.append(el('span', 'muted', () => t(act)));
  return line;
}

/** Selects or deselects files, and with them those that are only restored together with them. */
function choose(files: PlannedFile[], isChosen: boolean, { ticks }: Choice) {
  const named = new Set(files);
  const fileSets = new Set(files.flatMap(({ fileSet }) => fileSet ?? []));
  for (const [file, tick] of ticks)
    if (named.has(file) || (file.fileSet !== undefined && fileSets.has(file.fileSet)))
      tick.checked = isChosen;
}

/** A box that ticks all files of a section, or none. It follows the boxes of the files. */
function tickAll(files: PlannedFile[], choice: Choice) {
  const all = Object.assign(el('input'), { type: 'checkbox' });
  const follow = () => {
    const count = files.filter((file) => choice.ticks.get(file)!.checked).length;
    all.checked = count === files.length;
    all.indeterminate = count > 0 && !all.checked;
  };
  all.onchange = () => choose(files, all.checked, choice);
  // a click in one section may also select files in another
  choice.lists.addEventListener('change', follow);
  follow();
  const line = el('label');
  line.append(
    all,
    el('span', '', () => t('restore_ask_all')),
  );
  return line;
}

/** A file's path, with its folders in a muted colour. */
function name(rel: string) {
  const shown = withUnseenSpelled(rel);
  const end = Math.max(shown.lastIndexOf('/'), shown.lastIndexOf('\\')) + 1;
  const made = literal('');
  made.append(el('span', 'muted', shown.slice(0, end)), shown.slice(end));
  return made;
}
