// The control for the text size. The main process stores it and applies it to all pages in or beside this window.
import { button, el } from '../../../shared/element.ts';
import { qv2 } from '../../../shared/qv2.ts';
import { localize } from '../../../words/bound-texts.ts';
import { lookupLanguage, t, type WordKey } from '../../../words/lookup.ts';

type ZoomAction = Parameters<typeof qv2.zoom>[0];

/** The control for the text size. Call it only once: the control follows changes by itself. */
export function textSizeControl(): HTMLElement {
  const size = el('output');
  const control = el('div', 'text-size');
  control.dataset.eachClick = '';

  async function ask(action: ZoomAction) {
    try {
      const level = await qv2.zoom(action);
      localize(size, () => (1.2 ** level).toLocaleString(lookupLanguage(), { style: 'percent' }));
    } catch (failure) {
      console.error('The size of text is not known', failure);
    }
  }
  const step = (text: string, action: ZoomAction, name: WordKey) => {
    const made = button('', text, () => ask(action));
    made.dir = 'ltr';
    return localize(made, () => t(name), 'ariaLabel');
  };
  const readWhenSeen = () => void (control.checkVisibility() && ask('get'));

  control.append(step('A−', 'out', 'kb_zoom_out'), size, step('A+', 'in', 'kb_zoom_in'));
  new ResizeObserver(readWhenSeen).observe(control);
  window.addEventListener('resize', readWhenSeen);
  return control;
}
