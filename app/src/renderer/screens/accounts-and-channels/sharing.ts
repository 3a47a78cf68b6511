// Every connection with the agents that may use it. A click on an agent starts or stops the sharing at once.
import { button } from '../../shared/element.ts';
import { firstRows, grownList } from '../../shared/long-list.ts';
import { rowsById, type LiveRow } from '../../shared/rows-by-id.ts';
import { whenDifferent } from '../../shared/when-different.ts';
import { panelRows } from '../../controls/panel-parts.ts';
import { asRecord, asText, badge, fill, h, listIn, loadedView, openAddress } from '../host/index.ts';
import { inOwnDirection } from '../../words/isolate.ts';
import { providerTile, readGrants, scopeSummary, shareWith } from '../kits/connections/index.ts';
import { agentChips } from './agent-chips.ts';
import { readScope, scopeText } from './drive-scope.ts';
import type { Agent, Tab, TabPane } from './frame.ts';
import { t } from './words.ts';

const readConnection = (entry: unknown) => {
  const { id, provider, label, status, scope } = asRecord(entry);
  return {
    id: asText(id),
    provider: asText(provider),
    name: asText(label) || asText(provider),
    status: asText(status) || 'active',
    covers: provider === 'google_drive' ? scopeText(readScope(scope)) : scopeSummary(scope, 6),
  };
};

type Connection = ReturnType<typeof readConnection>;

const readSocial = (entry: unknown) => {
  const { platform, provider, username, display_name, name, label, id } = asRecord(entry);
  return {
    platform: asText(platform) || asText(provider),
    name: [username, name, display_name, label, id].map(asText).find(Boolean) ?? '',
  };
};

export function sharingTab({ ctx, sharedLists, clear, sayFailed }: Tab): TabPane {
  const granted = new Map<string, Set<string>>();
  const initiative = h('details', { hidden: true });
  const initiativeAgents = h('.ns-row.conn-access');
  initiative.append(
    h('summary', t('agentSharing.initiativeQuestion')),
    h('p.muted', t('agentSharing.initiativeBody')),
    initiativeAgents,
  );
  let roster: Agent[] = [];
  let connections: Connection[] = [];
  const access = new Map<string, ReturnType<typeof agentChips>>();
  const list = h('ul.panel-rows');
  const { show } = rowsById<Connection>(list, connectionRow);
  const rows = grownList(list, show, firstRows(2)); // only a few rows at first: each row has a button for every agent

  const socialRows = panelRows(socialRow);
  const socialPart = h('section');
  const page = h(
    '.ns-stack.conn-wide-gaps',
    h('div', h('h2', t('agentSharing.title')), h('p.muted', t('agentSharing.intro'))),
    list,
    initiative,
    socialPart,
  );

  const view = loadedView(ctx, {
    async load() {
      const [answer, agents, social] = await Promise.all([
        ctx.get('/api/connections/instances'),
        sharedLists.workers(),
        ctx.get('/api/connections/zernio/status?refresh=false').catch(() => ({})),
      ]);
      const { instances, items } = asRecord(answer);
      return {
        connections: (Array.isArray(instances) ? instances : listIn(items, 'items')).map(readConnection),
        agents,
        social: listIn(social, 'accounts').map(readSocial),
      };
    },
    paint({ connections: all, agents, social }) {
      roster = agents;
      for (const { load } of access.values()) load();
      showConnections(all);
      if (!all.length && !social.length) return h('p.empty', t('agentSharing.intro'));
      fill(socialPart, h('h3', t('agentSharing.socialTitle')), socialRows(social)).hidden = !social.length;
      return page;
    },
    failed: t('agentSharing.errLoad'),
  });

  function showConnections(left: Connection[]) {
    connections = left;
    const ids = new Set(left.map(({ id }) => id));
    for (const id of [...access.keys()].filter((one) => !ids.has(one))) {
      access.delete(id);
      granted.delete(id);
    }
    rows.show(left);
    paintInitiative();
  }

  function connectionRow(connection: Connection): LiveRow<Connection> {
    const { id } = connection;
    const about = h('.ns-row');
    const whenOther = whenDifferent();
    let isActive = true;
    const chips = agentChips(ctx, {
      agents: sharedLists.workers,
      inSight: sharedLists.inSight,
      read: async () => (await readGrants(ctx, id)).agents,
      change(agentId, isShared) {
        clear();
        return shareWith(ctx, id, agentId, isShared);
      },
      noAgents: t('no_active_agents'),
      isOff: () => !isActive,
      sayFailed: (failure) => sayFailed(failure, t('agentSharing.errUpdate')),
      onChange(agents) {
        granted.set(id, agents);
        paintInitiative();
      },
      onGone: () => showConnections(connections.filter((one) => one.id !== id)),
    });
    access.set(id, chips);

    function update(now: Connection) {
      isActive = now.status === 'active';
      whenOther(now, () => fill(about, aboutOf(now)));
    }
    update(connection);
    return { row: h('li.conn-row', { dataset: { connection: id } }, about, chips.node), update };
  }

  function aboutOf({ provider, name, status, covers }: Connection) {
    const isOver = ['needs_reconnect', 'expired'].includes(status);
    const state = isOver ? t('socialConnect.card.needsReconnect') : status;
    const scope = badge(covers);
    scope.dataset.tip = t('agentSharing.scopeTitle');
    return [
      providerTile(provider),
      h('strong', h('bdi', { 'data-row-name': '' }, name)),
      h('bdi.literal.ns-faint', provider),
      status !== 'active' && badge(state, 'warn'),
      !!covers && scope,
    ];
  }

  function socialRow({ platform, name }: ReturnType<typeof readSocial>) {
    const open = badge(t('agentSharing.socialBadge'));
    open.dataset.tip = t('agentSharing.socialHint');
    return h(
      'li.conn-row.ns-row',
      providerTile(platform),
      h('strong', h('bdi', name)),
      h('bdi.literal.ns-faint.ns-grow', platform),
      open,
    );
  }

  /** Lists the agents that may use a connection, because only these can report news from it on their own. */
  function paintInitiative() {
    const able = roster.filter(({ id }) => [...granted.values()].some((agents) => agents.has(id)));
    const shown = able.map(({ id }) => id).join();
    initiative.hidden = !able.length;
    if (initiativeAgents.dataset.shown === shown) return;
    initiativeAgents.dataset.shown = shown;
    initiativeAgents.replaceChildren(
      ...able.map(({ id, name }) =>
        button('', t('agentSharing.initiativeLink', { name: inOwnDirection(name) }), () =>
          openAddress(`/agents?agent=${encodeURIComponent(id)}&settings=behavior`),
        ),
      ),
    );
  }

  return { node: view.node, load: view.reload };
}
