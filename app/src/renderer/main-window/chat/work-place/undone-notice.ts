// The notice after an undo in "Changes". It offers to take the undo back, and stays until it is closed if the owner has
// something to do or to check: several undos in a row share it, so that the next one doesn't hide the advice of the last.
import type { InUse } from '../../../../shared/records/restore.ts';
import type { WorkUndone } from '../../../../shared/records/work.ts';
import { qv2 } from '../../../shared/qv2.ts';
import { adviceText } from '../../../words/file-names.ts';
import { inOwnDirection, isolate } from '../../../words/isolate.ts';
import { t, tf, type WordKey } from '../../../words/lookup.ts';
import { hideNotice, showNotice, showPassingNotice, type Notice } from '../../ground/layout/index.ts';
import { isOpen, openPlaceKeys } from '../../ground/place/index.ts';
import { askOfPlace } from './place.ts';

type Undone = Extract<WorkUndone, { ok: true }>;

/** The undos of one conversation since the owner last closed the notice, by the path of the file. */
type Undos = Map<string, Undone>;
const undosIn = new Map<string, Undos>();

const nameIn = (path: string) => path.split(/[\\/]/).at(-1) ?? '';

/** Tells of an undo. `onTakenBack` is called with the answer when the owner takes it back. */
export function tellUndone(path: string, undone: Undone, onTakenBack: (answer: WorkUndone) => unknown) {
  const { agentId, conversationId } = openPlaceKeys();
  const key = ['change-undone', agentId, conversationId].join(' ');
  const undos: Undos = undosIn.get(key) ?? new Map();
  undosIn.set(key, undos);

  function show(answer: Undone, question?: WordKey) {
    undos.delete(path); // the newest comes last
    undos.set(path, answer);
    const { undo_id } = answer;
    const notice: Notice = { tone: 'info', isHere: () => isOpen(agentId, conversationId) };
    if (answer === undone) notice.title = () => `${t('activity_undone')} · ${isolate(nameIn(path))}`;
    if (undo_id) {
      notice.actionLabel = () => t(question ? 'activity_undo_force' : 'undo');
      notice.action = () => takeBack(undo_id, question);
    }
    const body = () => (question ? t(question) : adviceAfter(undos));
    if (body()) showNotice(key, { ...notice, body, closable: true, closed: () => undos.clear() });
    else if (undo_id) showPassingNotice(key, { ...notice, body: inOwnDirection(path), compact: true });
    else hideNotice(key);
  }

  async function takeBack(undoId: string, question?: WordKey) {
    const answer = await askOfPlace((agent, conversation) =>
      qv2.workUndoBack(agent, conversation, undoId, { force: question !== undefined }),
    );
    if (answer && !answer.ok && answer.reason === 'needed' && !question)
      return show(undone, 'work_undo_needed');
    if (answer?.ok) show({ ...answer, undo_id: undefined });
    else hideNotice(key);
    if (answer) await onTakenBack(answer);
  }

  show(undone);
}

/** What the owner has to know, do or check after these undos; usually empty. */
function adviceAfter(undos: Undos): string {
  const all = [...undos];
  const saved = all.flatMap(([path, { saved_path, moved_back }]) =>
    moved_back || nameIn(saved_path) !== nameIn(path)
      ? tf('saved_to', { path: inOwnDirection(saved_path) })
      : [],
  );
  const open_anew = joined(all.flatMap(([, undone]) => ('open_anew' in undone && undone.open_anew) || []));
  // what the agent has changed otherwise is only up to date in the last answer
  const { changed_together } = all.at(-1)?.[1] ?? {};
  const isLeft = all.some(([, undone]) => undone.left_in_folder);
  return [...saved, isLeft && t('work_copy_undone'), adviceText({ open_anew, changed_together })]
    .filter(Boolean)
    .join('\n');
}

function joined(files: InUse[]): InUse | undefined {
  if (!files.length) return undefined;
  return {
    programs: [...new Set(files.flatMap(({ programs }) => programs))],
    names: files.flatMap(({ names }) => names),
    count: files.reduce((sum, { count }) => sum + count, 0),
  };
}
