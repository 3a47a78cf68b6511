// The elements of the screen pane: a title bar, and below it the place for the screen.
import { iconButton } from '../../../controls/icon-button.ts';
import { iconEl } from '../../../look/icons.ts';
import { $, button, el } from '../../../shared/element.ts';
import { localize } from '../../../shared/localized-nodes.ts';
import { t } from '../../../words/lookup.ts';
import { scrollFromTitle } from '../../ground/layout/index.ts';

export type ScreenFrame = ReturnType<typeof buildScreenFrame>;

export function buildScreenFrame(press: Record<'task' | 'reload' | 'close', () => unknown>) {
  const title = Object.assign(el('h1', 'name'), { id: 'embed-title', tabIndex: -1 });
  scrollFromTitle(title);
  const meta = el('div', 'meta');
  meta.append(title);

  const taskWords = () => t('embed_task');
  const task = localize(button('screen-task', undefined, press.task), taskWords, 'ariaLabel');
  task.append(iconEl('message', 15), el('span', '', taskWords));
  localize(task, () => t('embed_task_hint'), 'tip');
  const reload = iconButton('refresh', () => t('refresh'), press.reload, 16);
  const close = iconButton('close', () => t('close'), press.close, 16);
  [task.id, reload.id, close.id] = ['btn-embed-task', 'btn-embed-reload', 'btn-embed-close'];

  const head = el('header', 'pane-head');
  head.append(meta, task, reload, close);
  const pane = Object.assign(el('section'), { id: 'embed-pane', ariaLabelledByElements: [title] });
  pane.dataset.keepsFocus = '';
  pane.append(head, el('div'));
  $('view-main').append(pane);

  return {
    pane,
    title,
    /** Replaces the host element each time, so that nothing a previous screen did, or still does, is visible. */
    newHost(...content: Node[]): HTMLElement {
      const host = Object.assign(el('div'), { id: 'embed-host' });
      host.append(...content);
      head.nextElementSibling?.replaceWith(host);
      return host;
    },
  };
}
