import type { PreviewState } from '../../../../shared/records/preview.ts';
import { iconButton } from '../../../controls/icon-button.ts';
import { el } from '../../../shared/element.ts';
import { t, type WordKey } from '../../../words/lookup.ts';

export type BarAction = 'back' | 'forward' | 'reload' | 'browser';

/** The bar with back, forward and reload, the address, and the button for the system's browser. */
export function previewBar(onPress: (action: BarAction) => unknown) {
  const barButton = (action: BarAction, icon: string, word: WordKey, ...marks: string[]) => {
    const button = iconButton(
      icon,
      () => t(word),
      () => onPress(action),
      15,
    );
    button.classList.add('preview-btn', ...marks);
    return button;
  };
  const back = barButton('back', 'chevron', 'preview_back', 'mirrored', 'preview-flip-back');
  const forward = barButton('forward', 'chevron', 'preview_forward', 'mirrored', 'preview-flip-forward');
  for (const one of [back, forward]) one.dataset.eachClick = '';
  const reload = barButton('reload', 'refresh', 'preview_reload');
  const address = el('span', 'preview-address');
  const element = el('div', 'preview-bar');
  element.dataset.tipsAbove = ''; // tooltips open above: the page below the bar would cover them
  element.append(back, forward, reload, address, barButton('browser', 'external', 'preview_browser'));

  function say(text: string, url: string, direction: 'ltr' | 'auto', loading: boolean) {
    address.textContent = text;
    address.dir = direction;
    address.dataset.tip = url;
    address.classList.toggle('loading', loading);
  }

  return {
    element,
    showPage(state: Pick<PreviewState, 'url' | 'loading' | 'back' | 'forward'>) {
      say(hostAndPath(state.url), state.url, 'ltr', state.loading);
      const pressed = [back, forward].find((button) => button === document.activeElement);
      back.disabled = !state.back;
      forward.disabled = !state.forward;
      if (pressed?.disabled) reload.focus();
    },
    showDocument(url: string, name: string) {
      element.classList.add('doc');
      say(name, url, 'auto', false);
    },
  };
}

function hostAndPath(url: string): string {
  if (!URL.canParse(url)) return url;
  const { host, pathname } = new URL(url);
  return pathname === '/' ? host : host + pathname;
}
