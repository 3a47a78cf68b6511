// The business's accounts on social networks: connected in the browser, linked to agents, and limited by the plan's slots.
import { route } from '../../../shared/platform-path.ts';
import { busyButton } from '../../controls/busy-button.ts';
import { button } from '../../shared/element.ts';
import { isolated } from '../../words/isolated.ts';
import { dollars, joined } from '../../words/figures.ts';
import {
  asList,
  asRecord,
  asText,
  badge,
  emptyNote,
  fill,
  h,
  listIn,
  loadedView,
  openAddress,
  readFailure,
} from '../host/index.ts';
import { checks, status, statusLine } from '../kits/account/index.ts';
import { networkTile } from '../kits/social/index.ts';
import type { Agent, Tab, TabPane } from './frame.ts';
import { head } from './parts.ts';
import { readSlots, type Slots } from './slots.ts';
import { has, t } from './words.ts';

type Account = ReturnType<typeof readAccount>;
type Network = ReturnType<typeof readNetwork>;

const readAccount = (entry: unknown) => {
  const { account_id, platform, display_name, username, status, profile_url } = asRecord(entry);
  return {
    id: asText(account_id),
    platform: asText(platform),
    name: asText(display_name) || asText(username) || asText(platform),
    username: asText(username),
    isLost: status === 'needs_reconnect',
    page: asText(profile_url),
  };
};

const readNetwork = (entry: unknown) => {
  const { id, label, capabilities = ['carousel'] } = asRecord(entry);
  return { id: asText(id), label: asText(label) || asText(id), abilities: asList(capabilities).map(asText) };
};

export function socialTab({ ctx, pools, line, clear, sayFailed, openAndWait }: Tab): TabPane {
  const refused = statusLine();
  let editor: { id: string; name: string; node: HTMLElement } | undefined;
  let quantity = 1;
  let slots: Slots = readSlots({});

  const view = loadedView(ctx, {
    key: 'zernio',
    async load() {
      const [answer, agents] = await Promise.all([
        ctx.get('/api/connections/zernio/status?refresh=true'),
        pools.workers(),
      ]);
      const { configured, entitlement } = asRecord(answer);
      return {
        isSetUp: configured === true,
        accounts: listIn(answer, 'accounts').map(readAccount),
        networks: listIn(answer, 'platforms').map(readNetwork),
        slots: entitlement ? readSlots(entitlement) : slots,
        agents,
      };
    },
    paint(answer, remembered) {
      slots = answer.slots;
      if (!remembered && slots.canConnect) status(refused);
      return h(
        '.ns-stack.conn-wide-gaps',
        slots.isEnforced && slots.offersUpgrade && upgradeCard(),
        slots.isEnforced && usage(),
        answer.accounts.length
          ? h(
              'ul.panel-rows',
              answer.accounts.map((account) => accountRow(account, answer.agents)),
            )
          : emptyNote(t('socialConnect.card.none')),
        networks(answer.networks, answer.isSetUp),
      );
    },
    failed: t('socialConnect.card.errLoad'),
  });

  function upgradeCard() {
    const { upgradeSlots, upgradePlan } = slots;
    return h(
      'button.ns-card.conn-upgrade',
      { type: 'button', onclick: () => ctx.window.openScreen('upgrade') },
      h('strong', t('socialConnect.card.upgradeBenefit', { slots: upgradeSlots })),
      h('span.muted', t('socialConnect.card.upgradePlanLine', { plan: isolated(upgradePlan) })),
      h('span', badge(t('socialConnect.card.upgradeCta'), 'accent')),
    );
  }

  function usage() {
    const { used, allowance, pending, plan, planSlots, purchased, upgradePlan, upgradeSlots, isOver, most } =
      slots;
    const price = dollars(slots.price);
    const count = h('output', [quantity]);
    const buySlots = busyButton('', '', () => buy(quantity));
    const less = button('tiny-btn', '−', () => choose(quantity - 1));
    const more = button('tiny-btn', '+', () => choose(quantity + 1));
    [less.ariaLabel, more.ariaLabel] = [t('acc_channels_fewer'), t('acc_channels_more')];
    function choose(wanted: number) {
      quantity = Math.min(Math.max(1, wanted), most);
      fill(count, quantity);
      less.disabled = quantity <= 1;
      more.disabled = quantity >= most;
      const total = dollars(Math.round(slots.price * quantity * 100) / 100);
      fill(buySlots, t('socialConnect.card.buyQty', { count: quantity, price, total }));
    }
    choose(quantity);
    return h(
      'section.ns-stack.conn-usage',
      { class: !slots.canConnect && 'full' },
      h(
        'p',
        h('strong', t('socialConnect.card.usage', { used, allowance })),
        pending > 0 && ` ${t('socialConnect.card.connecting', { pending })}`,
      ),
      h(
        'p.muted',
        t('socialConnect.card.planNow', { plan: isolated(plan) }),
        ' ',
        planSlots > 0
          ? t(`socialConnect.card.planNow${planSlots === 1 ? 'One' : 'Some'}`, { count: planSlots })
          : t('socialConnect.card.planNowNone', { price, plan: isolated(upgradePlan), slots: upgradeSlots }),
        purchased > 0 && ` ${t('socialConnect.card.purchased', { count: purchased })}`,
      ),
      h('p.ns-faint', t('socialConnect.card.freesSlot')),
      h(
        '.ns-row',
        h(
          '.ns-grow',
          h('strong', t('socialConnect.card.qtyTitle')),
          h('p.muted', t('socialConnect.card.qtyHint', { price })),
        ),
        h('.ns-row.ns-end', h('.conn-stepper.ns-row', less, count, more), buySlots),
      ),
      isOver && h('p.conn-bad', { role: 'alert' }, t('socialConnect.card.overLimit')),
    );
  }

  function accountRow(account: Account, agents: Agent[]) {
    const { id, platform, name, username, isLost, page } = account;
    const linked = agents.filter((agent) => isLinked(agent, account)).map((agent) => agent.name);
    const isEdited = editor?.id === id;
    const link = button('', t('socialConnect.card.linkAgents'), () => {
      editor = isEdited ? undefined : { id, name, node: linkEditor(account, agents) };
      view.repaint();
    });
    link.ariaExpanded = String(isEdited);
    const open = button('ghost', '↗', () => openAddress(page));
    open.ariaLabel = page;
    const disconnect = busyButton('', t('connectorsCard.disconnect'), () => remove(account));
    return h(
      'li.conn-row',
      { dataset: { social: id } },
      h(
        '.ns-row',
        networkTile(platform, { size: 28 }),
        h(
          '.ns-grow',
          h(
            '.ns-row',
            h('strong', h('bdi', name)),
            badge(
              t(isLost ? 'socialConnect.card.needsReconnect' : 'socialConnect.card.connected'),
              isLost ? 'warn' : 'ok',
            ),
          ),
          h('p.ns-faint', h('bdi', joined(platform, username))),
          linked.length > 0 &&
            h('p.ns-faint', t('socialConnect.card.linkedTo', { names: linked.map(isolated).join(', ') })),
        ),
        h('.ns-row.ns-end', !!page && open, link, disconnect),
      ),
      isEdited && editor?.node,
    );
  }

  function linkEditor(account: Account, agents: Agent[]) {
    const chosen = new Set(agents.filter((agent) => isLinked(agent, account)).map((agent) => agent.id));
    const before = new Set(chosen);
    const changed = new Set<string>();
    const failed = statusLine();
    const save = busyButton('primary', t('socialConnect.card.linkAgentsSave'), async () => {
      status(failed);
      try {
        for (const { id } of agents) if (before.has(id) !== chosen.has(id)) changed.add(id);
        await saveLinks(account, changed, chosen);
        close();
      } catch (failure) {
        status(failed, failure);
      }
      await view.reload();
    });
    function close() {
      editor = undefined;
      view.repaint();
    }
    return h(
      '.ns-card.ns-stack',
      h(
        'div',
        h('strong', t('socialConnect.card.linkAgentsTitle', { account: isolated(account.name) })),
        h('p.muted', t('socialConnect.card.linkAgentsHint')),
      ),
      checks(agents, chosen, t('socialConnect.card.linkAgentsNone')),
      failed,
      h('.ns-row.ns-end', button('', t('common.cancel'), close), save),
    );
  }

  /** Each agent's list is replaced whole, so it is read just before. Agents that the owner left alone stay as they are. */
  async function saveLinks(account: Account, changed: Set<string>, chosen: Set<string>) {
    const network = account.platform.toLowerCase();
    pools.forget();
    try {
      for (const agent of await pools.workers()) {
        const wanted = chosen.has(agent.id);
        if (!changed.has(agent.id) || wanted === isLinked(agent, account)) continue;
        const others = (agent.socialAccounts[network] ?? []).filter((id) => id !== account.id);
        await ctx.api('POST', route`/api/agents/${agent.id}/social-accounts`, {
          platform: network,
          account_ids: wanted ? [...others, account.id] : others,
        });
      }
    } finally {
      pools.forget();
    }
  }

  function networks(all: Network[], isSetUp: boolean) {
    const { isEnforced, mayConnect, price } = slots;
    const mustBuy = !mayConnect;
    const perAccount = isEnforced && mustBuy && t('socialConnect.card.perAccount', { price: dollars(price) });
    return h(
      'section.ns-stack',
      h('h3', joined(t('socialConnect.card.addHeading'), perAccount)),
      h(
        '.conn-tiles',
        all.map(({ id, label, abilities }) => {
          const made = busyButton('conn-tile', '', () => (mustBuy ? buy(1) : connect(id, label)));
          const words = mustBuy ? 'socialConnect.card.buyTitle' : 'socialConnect.card.connectTitle';
          made.disabled = !isSetUp;
          made.dataset.tip = t(words, { platform: label });
          made.dataset.network = id;
          return fill(
            made,
            networkTile(id, { size: 28, title: '' }),
            h(
              '.ns-grow',
              h('strong', h('bdi', label)),
              h('p.ns-faint', abilities.flatMap(abilityName).join(' · ')),
            ),
            h('span', { ariaHidden: 'true' }, mustBuy ? '🔒' : '+'),
          );
        }),
      ),
    );
  }

  async function connect(platform: string, label: string) {
    clear();
    status(refused);
    try {
      const { url, state } = asRecord(
        await ctx.api('POST', '/api/connections/zernio/oauth/url', { platform }),
      );
      const cancel = () => ctx.api('POST', '/api/connections/zernio/oauth/cancel', { state });
      await openAndWait(url, state ? cancel : undefined);
    } catch (failure) {
      if (readFailure(failure).status !== 402)
        return sayFailed(failure, t('socialConnect.card.errConnect', { platform: isolated(label) }));
      status(refused, readFailure(failure).sentence || t('socialConnect.card.needsSlot'), 'error');
      await view.reload();
    }
  }

  async function buy(count: number) {
    clear();
    try {
      const answer = await ctx.api('POST', '/api/connections/zernio/slots/checkout', { quantity: count });
      const { checkout_url } = asRecord(answer);
      if (!checkout_url) throw new Error(t('socialConnect.card.errCheckoutUnavailable'));
      await openAndWait(checkout_url);
    } catch (failure) {
      sayFailed(failure, t('socialConnect.card.errCheckout'));
    }
  }

  async function remove({ id, name }: Account) {
    const question = t('socialConnect.card.confirmDisconnect', { name: isolated(name) });
    if (!(await ctx.confirm(question, { ok: t('connectorsCard.disconnect'), danger: true }))) return;
    clear();
    try {
      await ctx.api('POST', '/api/connections/zernio/disconnect', { account_id: id });
      await view.reload();
    } catch (failure) {
      sayFailed(failure, t('socialConnect.card.errDisconnect'));
    }
  }

  const refresh = busyButton('', t('socialConnect.card.refresh'), view.reload);
  const benefits = [
    t('socialConnect.card.benefit1'),
    t('socialConnect.card.benefit2'),
    t('socialConnect.card.benefit3'),
  ];
  return {
    node: h(
      '.ns-stack.conn-wide-gaps',
      head(t('socialConnect.title'), t('socialConnect.card.subtitle'), refresh),
      h(
        'details',
        h('summary', t('socialConnect.card.benefitsTitle')),
        h(
          'ul.conn-bullets',
          benefits.map((one) => h('li', one)),
        ),
      ),
      line,
      refused,
      view.node,
    ),
    load: view.reload,
    place: () => editor?.name ?? '',
  };

  function abilityName(ability: string) {
    const key = `socialConnect.cap.${ability}`;
    return has(key) ? t(key) : [];
  }
}

const isLinked = ({ socialAccounts }: Agent, { platform, id }: Account) =>
  socialAccounts[platform.toLowerCase()]?.includes(id) ?? false;
