// The tab with every file that the conversation has changed.
import './changed-files.css';
import type { WorkChange, WorkChanges } from '../../../../shared/records/work.ts';
import { loadingNote } from '../../../controls/load-notes.ts';
import { el } from '../../../shared/element.ts';
import { replaceRows } from '../../../shared/replace-rows.ts';
import { t, tf } from '../../../words/lookup.ts';
import { sidePane } from '../../ground/layout/index.ts';
import { onPlace, place } from '../../ground/place/index.ts';
import { fileRow, type FileRow } from './file-row.ts';
import { leaveRemarks, remarksBar, renameRemarks } from './line-remarks.ts';
import { onWorkChanged, onWorkLeft, refresh, workChanges, workView } from './place.ts';
import { paintTabBy, showTab } from './work-tabs.ts';
import { lineCounts } from './work-words.ts';
import { copyBox, type CopyBox } from './working-copy-box.ts';

let rows = new Map<string, FileRow>();
let copy: CopyBox | undefined;

export function startChangedFilesPane() {
  onWorkChanged(paintTabBy('changes', paintChanges));
  onWorkLeft(() => {
    leaveRemarks();
    rows.clear();
    copy = undefined;
    sidePane.bodyOf('changes')?.replaceChildren();
  });
  onPlace('named', renameRemarks);
}

export function openChanges() {
  showTab('changes');
  void refresh();
}

function paintChanges(body: HTMLElement) {
  const view = workView();
  copy = view.copy ? (copy ?? copyBox(view.folder)) : undefined;
  void copy?.paint();
  const isInUse = body.matches(':hover');
  replaceRows(body, [...(copy ? [copy.element] : []), ...changeRows(workChanges(), isInUse)], 'change');
}

/** With `keepsOrder`, new files come last. Otherwise another one's "Undo" might move under the pointer. */
function changeRows(changes: WorkChanges | null, keepsOrder: boolean): HTMLElement[] {
  if (!changes && place.agentId) return [loadingNote('work_changes')];
  const places = new Map([...(keepsOrder ? rows.keys() : [])].map((id, at) => [id, at]));
  const placeOf = ({ id }: WorkChange) => places.get(id) ?? places.size;
  const files = changes?.files.toSorted((a, b) => placeOf(a) - placeOf(b));
  rows = new Map(files?.map((file) => [file.id, rows.get(file.id) ?? fileRow(file)]));
  if (!changes?.files.length) return [el('p', 'empty', () => t('work_changes_empty'))];
  for (const file of changes.files) rows.get(file.id)?.paint(file);
  const elements = [...rows.values()].map(({ element }) => element);
  return [...(elements.length > 1 ? [headLine(changes)] : []), ...elements, remarksBar()];
}

function headLine(changes: WorkChanges) {
  const head = el('p', 'wd-head');
  head.append(
    el('span', '', () =>
      tf(changes.more ? 'work_changes_more' : 'work_changes_count', { n: changes.files.length }),
    ),
    lineCounts(changes),
  );
  return head;
}
