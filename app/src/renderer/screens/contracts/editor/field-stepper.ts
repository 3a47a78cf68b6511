// Steps from field to field in reading order. The stepper isn't rebuilt when fields change: with hundreds of fields,
// that would slow down each click.
import { button, h, select as choice } from '../../kits/making/index.ts';
import type { View } from '../parts.ts';
import type { Field } from '../records.ts';
import { t } from '../words.ts';
import type { Editing } from './editing.ts';
import { inReadingOrder } from './reading-order.ts';

export const pageOf = ({ page }: Field) => `${t('Page')} ${page + 1}`;

export function fieldStepper({ editor, select }: Editing, selectField: (id: string) => void) {
  let all: Field[] = [];
  let labels: string[] = [];
  const at = () => all.findIndex(({ id }) => id === editor.selected);

  const box = choice([], '', { ariaLabel: t('Select field'), class: 'ns-grow' });
  box.onchange = () => selectField(all[box.selectedIndex]!.id);
  function step(sign: string, word: string, by: number) {
    const go = () => {
      const to = all[at() + by];
      if (to) selectField(to.id);
    };
    const made = button(h('span', { ariaHidden: 'true' }, sign), go, { title: t(word), small: true });
    made.ariaLabel = t(word);
    made.dataset.eachClick = '';
    return made;
  }
  const up = step('↑', 'Previous field', -1);
  const down = step('↓', 'Next field', 1);
  /** Closes the form and gives the focus back to the field on its page. */
  function close() {
    const id = CSS.escape(editor.selected);
    select('');
    document.querySelector<HTMLElement>(`.ct-box[data-id="${id}"]`)?.focus();
  }
  const cross = button('', close, { icon: 'close', title: t('Close field editor'), small: true });
  const node = h('.ct-way', box, up, down, cross);

  function update() {
    all = inReadingOrder(editor.spec);
    const now = at();
    node.hidden = now < 0;
    if (now < 0) return;
    const shown = labels;
    labels = all.map((field, index) => `${index + 1}/${all.length} · ${field.label} · ${pageOf(field)}`);
    for (const [index, label] of labels.entries()) {
      const option = box.options[index] ?? box.appendChild(h('option'));
      if (shown[index] !== label) option.text = label;
    }
    box.length = all.length;
    box.selectedIndex = now;
    up.disabled = !now;
    down.disabled = now === all.length - 1;
  }
  return { node, update } satisfies View;
}
