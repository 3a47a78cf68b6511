// A searchable list of the notebook's sources, with the selected one beside it, or below it on a narrow screen.
import { panelSearch } from '../../../controls/panel-search.ts';
import { longList } from '../../../shared/long-list.ts';
import { searchable } from '../../../words/searchable.ts';
import { joined } from '../../../words/figures.ts';
import { fill, fmtDay, h } from '../../host/index.ts';
import type { Source } from '../routes/index.ts';
import { t } from '../words.ts';
import { addSources } from './add-sources.ts';
import { sizeText, sourceName, statusBadge } from './source-facts.ts';
import { sourceDetail } from './source-detail.ts';
import type { TabParts, TabView } from './tab-view.ts';

/** Only the fields that a row shows, so that other changes don't redraw it. */
type Row = Pick<
  Source,
  'id' | 'display_name' | 'filename' | 'file_type' | 'size_bytes' | 'uploaded_at' | 'status'
> & { isOpen?: boolean };

const rowOf = ({ id, display_name, filename, file_type, size_bytes, uploaded_at, status }: Source): Row => ({
  id,
  display_name,
  filename,
  file_type,
  size_bytes,
  uploaded_at,
  status,
});

export function sourcesPanel({ brain, book }: TabParts): TabView {
  const list = h('.brain-source-list');
  const empty = h('p.empty');
  const beside = h('.brain-source-beside');
  const adding = addSources(brain, book);
  const rows = longList<Row>(list, sourceRow);
  const choosing = h('.ns-stack');
  let selected = '';
  let detail: ReturnType<typeof sourceDetail> | undefined;
  /** The texts to search, prepared when the sources are read, not at each keystroke. */
  let haystack: { row: Row; text: string }[] = [];

  const search = panelSearch({
    name: () => t('search_sources'),
    value: '',
    onType: () => showList({ anew: true }),
    clearFilters() {},
  });

  function sourceRow(source: Row) {
    const row = h(
      'button.list-row',
      {
        ...{ type: 'button', class: source.isOpen && 'active', onclick: () => select(source.id) },
        ariaCurrent: source.isOpen ? 'true' : null,
      },
      h(
        '.meta',
        h('span.name', { dir: 'auto' }, sourceName(source)),
        h('span.sub', joined(source.file_type, sizeText(source.size_bytes), fmtDay(source.uploaded_at))),
      ),
      statusBadge(source),
    );
    return row;
  }

  function showList(how?: { anew: boolean }) {
    const wanted = searchable(search.input.value.trim());
    const found = haystack.filter(({ text }) => text.includes(wanted));
    rows.show(
      found.map(({ row }) => (row.id === selected ? { ...row, isOpen: true } : row)),
      how,
    );
    empty.hidden = found.length > 0;
    empty.textContent = t(haystack.length ? 'no_match' : 'no_sources');
  }

  function select(id: string) {
    selected = id;
    showList();
    detail = undefined;
    showBeside();
    const isBelow = beside.offsetTop > choosing.offsetTop;
    if (id && isBelow) beside.scrollIntoView();
  }

  function showBeside() {
    const source = book.data.sources.find(({ id }) => id === selected);
    if (!source) {
      detail = undefined;
      if (beside.firstChild === adding.node) return;
      const hadFocus = beside.contains(document.activeElement);
      beside.replaceChildren(adding.node);
      if (hadFocus) search.input.focus({ preventScroll: true });
      return;
    }
    if (detail) return detail.update(source);
    // deleting a source may take long, and another one may be open by then
    detail = sourceDetail(brain, book, source, () => void (selected === source.id && select('')));
    beside.replaceChildren(detail.node);
  }

  function update() {
    const { sources } = book.data;
    haystack = sources.map((source) => ({
      row: rowOf(source),
      text: searchable(`${sourceName(source)}\n${source.summary}`),
    }));
    search.node.hidden = !sources.length;
    showList();
    showBeside();
  }

  update();
  return {
    node: h('.brain-sources', fill(choosing, search.node, list, empty), beside),
    update,
    enter: adding.enter,
    select,
    place() {
      const source = book.data.sources.find(({ id }) => id === selected);
      return source ? sourceName(source) : '';
    },
  };
}
