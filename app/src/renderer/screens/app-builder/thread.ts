// The messages of the conversation. Unchanged messages keep their nodes, and with them the owner's text selection.
import { md } from '../../shared/screen-markdown/md.ts';
import { fill, h } from '../host/index.ts';
import { errorNote } from '../kits/making/index.ts';
import type { BuildMessage } from './routes.ts';
import { t } from './words.ts';

export function threadView() {
  const trouble = h('div');
  const list = h('ol.studio-messages');
  const empty = h('div');
  let shown: BuildMessage[] = [];

  function show(messages: BuildMessage[], emptyText: string) {
    const changed = shown.findIndex(
      ({ role, shown: text }, at) => role !== messages[at]?.role || text !== messages[at].shown,
    );
    const kept = changed < 0 ? shown.length : changed;
    while (list.children.length > kept) list.lastElementChild?.remove();
    list.append(...messages.slice(kept).map(messageRow));
    shown = messages;
    fill(empty, !messages.length && h('p.empty.ck-lines', emptyText));
  }

  return {
    node: h('div', trouble, list, empty),
    show,
    wait: (waiting: HTMLElement) => void fill(empty, waiting),
    /** Shows the failure above the messages. */
    fail(failure: unknown, retry: () => unknown) {
      fill(trouble, errorNote(failure, retry, t('cr_st_chat_failed')));
      fill(empty);
    },
    recover: () => void fill(trouble),
  };
}

const messageRow = ({ role, shown }: BuildMessage) =>
  role === 'user' ? h('li.studio-said', h('p.ck-said.ck-lines', { dir: 'auto' }, shown)) : h('li', md(shown));
