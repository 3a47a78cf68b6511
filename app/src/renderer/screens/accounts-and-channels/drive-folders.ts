// Lets the owner choose the folders of a Google Drive view. A view is a part of the Drive, shared with chosen agents.
import { route } from '../../../shared/platform-path.ts';
import { button } from '../../shared/element.ts';
import { inOwnDirection } from '../../words/isolate.ts';
import { asRecord, fill, h } from '../host/index.ts';
import { loadingNote } from '../../controls/load-notes.ts';
import { busyButton } from '../../controls/busy-button.ts';
import { driveWhy } from './drive-refusals.ts';
import {
  firstOf,
  readFolders,
  scopeText,
  type DriveScope,
  type DriveView,
  type Folder,
} from './drive-scope.ts';
import { saveOver } from '../../controls/save-over.ts';
import type { Values } from '../../controls/kept-fields.ts';
import type { Tab } from './frame.ts';
import { openSaving, Unready } from './parts.ts';
import { t } from './words.ts';

interface Around {
  /** Reads the current scope from the platform. */
  latest(): Promise<DriveScope | undefined>;
  onSaved(): unknown;
}

/** Sorts the folders by id: two scopes with the same folders must be equal, in whatever order the owner ticked them. */
const inOrder = ({ isWhole, folders }: DriveScope): DriveScope => ({
  isWhole,
  folders: folders.toSorted((one, other) => (one.id < other.id ? -1 : 1)),
});

export function folderChooser(tab: Tab, { id, name, scope }: DriveView, { latest, onSaved }: Around) {
  const { ctx } = tab;
  const chosen = new Map(scope.folders.map((folder) => [folder.id, folder]));
  let path: Folder[] = [{ id: '', name: t('driveInstances.myDrive') }];
  const begin = ctx.newest();
  const whole = h('input', { type: 'checkbox', checked: scope.isWhole, onchange: chooseWhole });
  const trail = h('nav.conn-trail', { ariaLabel: t('driveInstances.myDrive') });
  const list = h('.conn-folders');
  const summary = h('p.ns-faint', { role: 'status' });

  function chooseWhole() {
    if (!whole.checked) return;
    chosen.clear();
    for (const box of list.querySelectorAll('input')) box.checked = false;
    paintSummary();
  }

  const covered = {
    get: () => inOrder({ isWhole: whole.checked, folders: [...chosen.values()] }),
    set(wanted: unknown) {
      const { isWhole, folders } = wanted as DriveScope;
      whole.checked = isWhole;
      chosen.clear();
      for (const folder of folders) chosen.set(folder.id, folder);
      for (const box of list.querySelectorAll('input')) box.checked = chosen.has(box.value);
      paintSummary();
    },
  };

  function paintSummary() {
    const names = [...chosen.values()].map((folder) => folder.name);
    const text = t('driveInstances.selected', { count: chosen.size, names: firstOf(names, 4) });
    fill(summary, chosen.size ? text : null);
  }

  async function open(next: Folder[]) {
    path = next;
    const isWanted = begin();
    fill(
      trail,
      path.map((step, at) =>
        button('ghost tiny-btn', `${at ? '› ' : ''}${step.name}`, () => open(path.slice(0, at + 1))),
      ),
    );
    fill(list, loadingNote());
    try {
      const answer = await ctx.get(route`/api/connections/google-drive/folders?parent=${path.at(-1)!.id}`);
      if (!isWanted()) return;
      const folders = readFolders(asRecord(answer).folders);
      fill(list, folders.length ? folders.map(folderRow) : h('p.muted', t('driveInstances.noSubfolders')));
    } catch (failure) {
      if (!isWanted()) return;
      const again = busyButton('ghost', t('request_retry'), () => open(path));
      fill(list, h('p', { role: 'alert' }, driveWhy(t('driveInstances.errFolders'))(failure)), again);
    }
  }

  function folderRow(folder: Folder) {
    const box = h('input', { type: 'checkbox', value: folder.id, checked: chosen.has(folder.id) });
    box.onchange = () => {
      if (box.checked) chosen.set(folder.id, folder);
      else chosen.delete(folder.id);
      whole.checked = false;
      paintSummary();
    };
    const into = button('ghost', '›', () => open([...path, folder]));
    into.ariaLabel = t('acc_channels_open_folder', { name: folder.name });
    into.dataset.tip = t('open');
    return h('.ns-row', h('label.list-row.ns-grow', box, h('bdi', folder.name)), into);
  }

  const { submit, kept } = openSaving(tab, {
    title: t('driveInstances.foldersFor', { name: inOwnDirection(name) }),
    body: [h('label.list-row', whole, t('driveInstances.wholeDriveNoLimit')), trail, list, summary],
    async save() {
      if (!whole.checked && !chosen.size) throw new Unready(t('acc_channels_choose_folder'));
      const saved = await saveOver<Values, unknown>(kept, {
        read: async (): Promise<Values> => ({ covered: inOrder((await latest()) ?? scope) }),
        // `saveOver` calls this after putting what colleagues have saved meanwhile into the form
        write: () =>
          ctx.api('PUT', route`/api/connections/instances/${id}`, {
            scope: { all_drive: whole.checked, folders: whole.checked ? [] : [...chosen.values()] },
          }),
        nameOf: () => t('driveInstances.chooseFolders'),
        sayValue: (_, value) => scopeText(value as DriveScope),
        signal: ctx.signal,
      });
      return !!saved;
    },
    failed: driveWhy(t('driveInstances.errSaveFolders')),
    onSaved,
    keeps: {
      ...ctx.copyOf('connection', `${id}/folders`, route`/api/connections/instances#${id}`),
      fields: { covered },
    },
  });
  submit.disabled = false;
  paintSummary();
  void open(path);
}
