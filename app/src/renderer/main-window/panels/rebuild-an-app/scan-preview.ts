// A dialog that shows the pictures of a capture in full size.
import type { CapturedScreen } from '../../../../shared/records/capture.ts';
import { openDialog } from '../../../controls/open-dialog.ts';
import { button } from '../../../shared/element.ts';
import { h } from '../../../shared/h.ts';
import { t } from '../../../words/capture-words.ts';

export const hasPicture = ({ image }: CapturedScreen) => image.startsWith('data:image/jpeg;base64,');
export const nameOf = ({ title, url }: CapturedScreen) => title || url;

export function openScanPreview(all: CapturedScreen[], selectedId: string) {
  const screens = all.filter(hasPicture);
  if (!screens.length || document.querySelector('dialog[open]')) return;
  let at = Math.max(
    0,
    screens.findIndex(({ id }) => id === selectedId),
  );
  const opener = document.activeElement as HTMLElement | null;
  const heading = h('span', { dir: 'auto' });
  const picture = h('img');
  const position = h('span', { role: 'status' });
  const previous = button(
    '',
    () => t('preview_previous'),
    () => go(-1),
  );
  const next = button(
    '',
    () => t('preview_next'),
    () => go(1),
  );

  function go(by: number) {
    at = Math.min(screens.length - 1, Math.max(0, at + by));
    const screen = screens[at]!;
    heading.textContent = picture.alt = nameOf(screen);
    picture.src = screen.image;
    position.textContent = `${at + 1} / ${screens.length}`;
    previous.disabled = at === 0;
    next.disabled = at === screens.length - 1;
  }

  go(0);
  const dialog = openDialog({
    title: heading,
    class: 'wide sw-enlarged',
    body: [picture, h('.sw-enlarged-foot', { 'data-each-click': '' }, previous, position, next)],
  });
  dialog.node.addEventListener('keydown', ({ key }) => {
    const forward = document.documentElement.dir === 'rtl' ? 'ArrowLeft' : 'ArrowRight';
    if (key === 'ArrowLeft' || key === 'ArrowRight') go(key === forward ? 1 : -1);
  });
  dialog.node.querySelector<HTMLElement>('.modal-close')?.focus();
  void dialog.closed.then(() => opener?.isConnected && opener.focus());
}
