// Which scenarios of the owner's Make account the platform can already run, and what the others lack.
import { literal } from '../../controls/panel-parts.ts';
import { inOwnDirection } from '../../words/isolate.ts';
import { asList, asNumber, asRecord, asText, badge, h, isKeyOf, loadedView } from '../host/index.ts';
import { connectorWhy } from './connector-words.ts';
import type { Tab } from './frame.ts';
import { t } from './words.ts';

const SHOWN_MODULES = 14;

const verdicts = {
  full: ['connectorsCard.verdictFull', 'ok'],
  partial: ['connectorsCard.verdictPartial', 'warn'],
  manual: ['connectorsCard.verdictManual', 'bad'],
} as const;

const records = (list: unknown) => asList(list).map(asRecord);

export function openMigrationReport({ ctx }: Tab) {
  const report = loadedView(ctx, {
    load: async () => {
      try {
        return asRecord(await ctx.get('/api/connections/make/migration-report'));
      } catch (failure) {
        throw new Error(connectorWhy(failure, t('connectorsCard.errMigration')));
      }
    },
    paint: (answer) =>
      h('.ns-stack.conn-wide-gaps', totals(answer, ctx.lang), around(answer), scenarios(answer)),
    failed: t('connectorsCard.errMigration'),
  });
  ctx.sheet({ title: t('connectorsCard.migrationTitle'), body: report.node });
}

function totals(answer: Record<string, unknown>, language: string) {
  const { full, partial, manual, errors, migratable_pct, truncated } = asRecord(answer.totals);
  const share = new Intl.NumberFormat(language, { style: 'percent', maximumFractionDigits: 1 });
  const shown = asList(answer.scenarios).length;
  return h(
    'div',
    h(
      '.ns-row',
      badge(t('connectorsCard.migrateFull', { count: asNumber(full) }), 'ok'),
      badge(t('connectorsCard.migratePartial', { count: asNumber(partial) }), 'warn'),
      badge(t('connectorsCard.migrateManual', { count: asNumber(manual) }), 'bad'),
      asNumber(errors) > 0 && badge(t('connectorsCard.migrateErrors', { count: asNumber(errors) })),
      badge(t('connectorsCard.migratable', { pct: share.format(asNumber(migratable_pct) / 100) }), 'accent'),
    ),
    asNumber(truncated) > 0 &&
      h('p.muted', t('connectorsCard.migrationTruncated', { shown, more: asNumber(truncated) })),
  );
}

/** What the scenarios depend on: webhooks, data stores and connected apps. */
function around({ webhooks, datastores, make_connections, inventory_notes }: Record<string, unknown>) {
  const [hooks, stores] = [asRecord(webhooks), asRecord(datastores)];
  const apps = records(make_connections).map(({ app }) => asText(app));
  const replaced = (words: string, by: unknown) =>
    h('p', h('strong', words), ' – ', h('span', { dir: 'auto' }, asText(by)));
  return [
    asNumber(hooks.count) > 0 &&
      h(
        'section.ns-stack',
        replaced(t('connectorsCard.webhooksCount', { count: asNumber(hooks.count) }), hooks.maps_to),
        records(hooks.items)
          .filter(({ callers, callers_error }) => callers_error || asList(callers).length)
          .map(webhook),
      ),
    asNumber(stores.count) > 0 &&
      replaced(t('connectorsCard.dataStoresCount', { count: asNumber(stores.count) }), stores.maps_to),
    apps.length > 0 && h('p', t('connectorsCard.makeApps'), ' ', h('bdi', apps.join(', '))),
    asList(inventory_notes).length > 0 && h('p.muted', t('connectorsCard.inventoryPartial')),
  ];
}

function webhook({ name, callers, callers_error }: Record<string, unknown>) {
  const words = callers_error ? 'connectorsCard.callersUnreadable' : 'connectorsCard.calledFrom';
  return h(
    'div',
    h('p', h('strong', h('bdi', asText(name))), ' – ', t(words)),
    records(callers).map(({ kind, value, count, hint }) =>
      h(
        '.conn-issue',
        h(
          'p',
          '• ',
          asText(kind),
          ': ',
          literal(asText(value)),
          asNumber(count) > 1 && ` ×${asNumber(count)}`,
        ),
        h('p.ns-faint', t('connectorsCard.whereToChange', { hint: inOwnDirection(asText(hint)) })),
      ),
    ),
  );
}

const scenarios = (answer: Record<string, unknown>) =>
  h('ul.panel-rows', records(answer.scenarios).map(scenario));

function scenario({ name, active, verdict, error, modules: given }: Record<string, unknown>) {
  const modules = records(given).map(({ app, status, maps_to }) => {
    return { app: asText(app), isFine: status === 'core' || status === 'covered', instead: asText(maps_to) };
  });
  const state = asText(verdict);
  const known = isKeyOf(verdicts, state) ? verdicts[state] : null;
  const flow = modules.slice(0, SHOWN_MODULES).map(({ app }) => app);
  const more = modules.length - SHOWN_MODULES;
  const issues = new Map(modules.filter(({ isFine }) => !isFine).map(({ app, instead }) => [app, instead]));
  return h(
    'li.conn-row',
    h(
      '.ns-row',
      h('strong', h('bdi', asText(name))),
      active === true && badge(t('systemsDashboard.active')),
      known ? badge(t(known[0]), known[1]) : badge(t('connectorsCard.verdictError')),
    ),
    !!error && h('p.muted', t('connectorsCard.scenarioUnreadable')),
    flow.length > 0 &&
      h('p', literal(flow.join(' → ')), more > 0 && ` ${t('connectorsCard.moreModules', { count: more })}`),
    [...issues].map(([app, instead]) =>
      h('p.conn-issue', '• ', h('strong', h('bdi', app)), ': ', h('span', { dir: 'auto' }, instead)),
    ),
  );
}
