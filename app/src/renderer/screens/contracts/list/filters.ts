// "Filter and sort" for the list of contracts: each choice changes the list at once.
import { button, field, h, select } from '../../kits/making/index.ts';
import { afterTyping, dateInput, setUnlessFocused, muted, section, textInput } from '../parts.ts';
import type { Shell } from '../shell.ts';
import { t } from '../words.ts';
import { EMPTY_FILTERS, type Filters } from './query.ts';

const ATTENTION = {
  '': 'All',
  follow_up: 'Follow-up due',
  expiring: 'Expires within seven days',
  delivery: 'Delivery issue',
};
const SORTS = {
  newest: 'Newest first',
  oldest: 'Oldest first',
  updated: 'Recently updated',
  expiry: 'Soonest signature expiry',
  follow_up: 'Soonest follow-up date',
};

export function filtersPanel(shell: Shell, change: (changes: { filters: Filters }) => void) {
  const { state, ctx } = shell;
  const boxes = new Map<keyof Filters, HTMLInputElement | HTMLSelectElement>();
  const set = (key: keyof Filters, value: string) =>
    state.filters[key] !== value && change({ filters: { ...state.filters, [key]: value } });

  function row(key: keyof Filters, label: string, make: () => HTMLInputElement | HTMLSelectElement) {
    const box = make();
    boxes.set(key, box);
    return field(t(label), box);
  }
  const date = (key: keyof Filters, label: string) =>
    row(key, label, () => dateInput(state.filters[key], (value) => set(key, value)));
  const text = (key: keyof Filters, label: string) =>
    row(key, label, () => {
      const later = afterTyping(ctx.later, 300, () => set(key, box.value));
      const box = textInput(state.filters[key], later, { maxLength: 120 });
      return box;
    });
  const choice = (key: keyof Filters, label: string, words: Record<string, string>) =>
    row(key, label, () => {
      const options = Object.entries(words).map(([value, word]) => ({ value, label: t(word) }));
      const box = select(options, state.filters[key]);
      box.onchange = () => set(key, box.value);
      return box;
    });

  const node = section(t('Filter and sort'), (body) => {
    body.append(
      h(
        '.ct-fields',
        { 'data-passing': '' },
        date('created_from', 'Created from'),
        date('created_to', 'Created through'),
        date('completed_from', 'Completed from'),
        date('completed_to', 'Completed through'),
        text('folder', 'Folder'),
        text('tag', 'Tag'),
        choice('attention', 'Needs attention', ATTENTION),
        choice('sort', 'Sort', SORTS),
      ),
      h(
        '.ns-row',
        muted(t('Date ranges include the end date and use UTC.')),
        button(t('Clear follow-up filters'), () => change({ filters: EMPTY_FILTERS })),
      ),
    );
  });
  return {
    node,
    update: () => boxes.forEach((box, key) => setUnlessFocused(box, state.filters[key])),
  };
}
