import { busyButton } from '../../controls/busy-button.ts';
import { h, type Child } from '../../shared/h.ts';
import { t } from '../../words/lookup.ts';

/** A status in a word or two, beside a name. */
export const badge = (text: string, tone: '' | 'accent' | 'ok' | 'warn' | 'bad' = '') =>
  h('span.ns-badge', { class: tone }, text);

/** Shown in place of an empty list: what will be here, and the first step. */
export const emptyNote = (title: string, ...hint: Child[]) =>
  h(
    '.empty',
    h('strong', title),
    hint.map((part) => (typeof part === 'string' ? h('p', part) : part)),
  );

/** Shown in place of what is loading. */
export const waitingNote = (text = t('loading_short')) =>
  h('p.load-note', { role: 'status' }, h('span.spinner'), text);

/** Shown in place of what couldn't be loaded: why, in one sentence, and a button that tries again. */
export const failNote = (why: string, retry: () => unknown) =>
  h('.fail-note', h('p.empty', { role: 'alert' }, why), busyButton('ghost', t('request_retry'), retry));

/** Shown in place of cards that are loading: a line that says so, and the outlines of cards. */
export const skeletons = (count: number, text = t('loading_short')) =>
  h(
    '.ns-stack.ns-waiting',
    waitingNote(text),
    h(
      '.ns-cards',
      Array.from({ length: count }, () => h('.ns-skeleton')),
    ),
  );
