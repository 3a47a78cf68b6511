// A text box with a counter, built once, so that repainting doesn't disturb the owner's typing.
import { formatNumber } from '../../../words/figures.ts';
import { h, textarea } from '../../kits/making/index.ts';

export function countedBox(
  attributes: { rows: number; maxLength: number; placeholder: string; ariaLabel: string },
  onInput: (text: string) => void,
) {
  const counter = h('span.ns-faint.vd-counter', { dir: 'ltr' });
  const box = textarea({
    ...attributes,
    oninput() {
      onInput(box.value);
      count();
    },
  });
  const count = () =>
    void (counter.textContent = `${formatNumber(box.value.length)} / ${formatNumber(attributes.maxLength)}`);
  count();
  return {
    box,
    node: h('.vd-box', box, counter),
    show(text: string) {
      if (box.value !== text) box.value = text;
      count();
    },
  };
}
