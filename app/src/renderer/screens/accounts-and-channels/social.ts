// The business's social accounts: connected in the browser, linked to agents, limited by the plan.
import { busyButton } from '../../controls/busy-button.ts';
import { button } from '../../shared/element.ts';
import { appendRows, firstRows } from '../../shared/long-list.ts';
import { inOwnDirection } from '../../words/isolate.ts';
import { dollars, joined } from '../../words/figures.ts';
import {
  badge,
  emptyNote,
  fill,
  h,
  loadedView,
  openAddress,
  paymentPage,
  readFailure,
} from '../host/index.ts';
import { checks, status, statusLine } from '../kits/account/index.ts';
import { networkTile } from '../kits/social/index.ts';
import type { Agent, Tab, TabPane } from './frame.ts';
import { head } from './parts.ts';
import { readSlots, type Slots } from './slots.ts';
import { slotsView, upgradeCard } from './slots-view.ts';
import { linkChanges, isLinked, socialAccounts, type Account, type Network } from './social-accounts.ts';
import { has, t } from './words.ts';

export function socialTab(tab: Tab): TabPane {
  const { ctx, sharedLists, wait, clear, sayFailed, openOutside, openAndWait } = tab;
  const calls = socialAccounts(ctx, sharedLists);
  const refused = statusLine();
  let editor: { id: string; name: string; node: HTMLElement } | undefined;
  let slots: Slots = readSlots({});
  const usage = slotsView(buy);
  const drawn = firstRows();

  const view = loadedView(ctx, {
    key: 'zernio',
    load: () => calls.read(slots),
    paint(answer, remembered) {
      slots = answer.slots;
      if (!remembered && slots.canConnect) status(refused);
      return h(
        '.ns-stack.conn-wide-gaps',
        slots.isEnforced && slots.offersUpgrade && upgradeCard(slots, () => ctx.window.openScreen('upgrade')),
        slots.isEnforced && usage(slots),
        answer.accounts.length
          ? appendRows(
              h('ul.panel-rows'),
              answer.accounts,
              (account) => accountRow(account, answer.agents),
              drawn,
            )
          : emptyNote(t('socialConnect.card.none')),
        networks(answer.networks, answer.isSetUp),
      );
    },
    failed: t('socialConnect.card.errLoad'),
  });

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
    const disconnect = busyButton('', t('disconnect_account'), () => remove(account));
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
            h('strong', h('bdi', { 'data-row-name': '' }, name)),
            badge(
              t(isLost ? 'socialConnect.card.needsReconnect' : 'socialConnect.card.connected'),
              isLost ? 'warn' : 'ok',
            ),
          ),
          h('p.ns-faint', h('bdi', joined(platform, username))),
          linked.length > 0 &&
            h(
              'p.ns-faint',
              t('socialConnect.card.linkedTo', { names: linked.map(inOwnDirection).join(', ') }),
            ),
        ),
        h('.ns-row.ns-end', !!page && open, link, disconnect),
      ),
      isEdited && editor?.node,
    );
  }

  function linkEditor(account: Account, agents: Agent[]) {
    const chosen = new Set(agents.filter((agent) => isLinked(agent, account)).map((agent) => agent.id));
    const changes = linkChanges(agents, account);
    const failed = statusLine();
    const save = busyButton('primary', t('save'), async () => {
      status(failed);
      try {
        await calls.link(account, changes(chosen));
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
        h('strong', t('socialConnect.card.linkAgentsTitle', { account: inOwnDirection(account.name) })),
        h('p.muted', t('socialConnect.card.linkAgentsHint')),
      ),
      checks(agents, chosen, t('secretsCard.noAgents')),
      failed,
      h('.ns-row.ns-end', button('', t('cancel'), close), save),
    );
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
      const { url, cancel } = await calls.connect(platform);
      await openAndWait(url, cancel);
    } catch (failure) {
      if (readFailure(failure).status !== 402)
        return sayFailed(failure, t('socialConnect.card.errConnect', { platform: inOwnDirection(label) }));
      status(refused, readFailure(failure).sentence || t('socialConnect.card.needsSlot'), 'error', failure);
      await view.reload();
    }
  }

  const payment = paymentPage(ctx, 'account slots', {
    changed() {},
    opened: wait.beginPayment,
    failed: (failure) => sayFailed(failure, t('socialConnect.card.errCheckout')),
  });
  function buy(count: number) {
    clear();
    return payment.open(
      String(count),
      () => calls.buySlots(count),
      async (checkout) => {
        if (!checkout) throw new Error(t('socialConnect.card.errCheckoutUnavailable'));
        await openOutside(checkout);
      },
    );
  }

  async function remove(account: Account) {
    const question = t('socialConnect.card.confirmDisconnect', { name: inOwnDirection(account.name) });
    if (!(await ctx.confirm(question, { ok: t('disconnect_account'), danger: true }))) return;
    clear();
    try {
      await calls.disconnect(account);
      await view.reload();
    } catch (failure) {
      sayFailed(failure, t('socialConnect.card.errDisconnect'));
    }
  }

  const refresh = busyButton('', t('refresh'), view.reload);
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
