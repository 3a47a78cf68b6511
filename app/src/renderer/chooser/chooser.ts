// The page in which the owner chooses a folder, files, or where to save. Shows one folder at a time.
import type { ChooserRefusal, ChooserStart, FolderEntry, Listing } from '../../shared/chooser.ts';
import { newest } from '../../shared/late-answers.ts';
import { keyName } from '../../shared/shortcut-keys.ts';
import { iconEl } from '../look/icons.ts';
import { $, el } from '../shared/element.ts';
import { isComposing } from '../shared/keys.ts';
import { ownerWaits } from '../shared/owner-waits.ts';
import { localize } from '../words/bound-texts.ts';
import { t, tf } from '../words/lookup.ts';
import { ask } from './door.ts';
import { makeEntryList, type EntryList } from './entry-list.ts';
import { askForNewFolder, mayReplace, sentenceFor } from './questions.ts';

/** Rows shown per folder, so that the page stays fast. The other entries can be opened by typing their path. */
const mostRows = 5000;

let kind: ChooserStart['kind'];
let list: EntryList;
let here: Listing | undefined;
const begin = newest();

const pathField = () => $<HTMLInputElement>('path');
const nameField = () => $<HTMLInputElement>('name');

export async function startChooser() {
  const start = await ask('start');
  ({ kind } = start);
  const title = kind === 'files' && start.onlyOne ? 'file' : kind;
  document.body.dataset.kind = kind;
  localize($('chooser-title'), () => t(`chooser_title_${title}`));
  localize($('confirm'), () => t(kind === 'save' ? 'save' : 'choose'));
  pathField().ariaLabel = t('chooser_path');
  $('places').append(...start.places.map(drawPlace));
  list = makeEntryList($('entries'), { takesSeveral: !start.onlyOne, onSelect, onOpen });
  nameField().value = start.name;
  listen();

  if (kind === 'save') {
    const ending = start.name.lastIndexOf('.');
    nameField().focus();
    nameField().setSelectionRange(0, ending > 0 ? ending : start.name.length);
  }
  await enter(start.folder, kind === 'save' ? () => false : undefined);
}

function listen() {
  const onSubmit = (id: string, act: () => unknown) =>
    ($(id).onsubmit = (event) => (event.preventDefault(), act()));
  onSubmit('way', () => enter(pathField().value));
  onSubmit('decision', confirm);
  $('up').onclick = goUp;
  $('cancel').onclick = cancel;
  $('show-hidden').onchange = () => here && show(here);
  $('new-folder').onclick = async () => {
    const made = here && (await askForNewFolder(here.folder));
    if (made) arrive(made);
  };
  window.addEventListener('keydown', (event) => {
    if (document.querySelector('dialog:modal') || isComposing(event)) return;
    const command = event.ctrlKey || event.metaKey;
    const isInList = event.target === $('entries');
    if (event.key === 'Escape' && !event.repeat) cancel();
    else if ((event.altKey && event.key === 'ArrowUp') || (isInList && event.key === 'Backspace')) goUp();
    else if (command && keyName(event) === 'L') pathField().select();
    else if (event.key === 'Enter' && isInList && !event.defaultPrevented) void confirm();
  });
}

function drawPlace({ name, path }: ChooserStart['places'][number]): HTMLElement {
  const button = el('button', 'list-row');
  button.dataset.path = path;
  button.append(
    iconEl(name === 'home' ? 'person' : 'folder', 16),
    el('span', '', () => t(`chooser_${name}`)),
  );
  button.onclick = () => void enter(path);
  return button;
}

const cancel = () => void ask('finish', []);
const goUp = () => void (here?.parent && enter(here.parent));
const tell = (refusal?: ChooserRefusal) =>
  void ($('problem').textContent = refusal ? sentenceFor(refusal) : '');

/**
 * Shows a folder. Reading one on another computer may take seconds. If the owner has begun to type in a field
 * meanwhile, the focus stays there.
 */
async function enter(folder: string, hasWaited = ownerWaits()) {
  const isWanted = begin();
  const listing = await ask('list', folder);
  if (!isWanted()) return;
  if ('refusal' in listing) tell(listing);
  else arrive(listing, hasWaited() ? null : document.activeElement);
}

function arrive(listing: Listing, typedIn: Element | null = null) {
  const typed = pathField().value;
  show(listing);
  if (typedIn === pathField()) pathField().value = typed;
  if (!typedIn?.matches('input')) $('entries').focus();
  if (listing.file) list.choose(listing.file);
}

function show(listing: Listing) {
  const cameFrom = here?.folder;
  here = listing;
  const showsHidden = $<HTMLInputElement>('show-hidden').checked;
  const entries = listing.entries.filter(
    ({ name, isFolder, isOther }) =>
      (isFolder || kind !== 'folder') && (showsHidden || !(isOther || name.startsWith('.'))),
  );
  list.show(entries.slice(0, mostRows), cameFrom);
  const hasOthers = listing.entries.some(({ isOther }) => isOther);
  localize($('entries-note'), () => noteFor(entries.length, hasOthers));
  $('entries').dataset.folder = pathField().value = listing.folder;
  $<HTMLButtonElement>('up').disabled = !listing.parent;
  for (const place of $('places').querySelectorAll('button')) {
    place.classList.toggle('active', place.dataset.path === listing.folder);
  }
  tell();
}

function noteFor(count: number, hasOthers: boolean): string {
  if (count > mostRows) return tf('list_first_only', { count: mostRows });
  if (!count && hasOthers) return t('nav_nothing');
  return count ? '' : t(kind === 'folder' ? 'chooser_no_folders' : 'folder_empty');
}

function onSelect() {
  const [first] = list.selected();
  $<HTMLButtonElement>('confirm').disabled = kind === 'files' && !first;
  if (kind === 'save' && first && !first.isFolder) nameField().value = first.name;
}

function onOpen({ path, isFolder }: FolderEntry) {
  void (isFolder ? enter(path) : confirm());
}

async function confirm() {
  if (!here) return;
  const selected = list.selected();
  const folder = selected.find(({ isFolder }) => isFolder)?.path;
  if (kind === 'folder') return ask('finish', [folder ?? here.folder]);
  if (kind === 'save') return save(folder ?? here.folder, nameField().value.trim());
  const files = selected.filter(({ isFolder }) => !isFolder).map(({ path }) => path);
  if (files.length) return ask('finish', files);
  if (folder) return enter(folder);
}

async function save(folder: string, name: string) {
  const target = await ask('target', folder, name);
  if ('refusal' in target) return tell(target);
  if (target.holds === 'folder') return tell({ refusal: 'taken' });
  if (target.holds === 'nothing' || (await mayReplace(name))) await ask('finish', [target.path]);
}
