// Every connection with the agents that may use it. A click on an agent shares the connection or stops sharing it, at
// once.
import { button } from '../../shared/element.ts';
import { firstRows, grownList } from '../../shared/long-list.ts';
import { rowsById } from '../../shared/rows-by-id.ts';
import { panelRows } from '../../controls/panel-parts.ts';
import { asRecord, asText, badge, h, listIn, loadedView, openAddress } from '../host/index.ts';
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

export function sharingTab({ ctx, sharedLists, line, clear, sayFailed }: Tab): TabPane {
  const granted = new Map<string, Set<string>>();
  const initiative = h('details', { hidden: true });
  const initiativeAgents = h('.ns-row.conn-access');
  initiative.append(
    h('summary', t('agentSharing.initiativeQuestion')),
    h('p.muted', t('agentSharing.initiativeBody')),
    initiativeAgents,
  );
  let roster: Agent[] = [];
  const drawn = firstRows(4); // few at first: each has a button for every agent

  const socialRows = panelRows(socialRow);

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
    paint({ connections, agents, social }) {
      roster = agents;
      granted.clear();
      paintInitiative();
      if (!connections.length && !social.length) return h('p.empty', t('agentSharing.intro'));
      return h(
        '.ns-stack.conn-wide-gaps',
        h('div', h('h2', t('agentSharing.title')), h('p.muted', t('agentSharing.intro'))),
        connectionRows(connections),
        initiative,
        social.length > 0 && h('section', h('h3', t('agentSharing.socialTitle')), socialRows(social)),
      );
    },
    failed: t('agentSharing.errLoad'),
  });

  function connectionRows(connections: Connection[]) {
    const list = h('ul.panel-rows');
    let left = connections;
    function drop(id: string) {
      left = left.filter((one) => one.id !== id);
      rows.show(left);
    }
    const { show } = rowsById<Connection>(list, (one) => ({ row: connectionRow(one, drop) }));
    const rows = grownList(list, show, drawn);
    rows.show(left);
    return list;
  }

  function connectionRow({ id, provider, name, status, covers }: Connection, drop: (id: string) => void) {
    const isActive = status === 'active';
    const isOver = ['needs_reconnect', 'expired'].includes(status);
    const state = isOver ? t('socialConnect.card.needsReconnect') : status;
    const scope = badge(covers);
    scope.dataset.tip = t('agentSharing.scopeTitle');
    const access = agentChips(ctx, {
      agents: sharedLists.workers,
      read: async () => (await sharedLists.inTurn(() => readGrants(ctx, id))).agents,
      change(agentId, isShared) {
        clear();
        return shareWith(ctx, id, agentId, isShared);
      },
      noAgents: t('agentSharing.noAgents'),
      off: !isActive,
      sayFailed: (failure) => sayFailed(failure, t('agentSharing.errUpdate')),
      onChange(agents) {
        granted.set(id, agents);
        paintInitiative();
      },
      onGone: () => drop(id),
    });
    return h(
      'li.conn-row',
      { dataset: { connection: id } },
      h(
        '.ns-row',
        providerTile(provider),
        h('strong', h('bdi', { 'data-row-name': '' }, name)),
        h('bdi.literal.ns-faint', provider),
        !isActive && badge(state, 'warn'),
        !!covers && scope,
      ),
      access.node,
    );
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

  /** Lists the agents that may use some connection: only they can notice something in it by themselves. */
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

  return { node: h('.ns-stack', line, view.node), load: view.reload };
}
