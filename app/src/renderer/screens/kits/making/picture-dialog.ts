// Shows the pictures of a set one at a time, large.
import { h, type Child, type ScreenContext } from '../../host/index.ts';
import { fill } from '../../../shared/h.ts';
import { button } from './elements.ts';
import { t } from './words.ts';

interface PictureSet {
  /** The pictures' addresses, which the page must be allowed to load. */
  urls: string[];
  caption?(index: number): Child;
  /** Width by height, such as "9 / 16". */
  aspect?: string;
}

/** Resolves when the dialog closes. Arrow keys step through the set and stop at its ends. */
export async function picturesDialog(host: ScreenContext, { urls, caption, aspect }: PictureSet) {
  let at = 0;
  const picture = h('img.ck-picture', { alt: '', style: aspect ? { aspectRatio: aspect } : {} });
  const text = h('p.ns-faint', { dir: 'auto' });
  const counter = h('span.ns-faint', { role: 'status' });
  const previous = button('', () => show(at - 1), { icon: 'chevron', title: t('cr_gr_prev') });
  const next = button('', () => show(at + 1), { icon: 'chevron', title: t('cr_gr_next') });

  function show(index: number) {
    if (index < 0 || index >= urls.length) return;
    at = index;
    picture.src = urls[at] ?? '';
    counter.textContent = `${at + 1} / ${urls.length}`;
    fill(text, caption?.(at));
    previous.disabled = at === 0;
    next.disabled = at === urls.length - 1;
  }

  const opened = host.dialog({
    title: t('cr_gr_preview'),
    class: 'wide',
    body: [
      picture,
      urls.length > 1 && h('.ns-row.ck-steps', { 'data-each-click': '' }, previous, counter, next),
      text,
    ],
    actions: button(t('close'), () => opened.close(), { kind: 'primary' }),
  });
  opened.node.addEventListener('keydown', ({ key }) => {
    const along = host.rtl ? -1 : 1;
    const step = { ArrowRight: along, ArrowDown: along, ArrowLeft: -along, ArrowUp: -along }[key];
    if (step) show(at + step);
  });
  show(at);
  await opened.closed;
}
