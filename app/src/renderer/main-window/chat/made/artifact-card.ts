// The card of something that an agent made: preview, name, and the button that opens or saves it.
import type { Artifact, MediaResult, Opened } from '../../../../shared/records/media.ts';
import { readableAddress } from '../../../../shared/web-address.ts';
import { busyButton } from '../../../controls/busy-button.ts';
import { iconEl } from '../../../look/icons.ts';
import { button, el } from '../../../shared/element.ts';
import { qv2 } from '../../../shared/qv2.ts';
import { localize } from '../../../words/bound-texts.ts';
import { inOwnDirection } from '../../../words/isolate.ts';
import { joined } from '../../../words/figures.ts';
import { isWordKey, t, tf, type WordKey } from '../../../words/lookup.ts';
import { relTime } from '../../../words/relative-time.ts';
import { openInBrowser } from '../../ground/layout/index.ts';
import { artifactName, isPage } from './distinct-artifacts.ts';
import { mediaFrame, showInFrame } from './media-frame.ts';
import { notShownNote } from './not-shown.ts';
import { fetchMedia, saveAs } from './platform-files.ts';

export function artifactGrid(artifacts: readonly Artifact[]): HTMLElement {
  const grid = el('div', 'artifact-grid');
  grid.append(...artifacts.map(artifactCard));
  return grid;
}

export function artifactCard(artifact: Artifact): HTMLElement {
  const name = artifactName(artifact);
  const card = el('div', 'artifact-card');
  const title = el('div', 'art-title', name);
  const actions = el('div', 'art-actions');
  const status = el('p', 'art-status');
  Object.assign(card, { role: 'group', ariaLabel: name });
  title.dir = 'auto';
  // the tooltip of a web page is its real address, because a title can claim anything
  title.dataset.tip = isPage(artifact) ? readableAddress(artifact.url) : name;
  status.role = 'status';
  actions.append(
    isPage(artifact)
      ? button(
          '',
          () => t('open'),
          () => openInBrowser(artifact.url),
        )
      : saveButton(artifact, status),
  );
  card.append(
    preview(artifact),
    title,
    el('div', 'art-meta', () => metaWords(artifact)),
    actions,
    status,
  );
  return card;
}

function metaWords({ kind, ts, origin }: Artifact) {
  const kindKey = `artifact_kind_${kind}`;
  return joined(
    isWordKey(kindKey) && t(kindKey),
    relTime(ts),
    origin === 'external' && t('external_link_note'),
  );
}

function preview(artifact: Artifact) {
  const isPicture = artifact.kind === 'image';
  const box = isPicture ? mediaFrame('pictures', (frame) => showPicture(frame, artifact)) : el('div');
  box.className = 'art-preview';
  box.append(iconEl(isPicture ? 'image' : isPage(artifact) ? 'globe' : 'file', 26));
  return box;
}

/**
 * Shows the artifact's picture, or why it can't be loaded. The icon stays until then, and for good if the address isn't
 * allowed.
 */
async function showPicture(box: HTMLElement, { url, origin }: Artifact) {
  const sayWhyNot = (status: MediaResult['status']) => showInFrame(box, notShownNote(box, status));
  const picture = el('img');
  picture.alt = '';
  picture.referrerPolicy = 'no-referrer';
  picture.onload = () => showInFrame(box, picture);
  picture.onerror = () => sayWhyNot('error');
  if (origin === 'platform') {
    // agents don't escape the spaces in file names
    const path = url.startsWith('/') ? url.replaceAll(' ', '%20') : (URL.parse(url)?.pathname ?? '');
    const { status, data_url } = await fetchMedia(path);
    if (status === 'ok') picture.src = data_url;
    else if (status !== 'refused') sayWhyNot(status);
  } else if (/^https:\/\//i.test(url)) {
    picture.src = url;
  }
}

function saveButton({ url, title }: Artifact, status: HTMLElement) {
  const save = busyButton('primary', () => t('save_as'), saveIt);
  let afterSave: HTMLElement[] = [];

  async function saveIt() {
    const saved = await saveAs(url, title);
    if (!saved) return;
    if ('whyNot' in saved) return say(saved.whyNot, true);
    say(() => tf('saved_to', { path: inOwnDirection(saved.path) }), false);
    for (const earlier of afterSave) earlier.remove();
    afterSave = [
      opener('open', () => qv2.openArtifact(saved.path)),
      opener('show_in_folder', () => qv2.showArtifact(saved.path)),
    ];
    save.after(...afterSave);
  }

  function opener(word: WordKey, open: () => Promise<Opened>) {
    return button(
      'after-save',
      () => t(word),
      async () => {
        const opened = await open().catch(() => undefined);
        if (!opened?.ok) say(() => t('preview_file_not_opened'), true);
      },
    );
  }

  function say(words: () => string, failed: boolean) {
    localize(status, words).classList.toggle('failed', failed);
  }

  return save;
}
