// Files in an agent's answer: links to the platform's files become pictures, players and cards.
import './answer-files.css';
import { h } from '../../shared/h.ts';
import { fieldsOf, listIn, type Fields } from '../live-model/records.ts';
import { ico } from '../page/icons.ts';
import { str } from '../page/text.ts';
import { t } from '../words/words.ts';
import { extOf, isPage, lastSegment, mediaKind, ownPath, platformRel } from './addresses.ts';
import { ownUrl } from './own-files.ts';
import { fileOpen } from './private-files.ts';
import { viewOpen } from './viewer.ts';

const apart = { target: '_blank', rel: 'noopener noreferrer' };
const isPlain = (click: MouseEvent) => !click.ctrlKey && !click.metaKey && !click.shiftKey;

/** Shows the picture on this page after a plain click. With Ctrl, Cmd or Shift held, the link opens as usual. */
export function openOnPlainClick(link: HTMLAnchorElement, picture: HTMLImageElement, path: string) {
  link.addEventListener('click', (click) => {
    if (!isPlain(click) || !picture.naturalWidth) return;
    click.preventDefault();
    viewOpen({ kind: 'image', url: picture.src, title: picture.alt, save: lastSegment(path), path });
  });
}

/** A link that shows a picture. `failed` is called if the picture can't be loaded. */
function pictureLink(path: string, alt: string, failed: (link: HTMLElement) => void) {
  const picture = h('img', { alt, loading: 'lazy' });
  const link = h('a.file-pic', { href: path, dataset: { path }, ...apart }, picture);
  picture.onerror = () => failed(link);
  if (ownPath(path)) {
    ownUrl(path).then(
      (url) => (picture.src = url),
      () => failed(link),
    );
  } else picture.src = path;
  openOnPlainClick(link, picture, path);
  return link;
}

function mediaPlayer(path: string, name = '') {
  const save = name || lastSegment(path);
  const player = h(mediaKind(path) === 'video' ? 'video' : 'audio', {
    src: path,
    controls: true,
    preload: 'metadata',
    playsInline: true,
  });
  const download = h('a', { href: path, download: save, ...apart }, ico('down'), t('out_download'));
  return h('.file-player', { dataset: { path } }, player, download);
}

function fileCard(path: string, name: string) {
  const media = mediaKind(path);
  const page = isPage(path);
  const icon = page ? 'globe' : media === 'image' ? 'image' : media ? 'play' : 'doc';
  const act = t(page || media ? 'out_open' : 'out_download');
  const card = h(
    'a.file-card',
    { href: path, dataset: { path }, ...apart },
    ico(icon),
    h(
      'span.lines',
      h('b', { dir: 'auto' }, name),
      h('small', [!page && extOf(path).toUpperCase(), act].filter(Boolean).join(' · ')),
    ),
    ico(page ? 'ext' : 'down'),
  );
  card.onclick = (click) => {
    if (page || !isPlain(click)) return;
    click.preventDefault();
    void fileOpen(path, name, card);
  };
  return card;
}

/** Turns links to the platform's files in an answer into pictures, players and cards. Links to other sites stay. */
export function fileCards(root: HTMLElement) {
  for (const link of root.querySelectorAll<HTMLAnchorElement>('a[href]')) {
    const href = link.getAttribute('href');
    const own = ownPath(href);
    const path = own || platformRel(href);
    const media = mediaKind(path);
    const name = str(link.textContent) || lastSegment(path);
    if (!path) continue;
    if (media === 'image' && !isPage(path))
      link.replaceWith(pictureLink(path, name, (picture) => picture.replaceWith(link)));
    else if (own) {
      const { parentElement: bold } = link;
      const isAlone = bold?.tagName === 'STRONG' && bold.childNodes.length === 1;
      (isAlone ? bold : link).replaceWith(fileCard(own, name));
    } else if (media) link.replaceWith(mediaPlayer(path));
  }
}

const pathname = (address: string) => URL.parse(address, location.origin)?.pathname ?? '';

/** Files that the run made and that the answer's text doesn't show already. */
export function answerMedia(meta: Fields, text: HTMLElement): HTMLElement | null {
  const shown = new Set(
    [...text.querySelectorAll<HTMLElement>('[data-path]')].map(({ dataset }) => pathname(dataset.path!)),
  );
  shown.add(pathname(str(meta.image) || str(meta.image_url)));
  const images = Array.isArray(meta.images) ? meta.images : [];
  const wanted = [
    ...listIn(meta, 'media'),
    ...images.map((url) => fieldsOf(typeof url === 'string' ? { kind: 'image', url } : {})),
  ].flatMap(({ kind, url, name }) => {
    const path = ownPath(url) || platformRel(url);
    const key = pathname(path);
    if (!path || shown.has(key)) return [];
    shown.add(key);
    return { kind: str(kind), path, name: str(name) };
  });
  const pictures = wanted.filter(({ kind }) => kind === 'image');
  const others = wanted.flatMap(({ kind, path, name }) => {
    if (kind === 'file') return fileCard(path, name || lastSegment(path));
    return (kind === 'video' || kind === 'audio') && !ownPath(path) ? mediaPlayer(path, name) : [];
  });
  if (!pictures.length && !others.length) return null;
  return h(
    '.answer-media',
    pictures.length > 0 &&
      h(
        '.file-pics',
        pictures.map(({ path, name }) => pictureLink(path, name, (link) => link.remove())),
      ),
    others,
  );
}
