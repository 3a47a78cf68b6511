// One system: its state, its visitors and its actions.
import { button } from '../../shared/element.ts';
import { formatNumber } from '../../words/figures.ts';
import { badge, h } from '../host/index.ts';
import { nameOf, type DashboardSystem } from './dashboard.ts';
import { roleWords } from './roles.ts';
import { t } from './words.ts';

interface Actions {
  open(): void;
  edit(): void;
  share(): void;
}

export function systemRow(system: DashboardSystem, { open, edit, share }: Actions): HTMLElement {
  const { id, tagline, description, published, published_url, access_role, online_now } = system;
  const name = nameOf(system);
  const action = (text: string, title: string, work: () => void) => {
    const made = button('', text, work);
    made.title = title;
    return made;
  };
  const openIt = action(
    t('open'),
    t(published_url ? 'systemsDashboard.openPublished' : 'systemsDashboard.publishFirst'),
    open,
  );
  openIt.disabled = !published_url;
  const metric = (word: string, value: number) => h('span', `${word} `, h('b', formatNumber(value)));
  const sharing = button('ghost tiny-btn', undefined, share);
  sharing.title = t('systemsDashboard.manageSharing');
  sharing.append(...sharingBadge(system));

  return h(
    'li.panel-row.system-row',
    { dataset: { system: id } },
    h(
      '.set-text',
      h(
        '.panel-row-title.ns-row',
        h('bdi', { title: name, 'data-row-name': '' }, name),
        badge(
          t(published ? 'systemsDashboard.published' : 'systemsDashboard.draft'),
          published ? 'ok' : 'warn',
        ),
        access_role !== 'owner' && badge(roleWords(access_role)),
        sharing,
      ),
      h('p.panel-row-line', h('bdi', tagline || description || id)),
      h(
        '.system-metrics.ns-faint',
        metric(t('systemsDashboard.h24'), system.visitors_24h),
        metric(t('systemsDashboard.d7'), system.visitors_7d),
        metric(t('systemsDashboard.d30'), system.visitors_30d),
        h(
          'span',
          h('span.system-dot', { class: online_now > 0 && 'lit' }),
          metric(t('systemsDashboard.online'), online_now),
        ),
      ),
      h(
        '.system-foot',
        published_url
          ? h('bdi.literal', { dir: 'ltr', title: published_url }, published_url)
          : h('span.ns-faint', t('systemsDashboard.notPublished')),
        h(
          '.panel-row-actions',
          openIt,
          action(t('edit'), t('systemsDashboard.editSystem'), edit),
          action(t('systemsDashboard.colSharing'), t('systemsDashboard.manageSharing'), share),
        ),
      ),
    ),
  );
}

function sharingBadge({ shared_with, shared_pending }: DashboardSystem) {
  if (!shared_with) return [badge(t('systemsDashboard.private'))];
  return [
    badge(t('systemsDashboard.shared', { count: formatNumber(shared_with) }), 'accent'),
    ...(shared_pending ? [h('span.ns-faint', t('systemsDashboard.pending', { count: shared_pending }))] : []),
  ];
}
