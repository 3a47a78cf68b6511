// Which agents and apps can read a notebook.
import { badge, h, loadedView } from '../../host/index.ts';
import type { TabParts, TabView } from '../notebook/tab-view.ts';
import type { Readers } from '../routes/index.ts';
import { t } from '../words.ts';

export function readerList({ brain, book }: TabParts): TabView {
  const view = loadedView(brain.ctx, {
    load: () => brain.routes.readReaders(book.id),
    failed: t('permissions_failed'),
    paint: ({ agents, apps }: Readers) =>
      h(
        '.ns-stack',
        h('p.muted', t('permissions_intro')),
        group(
          t('agents'),
          agents.map(({ name, role }) => [
            h('.panel-row-title', h('bdi', name)),
            h('.panel-row-line', h('bdi', role)),
          ]),
        ),
        group(
          t('apps'),
          apps.map(({ name, isOwner, isGlobal }) =>
            h(
              '.ns-row',
              h('bdi.panel-row-title', name),
              isOwner && badge(t('owner'), 'accent'),
              isGlobal && badge(t('global')),
            ),
          ),
        ),
      ),
  });
  let isFirst = true;
  return {
    node: view.node,
    /** Reloads when the tab is selected again. */
    enter() {
      if (!isFirst) void view.reload();
      isFirst = false;
    },
  };
}

const group = (heading: string, rows: (Node | Node[])[]) =>
  h(
    'section.ns-card.ns-stack',
    h('h3', heading),
    rows.length ? rows.map((row) => h('div', row)) : h('p.ns-faint', t('none')),
  );
