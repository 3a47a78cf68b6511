// Lets the owner choose the sources that questions use.
import { button } from '../../../shared/element.ts';
import { h } from '../../host/index.ts';
import type { Brain } from '../brain.ts';
import { openMasking } from '../governance/masking.ts';
import type { OpenNotebook } from '../notebook/open-notebook.ts';
import { isReady, sourceName } from '../notebook/source-facts.ts';
import { t } from '../words.ts';
import type { Conversation } from './conversation.ts';

export function chooseSources(brain: Brain, book: OpenNotebook, talk: Conversation) {
  const { ctx, box } = brain;
  const ready = book.data.sources.filter(isReady);
  const { sources: chosen } = talk.state;
  const rows = ready.map((source) => {
    const tick = h('input', { type: 'checkbox', checked: !chosen || chosen.includes(source.id) });
    return { source, tick, node: h('label.brain-choice', tick, h('bdi', sourceName(source))) };
  });
  const tickAll = (checked: boolean) => rows.forEach(({ tick }) => (tick.checked = checked));
  const ticked = () => rows.filter(({ tick }) => tick.checked).map(({ source }) => source);

  function use() {
    const sources = ticked();
    talk.state.sources = sources.length === ready.length ? undefined : sources.map(({ id }) => id);
    talk.changed();
    sheet.close();
  }

  function mask() {
    const sources = ticked();
    if (sources.length < 2) return ctx.toast(t('scan_needs_two'));
    sheet.close();
    openMasking(brain, book, sources);
  }

  const sheet = ctx.sheet({
    over: box,
    title: t('choose_sources'),
    body: [
      h(
        '.ns-row',
        button('ghost tiny-btn', t('select_all'), () => tickAll(true)),
        button('ghost tiny-btn', t('select_none'), () => tickAll(false)),
      ),
      rows.length ? rows.map(({ node }) => node) : h('p.empty', t('chat_needs_sources')),
    ],
    actions: [
      button('', t('scan_redact_selected'), mask),
      h('button.primary', { type: 'button', onclick: use }, t('use_sources')),
    ],
  });
}
