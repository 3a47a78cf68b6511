// The log of who used which notebook: people, apps and agents.
import { choiceButtons } from '../../../controls/choice-buttons.ts';
import { button } from '../../../shared/element.ts';
import { joined } from '../../../words/figures.ts';
import { fill, fmtDate, h, loadedView } from '../../host/index.ts';
import type { Brain } from '../brain.ts';
import { costText } from '../notebook/source-facts.ts';
import type { AccessEntry } from '../routes/index.ts';
import { has, t } from '../words.ts';

const actors = ['all', 'user', 'app', 'agent'] as const;

/** Shows the log of one notebook, or of all notebooks if no id is given. */
export function openAccessLog({ ctx, box, routes }: Brain, notebook = '') {
  const list = h('div');
  const chips = choiceButtons({ class: 'segmented', name: () => t('show_only') }, actors, (actor) =>
    button('', t(`actor_${actor}`), () => choose(actor)),
  );

  function choose(actor: (typeof actors)[number]) {
    chips.mark(actor);
    const view = loadedView(ctx, {
      load: () => routes.readAccess(notebook, actor === 'all' ? '' : actor),
      failed: t('access_failed'),
      paint: ({ entries, isAdministrator }) =>
        entries.length
          ? h(
              'ul.panel-rows',
              entries.map((entry) => entryRow(entry, isAdministrator)),
            )
          : h('p.empty', t('no_access')),
    });
    fill(list, view.node);
  }

  const entryRow = (entry: AccessEntry, isAdministrator: boolean) => {
    const action = `action_${entry.action}`;
    return h(
      'li.panel-row',
      h(
        '.set-text',
        h('.panel-row-title', h('bdi', entry.actor), ` · ${has(action) ? t(action) : entry.action}`),
        h(
          '.panel-row-line',
          { dir: 'auto' },
          joined(
            !notebook && entry.notebook_title,
            entry.target,
            entry.detail,
            isAdministrator && entry.model,
            isAdministrator && costText(entry.cost_usd),
          ),
        ),
      ),
      h('span.ns-faint', fmtDate(entry.created_at)),
    );
  };

  choose('all');
  ctx.sheet({
    over: box,
    title: t('access_log'),
    body: h('.ns-stack', chips.node, list),
  });
}
