// The menu in which the owner chooses the folder or files that the conversation's agent works with.
import type { WorkAnswer, WorkView } from '../../../../shared/records/work.ts';
import { $ } from '../../../shared/element.ts';
import { qv2 } from '../../../shared/qv2.ts';
import { inOwnDirection } from '../../../words/isolate.ts';
import { t, tf, type WordKey } from '../../../words/lookup.ts';
import { state } from '../../ground/window-state.ts';
import { toggleComposerMenu, type PopItem } from '../composer/index.ts';
import { activityText, sayAside, setActivity } from '../run/index.ts';
import { openChanges } from './open-changes.ts';
import { openReach } from './open-reach.ts';
import { askOfPlace, refresh, showInFolder, workView } from './place.ts';

/** Opens the menu, or closes it if it is already open. */
export function openPlaceMenu() {
  toggleComposerMenu('folder', menuRows(workView()), $('work-folder'));
}

function menuRows(view: WorkView): PopItem[] {
  const { folder, name, files, copy, recent } = view;
  const rows: PopItem[] = [];
  if (folder) {
    const path = copy?.path ?? folder;
    rows.push(
      { icon: 'folder', label: name, detail: path, on: true, run: () => showInFolder(path) },
      copy ? bringRow(view) : row('copy', 'work_copy_open', 'work_copy_open_desc', openCopy),
    );
  }
  rows.push(
    row('plus', folder ? 'work_other' : 'work_choose', 'work_choose_hint', () => choose('')),
    row('file', 'work_files_pick', 'work_files_pick_desc', pickFiles),
  );
  for (const other of recent) {
    const run = () => choose(other.folder);
    rows.push({ group: 'work_recent', icon: 'folder', label: other.name, detail: other.folder, run });
  }
  if ((folder || files.length) && !copy) {
    rows.push({ ...openReach(), run: () => leave('') });
  }
  return rows;
}

function row(icon: string, label: WordKey, detail: WordKey, run: () => unknown): PopItem {
  return { icon, label: () => t(label), detail: () => t(detail), run };
}

const bringRow = ({ folder }: WorkView): PopItem => ({
  icon: 'arrowIn',
  label: () => t('work_copy_bring'),
  detail: () => tf('work_copy_bring_desc', { folder: inOwnDirection(folder) }),
  run: openChanges,
});

/** Lets the conversation work in `folder`, or in a folder that the owner picks if `folder` is empty. */
async function choose(folder: string) {
  await changePlace((agentId, conversationId) => qv2.workChoose(agentId, conversationId, folder));
  $('input').focus();
}

async function pickFiles() {
  await changePlace(qv2.workFiles);
  $('input').focus();
}

/**
 * Removes a picked file from the conversation; if `file` is empty, the conversation's folder and all its picked files.
 * Nothing is deleted from the disk.
 */
export function leave(file: string) {
  return changePlace((agentId, conversationId) => qv2.workLeave(agentId, conversationId, file));
}

async function openCopy() {
  const making = () => t('work_copy_opening');
  // during a run, the line under the conversation says what the agent does, so this message shows only for a moment
  if (state.run.busy) sayAside(making);
  else setActivity(making);
  await changePlace((agentId, conversationId) =>
    qv2.workCopyOpen(agentId, conversationId).finally(() => activityText() === making() && setActivity('')),
  );
}

async function changePlace(ask: (agentId: string, conversationId: string) => Promise<WorkAnswer<WorkView>>) {
  if (await askOfPlace(ask)) await refresh();
}
