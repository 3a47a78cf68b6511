// Where the open conversation works and what it changed: the window's copy of what the main process keeps.
import { kindsIn } from '../../../../shared/action-kinds.ts';
import { newest } from '../../../../shared/late-answers.ts';
import type { WorkAnswer, WorkChanges, WorkView } from '../../../../shared/records/work.ts';
import { listeners } from '../../../shared/listeners.ts';
import { qv2 } from '../../../shared/qv2.ts';
import { friendlyError } from '../../../words/failure-sentences.ts';
import { isWordKey, t } from '../../../words/lookup.ts';
import {
  conversationKey,
  isOpen,
  onPlace,
  onRenamed,
  openPlaceKeys,
  place,
} from '../../ground/place/index.ts';
import { sayAside } from '../run/index.ts';

const noPlace: WorkView = { folder: '', name: '', missing: false, files: [], copy: null, recent: [] };
const noChanges: WorkChanges = { folder: '', files: [], more: false, added: 0, removed: 0 };
const changingKinds = kindsIn('write', 'program', 'target', 'work');
/** Several actions within this time cause only one refresh. */
const refreshPause = 250;

const changed = listeners();
const left = listeners();
let view = noPlace;
/** The files that the conversation has changed; null until they were read. */
let changes: WorkChanges | null = null;
/** The conversation that `view` and `changes` belong to. */
let shownFor = openPlaceKeys();
const begin = newest();
let soon: ReturnType<typeof setTimeout> | undefined;

export const workView = (): Readonly<WorkView> => view;
export const workChanges = (): Readonly<WorkChanges> | null => changes;
/** Adds a listener, called when `view` or `changes` were read, or emptied because another conversation opened. */
export const onWorkChanged = changed.add;
/** Adds a listener, called when another conversation opens, not when the same one reopens or a new one gets its id. */
export const onWorkLeft = left.add;

export function startPlace() {
  onPlace('entered', () => {
    if (!isOpen(shownFor.agentId, shownFor.conversationId)) empty();
    void refresh();
  });
  onPlace('named', () => (shownFor = openPlaceKeys()));
  // The first message of a new conversation may join an existing conversation. The folder that was chosen for the new
  // conversation is then kept for the next new one.
  onRenamed(async ({ agentId, from, to, isJoined }) => {
    await answerOf(qv2.workRenamed(agentId, isJoined ? '' : to, from));
    if (isOpen(agentId, to)) refreshSoon();
  });
  qv2.onActionDone(({ conversation_id, kind }) => {
    if (conversation_id === place.conversationId && changingKinds.has(kind)) refreshSoon();
  });
  qv2.onCommandOutput(({ conversation_id, ended }) => {
    if (ended && conversation_id === place.conversationId) refreshSoon();
  });
  qv2.onRunSettled(({ agentId, conversationId }) => isOpen(agentId, conversationId) && refreshSoon());
  // looks at the files again, as the owner may have changed a file or deleted the folder in another program
  window.addEventListener('focus', () => (view.folder || view.files.length) && refreshSoon());
}

function empty() {
  shownFor = openPlaceKeys();
  view = noPlace;
  changes = null;
  left.tell();
  changed.tell();
}

/** Reads again where the conversation works and what it changed there. Never throws. */
export async function refresh() {
  const isWanted = begin();
  const { agentId, conversationId } = openPlaceKeys();
  if (!agentId) return;

  const seen = await answerOf(qv2.workView(agentId, conversationId));
  if (!isWanted()) return;
  // tells the listeners about the folder before the changes are read, as comparing the files may take a while
  if (seen && JSON.stringify(seen) !== JSON.stringify(view)) {
    view = seen;
    changed.tell();
  }

  const compared = conversationId ? await answerOf(qv2.workChanges(agentId, conversationId)) : null;
  if (!isWanted()) return;
  changes = compared ?? noChanges;
  changed.tell();
}

function refreshSoon() {
  clearTimeout(soon);
  soon = setTimeout(refresh, refreshPause);
}

/** The answer to a call that only reads. Null if it was refused or has failed. */
export async function answerOf<Answer extends object>(
  asked: Promise<WorkAnswer<Answer | null>>,
): Promise<Answer | null> {
  const answer = await asked.catch(() => null);
  return answer && 'error' in answer ? null : answer;
}

/** Makes a call about the open conversation's folder. Null if refused, or if another conversation was opened. */
export async function askOfPlace<Answer extends object>(
  ask: (agentId: string, conversationId: string) => Promise<WorkAnswer<Answer>>,
): Promise<Answer | null> {
  let isWanted = true;
  const stopListening = onWorkLeft(() => (isWanted = false));
  const answer = await ask(place.agentId, conversationKey()).catch((failure: Error) => ({
    error: failure.message,
  }));
  stopListening();
  if (!isWanted) return null;
  if (!('error' in answer)) return answer;
  sayAside(() => refusalWords(answer.error));
  return null;
}

export function refusalWords(code: string): string {
  const key = `work_err_${code}`;
  return isWordKey(key) ? t(key) : friendlyError(code);
}

export async function showInFolder(path: string) {
  if (!(await qv2.activityShow(path).catch(() => false))) sayAside(() => t('work_not_shown'));
}
