// Lets the owner choose the sources that questions use.
import { panelSearch } from '../../../controls/panel-search.ts';
import { button } from '../../../shared/element.ts';
import { rowsAnew, USUAL_STEP } from '../../../shared/long-list.ts';
import { searchable } from '../../../words/searchable.ts';
import { fill, h } from '../../host/index.ts';
import type { Brain } from '../brain.ts';
import { openMasking } from '../governance/masking.ts';
import type { OpenNotebook } from '../notebook/open-notebook.ts';
import { isReady, sourceName } from '../notebook/source-facts.ts';
import type { Source } from '../routes/index.ts';
import { t } from '../words.ts';
import type { Conversation } from './conversation.ts';

export function chooseSources(brain: Brain, book: OpenNotebook, talk: Conversation) {
  const { ctx, box } = brain;
  const ready = book.data.sources.filter(isReady);
  const all = ready.map((source) => ({ source, text: searchable(sourceName(source)) }));
  const chosen = new Set(talk.state.sources ?? ready.map(({ id }) => id));
  const ticked = () => ready.filter(({ id }) => chosen.has(id));
  const list = h('div');
  const rows = rowsAnew(() => h('div'), sourceRow);
  const search = panelSearch({
    name: () => t('search_sources'),
    value: '',
    onType: show,
    clearFilters() {},
  });
  search.node.hidden = ready.length <= USUAL_STEP;

  function found() {
    const wanted = searchable(search.input.value.trim());
    return all.filter(({ text }) => text.includes(wanted)).map(({ source }) => source);
  }

  function show() {
    const shown = found();
    const none = () => h('p.empty', t(all.length ? 'no_match' : 'chat_needs_sources'));
    fill(list, shown.length ? rows(shown, search.input.value) : none());
  }

  function sourceRow(source: Source) {
    const tick = h('input', { type: 'checkbox', checked: chosen.has(source.id) });
    tick.onchange = () => chosen[tick.checked ? 'add' : 'delete'](source.id);
    return h('label.brain-choice', tick, h('bdi', sourceName(source)));
  }

  /** Ticks or clears the sources that the search has found. */
  function tickFound(isChosen: boolean) {
    for (const { id } of found()) chosen[isChosen ? 'add' : 'delete'](id);
    show();
  }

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

  show();
  const sheet = ctx.sheet({
    over: box,
    title: t('choose_sources'),
    body: [
      search.node,
      h(
        '.ns-row',
        button('ghost tiny-btn', t('select_all'), () => tickFound(true)),
        button('ghost tiny-btn', t('select_none'), () => tickFound(false)),
      ),
      list,
    ],
    actions: [
      button('', t('scan_redact_selected'), mask),
      h('button.primary', { type: 'button', onclick: use }, t('use_sources')),
    ],
  });
}
