// The frame of the large view: its head, its content and its buttons. Each opening of the view makes a new frame.
import { h } from '../../host/index.ts';
import { t } from '../words.ts';
import type { LargeView } from './open-view.ts';

export interface Frame {
  head: HTMLElement;
  asks: HTMLElement;
  picks: HTMLElement;
  view: HTMLElement;
  strip: HTMLElement;
  /** The label of the back button, which names the view that the button leads to. */
  backWord(): string;
  close(): void;
  open(next: LargeView, from?: HTMLElement): void;
  /** Call this after a choice that changes what is shown. */
  repaint(): void;
}

/** Draws the content of the frame. `end` is called when the frame gets other content. */
export interface Filling {
  paint(): void;
  end?(): void;
}

export const backButton = ({ backWord, close }: Frame) =>
  h('button.ghost.core-back', { type: 'button', dataset: { act: 'back' }, onclick: close }, backWord());

export const newPlaces = () => ({
  head: h('header.core-large-head'),
  asks: h('div.core-large-asks'),
  picks: h('div.core-picks'),
  view: h('div.core-large-content'),
  strip: h('nav.core-strip', { ariaLabel: t('boardTitle') }),
});
