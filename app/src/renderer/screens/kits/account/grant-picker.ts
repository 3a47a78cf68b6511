// Check boxes for the agents and apps that may use something, such as a secret. They only change the given sets, which
// the caller saves.
import type { KeptFields } from '../../../controls/kept-fields.ts';
import { tabs } from '../../../controls/tabs.ts';
import { button } from '../../../shared/element.ts';
import { badge, fill, h } from '../../host/index.ts';
import type { Named } from './pools.ts';
import { t } from './words.ts';

/** The chosen agents and apps. Ids that aren't offered, such as those of another business, stay until "Clear all". */
export interface Grants {
  agents: Set<string>;
  apps: Set<string>;
}

/** Build the picker once the grants and all agents and apps (`pools`) were read. Without `apps` there are no tabs. */
function grantPicker(pools: { agents: Named[]; apps?: Named[] }, chosen: Grants): HTMLElement {
  const agents = choice(pools.agents, chosen.agents, t('secretsCard.noAgents'));
  if (!pools.apps) return agents.node;
  const apps = choice(pools.apps, chosen.apps, t('secretsCard.noApps'));
  const tab = (id: string, name: string, { node, count }: typeof agents) => {
    return { id, label: [name, count], paint: (panel: HTMLElement) => panel.append(node) };
  };
  return tabs([tab('agents', t('agents'), agents), tab('apps', t('apps'), apps)]).node;
}

/**
 * A picker, empty until `show` gets the current grants. Give its `fields` to the working copy of the form around it,
 * which then stores the owner's unsaved choices.
 */
export function keptGrants() {
  const chosen: Grants = { agents: new Set(), apps: new Set() };
  const given = new Set<keyof Grants>();
  let pools: Parameters<typeof grantPicker>[0] | undefined;
  const node = h('div');
  const draw = () => void (pools && fill(node, grantPicker(pools, chosen)));

  const ticks = (kind: keyof Grants) => ({
    get: () => (given.has(kind) ? [...chosen[kind]].sort() : undefined),
    set(ids: unknown) {
      given.add(kind);
      chosen[kind] = new Set(ids as string[]);
      draw();
    },
  });
  return {
    node,
    fields: { agents: ticks('agents'), apps: ticks('apps') },
    chosen,
    show(all: typeof pools, { agents, apps }: Grants, kept: KeptFields) {
      pools = all;
      kept.mergeRecord({ agents: [...agents].sort(), apps: [...apps].sort() });
      draw();
    },
  };
}

/** One check box for each item. Ticking changes `selected` itself. */
export function checks(items: Named[], selected: Set<string>, empty: string): HTMLElement {
  if (!items.length) return h('p.muted', empty);
  const rows = items.map(({ id, name }) => {
    const box = h('input', { type: 'checkbox', checked: selected.has(id) });
    box.onchange = () => (box.checked ? selected.add(id) : selected.delete(id));
    return h('label.list-row', box, h('bdi', name || id));
  });
  return h('.acc-checks', rows);
}

/** Check boxes for all agents or all apps, how many of them are ticked, and a button that ticks or clears them all. */
function choice(pool: Named[], chosen: Set<string>, empty: string) {
  const count = badge('');
  const summary = h('span.ns-faint.ns-grow');
  const list = h('div', { onchange: paintCounts }, checks(pool, chosen, empty));
  const isAllChosen = () => pool.every(({ id }) => chosen.has(id));

  const bulk = button('ghost tiny-btn', '', () => {
    if (isAllChosen()) chosen.clear();
    else for (const { id } of pool) chosen.add(id);
    fill(list, checks(pool, chosen, empty));
    paintCounts();
  });

  function paintCounts() {
    const selected = pool.filter(({ id }) => chosen.has(id)).length;
    fill(count, selected).hidden = !selected;
    fill(summary, t('secretsCard.selectedCount', { selected, total: pool.length }));
    fill(bulk, t(isAllChosen() ? 'secretsCard.clearAll' : 'secretsCard.selectAll'));
  }

  paintCounts();
  return { count, node: h('.acc-choice', pool.length > 0 && h('.ns-row', summary, bulk), list) };
}
