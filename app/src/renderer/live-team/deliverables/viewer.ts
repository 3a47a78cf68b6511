// Shows one picture, video or sound over the whole page.
import './viewer.css';
import { decoded } from '../../../shared/web-address.ts';
import type { MediaKind } from '../../shared/chat-markdown/media-address.ts';
import { fill, h } from '../../shared/h.ts';
import { makeSheet } from '../chrome/sheet.ts';
import { desktop } from '../page/environment.ts';
import { ico } from '../page/icons.ts';
import { t } from '../words/words.ts';
import { lastSegment } from './addresses.ts';
import { saveFile } from './save-file.ts';

interface Viewed {
  kind: MediaKind;
  url: string;
  title: string;
  /** The file name for saving. */
  save?: string;
  /** The file's own path, if `url` is an object URL: the app can't save object URLs. */
  path?: string;
  /** True if `url` is an object URL to release when the viewer closes. */
  revoke?: boolean;
}

let current: Viewed | undefined;

function leave() {
  if (current?.revoke) URL.revokeObjectURL(current.url);
  current = undefined;
  fill(sheet.el);
}

const sheet = makeSheet('viewer', 'viewer', { closed: leave });

export function viewOpen(item: Viewed) {
  if (current) leave();
  current = item;
  const { kind, url, title, path = url } = item;
  const save = item.save || lastSegment(path.split(/[?#]/)[0]!) || 'file';
  const element =
    kind === 'image'
      ? h('img', { src: url, alt: title })
      : h(kind, { src: url, controls: true, autoplay: true, playsInline: true });
  // a button, not a link: opened in a tab, a drawing made by an agent could run scripts as a page of this origin
  const download = h(
    'button.ghost.tiny-btn',
    { type: 'button', onclick: () => saveFile(desktop ? path : url, decoded(save)) },
    ico('down'),
    t('out_download'),
  );
  sheet.el.ariaLabel = title || t(kind === 'image' ? 'out_k_image' : 'out_k_video');
  const head = sheet.head(h('h2', { dir: 'auto' }, title), download);
  const body = h('.viewer-body', element);
  body.onclick = ({ target }) => void (target === body && sheet.close());
  fill(sheet.el, head, body);
  sheet.open();
  head.querySelector<HTMLElement>('button:last-child')?.focus({ preventScroll: true });
}
