import { h, type Child } from '../../shared/h.ts';

/** A state in a word or two, beside a name. */
export const badge = (text: string, tone: '' | 'ok' | 'warn' | 'bad' = '') =>
  h('span.ns-badge', { class: tone }, text);

/** In the place of a list that has nothing yet: what will be here, and the first step. */
export const emptyNote = (title: string, ...hint: Child[]) =>
  h(
    '.empty',
    h('strong', title),
    hint.map((part) => (typeof part === 'string' ? h('p', part) : part)),
  );
