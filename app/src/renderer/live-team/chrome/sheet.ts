// A modal box in the middle of the page.
import { fill, h, type Child } from '../../shared/h.ts';
import { t } from '../words/words.ts';
import { focusBack } from './focus-back.ts';
import { iconButton } from './icon-button.ts';
import { joinLayers, type LayerName } from './layers.ts';

interface Sheet {
  el: HTMLDialogElement;
  isOpen(): boolean;
  open(): void;
  /** Closes the box and returns the focus to the element that had it before. */
  close(): void;
  /** The box's heading with its close button. */
  head(...title: Child[]): HTMLElement;
}

interface Options {
  /** While this is true, the owner can't close the box. */
  isBusy?(): boolean;
  closed?(): void;
  /** The element to focus after closing if the one that had the focus before is gone. */
  fallback?(): HTMLElement | undefined;
}

export function makeSheet(
  layer: LayerName,
  spec: string,
  { isBusy = () => false, closed, fallback }: Options = {},
): Sheet {
  const el = h(`dialog.sheet-box.${spec}` as 'dialog');
  let back: Element | null = null;
  const byHand = () => isBusy() || sheet.close();
  const sheet: Sheet = {
    el,
    isOpen: () => el.open,
    open() {
      if (el.open) return;
      back = document.activeElement;
      document.body.append(el);
      el.showModal();
    },
    close() {
      if (!el.open) return;
      el.close();
      el.remove();
      if (!focusBack(back)) focusBack(fallback?.());
      closed?.();
    },
    head: (...title) => fill(h('header.sheet-head'), ...title, iconButton('close', t('close'), byHand)),
  };
  el.addEventListener('cancel', (event) => event.preventDefault()); // `chrome/layers.ts` handles Escape
  el.addEventListener('pointerdown', ({ target }) => void (target === el && byHand()));
  joinLayers(layer, { isOpen: sheet.isOpen, close: byHand, leave: sheet.close, holdsKeys: true });
  return sheet;
}
