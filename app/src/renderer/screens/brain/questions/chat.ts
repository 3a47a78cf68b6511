// The tab where the owner asks the notebook questions.
import { keepFields } from '../../../controls/kept-fields.ts';
import { button } from '../../../shared/element.ts';
import { onEnter } from '../../../shared/keys.ts';
import { h, whenSubmitted } from '../../host/index.ts';
import { isReady } from '../notebook/source-facts.ts';
import type { TabParts, TabView } from '../notebook/tab-view.ts';
import { t } from '../words.ts';
import { EFFORTS, LENGTHS, type ChatMessage } from './conversation.ts';
import { chatMessage } from './chat-message.ts';
import { chooseSources } from './source-picker.ts';

const NEAR_END_PX = 40;

export function chatPanel({ brain, book, talk }: TabParts): TabView {
  const { state, options } = talk;
  const log = h('.brain-log', { role: 'log' });
  const messages = new Map<ChatMessage, ReturnType<typeof chatMessage>>();
  const needsSources = h('p.empty', t('chat_needs_sources'));
  const scope = button('', '', () => chooseSources(brain, book, talk));

  function select(name: 'answer_length' | 'search_effort', values: readonly string[]) {
    const choice = h(
      'select',
      { value: options[name] },
      values.map((value) => h('option', { value }, t(`${name}_${value}` as Parameters<typeof t>[0]))),
    );
    choice.onchange = () => void (options[name] = choice.value);
    return h('label.brain-option', h('span.ns-faint', t(name)), choice);
  }

  const box = h('textarea', {
    rows: 2,
    dir: 'auto',
    placeholder: t('ask_placeholder'),
    ariaLabel: t('ask_placeholder'),
  });
  box.onkeydown = onEnter(ask);

  function ask() {
    const question = box.value.trim();
    if (!question) return;
    void kept.sendAway(() => talk.ask(question));
  }

  function update() {
    const ready = book.data.sources.filter(isReady);
    const { sources } = state;
    scope.textContent = sources
      ? t('scope_some', { n: sources.length, total: ready.length })
      : t('scope_all', { n: ready.length });
    needsSources.hidden = ready.length > 0;
  }

  function showSaid() {
    update();
    for (const known of messages.keys()) if (!state.said.includes(known)) messages.delete(known);
    const { scrollTop, clientHeight, scrollHeight } = brain.box;
    const isAtEnd = scrollTop + clientHeight > scrollHeight - NEAR_END_PX;
    for (const said of state.said) {
      const message = messages.get(said) ?? chatMessage(brain, book, said);
      messages.set(said, message);
      message.update();
    }
    const nodes = state.said.map((said) => messages.get(said)!.node);
    const isSame =
      nodes.length === log.childElementCount && nodes.every((node, at) => node === log.children[at]);
    if (!isSame) log.replaceChildren(...nodes);
    // if the owner is reading further up, a growing answer doesn't scroll the chat
    if (isAtEnd || !isSame) showEnd();
  }

  const showEnd = () => void (brain.box.scrollTop = brain.box.scrollHeight);

  const onsubmit = whenSubmitted(() => ask());

  const form = h('form.brain-ask', { onsubmit }, box, h('button.primary', { type: 'submit' }, t('ask')));
  const kept = keepFields(form, {
    ...brain.ctx.copyOf('notebook', `${book.id}/question`),
    ...{ isRecord: false, at: brain.routes.notebookAt(book.id), fields: { box } },
  });
  const tools = h(
    '.ns-row',
    scope,
    select('answer_length', LENGTHS),
    select('search_effort', EFFORTS),
    button('ghost', t('new_chat'), () => {
      talk.beginNew();
      box.focus();
    }),
  );
  talk.onChange(() => form.checkVisibility() && showSaid());
  update();
  return {
    node: h('.ns-stack.brain-chat', tools, log, needsSources, form),
    update,
    enter() {
      showSaid();
      showEnd();
      box.focus({ preventScroll: true });
    },
  };
}
