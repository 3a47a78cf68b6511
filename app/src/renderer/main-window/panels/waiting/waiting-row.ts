// Parts shared by the rows of the waiting list. A row is built once and painted often: unchanged parts are left alone,
// together with their focus, selection and unfolded text.
import { panelRow } from '../../../controls/panel-parts.ts';
import { iconEl } from '../../../look/icons.ts';
import { el, type Words } from '../../../shared/element.ts';
import type { PlatformTime } from '../../../shared/platform-time.ts';
import { relTime } from '../../../words/relative-time.ts';

export interface Item<Shown> {
  element: HTMLElement;
  paint(shown: Shown): void;
}

interface RowContent {
  who: Words;
  time?: PlatformTime;
  texts: HTMLElement[];
}

export function itemFrame(icon: string, className: string) {
  const { row, text, actions } = panelRow(iconEl(icon, 16));
  actions.remove(); // this list places the buttons below the text
  row.classList.add('waiting-item', className);
  return { element: row, text };
}

let rowsMade = 0;

/** The content of a row. A click anywhere in it calls `open`. For the keyboard, its title is a button. */
export function waitingRow(open: () => unknown) {
  const element = el('div', 'waiting-row');
  const head = element.appendChild(el('button', 'waiting-head panel-row-title'));
  const body = element.appendChild(el('div', 'waiting-texts'));
  body.id = `waiting-texts-${++rowsMade}`;
  head.setAttribute('aria-describedby', body.id);
  element.onclick = ({ target }) => {
    const isSelecting = target !== head && getSelection()?.containsNode(body, true) && String(getSelection());
    if (!isSelecting) void open();
  };

  function show({ who, time, texts }: RowContent) {
    head.replaceChildren(
      el('bdi', 'waiting-who', who),
      el('time', '', () => relTime(time)),
    );
    body.replaceChildren(...texts);
    texts[0]!.dataset.rowName = ''; // screen readers name the row by this text: an agent may have several rows
  }
  return { element, show };
}

/**
 * A row of buttons. If its buttons are removed or disabled, the row itself keeps the focus, so that Tab continues from
 * there.
 */
export function controlRow(className = 'card-actions') {
  const element = el('div', className);
  element.tabIndex = -1;
  const holdFocus = () => element.contains(document.activeElement) && element.focus({ preventScroll: true });
  return {
    element,
    replace(buttons: HTMLButtonElement[]) {
      holdFocus();
      element.replaceChildren(...buttons);
    },
    disable(disabled: boolean) {
      if (disabled) holdFocus();
      for (const button of element.querySelectorAll('button')) button.disabled = disabled;
    },
  };
}
