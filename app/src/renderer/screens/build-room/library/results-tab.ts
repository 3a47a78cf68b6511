import { fill, h, repaint } from '../../host/index.ts';
import { icon, select } from '../../kits/making/index.ts';
import { kindWord, type Result } from '../model/result.ts';
import { finder } from '../parts.ts';
import { t } from '../words.ts';
import type { LibraryWindow, TabView } from './tab.ts';

export function resultsTab({ results, actions, close }: LibraryWindow): TabView {
  const all = results();
  let query = '';
  const kinds = [...new Set(all.map(({ kind }) => kind))];
  const kind = select(
    [{ value: '', label: t('cr_wr_all') }, ...kinds.map((value) => ({ value, label: kindWord(value) }))],
    '',
    { onchange: paint, ariaLabel: t('type') },
  );
  const none = h('p.ns-faint', { role: 'status' });
  const list = h('ul.wr-rows', { tabIndex: -1 });

  function paint() {
    const isFound = finder(query);
    const found = all.filter((one) => (!kind.value || kind.value === one.kind) && isFound(one.title));
    fill(none, !found.length && t('cr_wr_no_matches'));
    repaint(list, () => found.map(row));
  }

  function row(result: Result) {
    function open() {
      close();
      actions.showResult(result);
    }
    const title = h('bdi', result.title || t('cr_wr_lib_unnamed'));
    return h('li.ns-row', h('button.ghost.wr-open', { type: 'button', onclick: open }, icon('file'), title));
  }

  return {
    node: h('.ns-stack', h('.ns-row', kind), none, list),
    search(wanted) {
      query = wanted;
      paint();
    },
  };
}
