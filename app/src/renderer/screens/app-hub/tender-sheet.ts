// One tender with its proposals. The owner chooses one if the tender is their own, and can send one if it isn't.
import { isWebAddress } from '../../../shared/web-address.ts';
import { isAsShown } from '../../controls/as-shown.ts';
import { busyButton } from '../../controls/busy-button.ts';
import { button } from '../../shared/element.ts';
import { badge, fill, fmtDay, h, loadedView, openAddress, skeletons } from '../host/index.ts';
import type { Hub } from './hub.ts';
import {
  budgetText,
  byLine,
  description,
  dueLine,
  nameOf,
  price,
  proposalCount,
  stateBadge,
  tag,
  tile,
  titleLine,
  titleOf,
} from './parts.ts';
import { proposalForm } from './proposal-form.ts';
import { mayChoose, mayPropose, type AppTender, type TenderProposal } from './tenders.ts';
import { t } from './words.ts';

export function openTenderSheet(hub: Hub, box: HTMLElement, listed: AppTender) {
  const { ctx, routes } = hub;
  const view = loadedView(ctx, {
    load: () => routes.tender(listed.id),
    waiting: skeletons(2),
    failed: t('acc_hub_tender_failed'),
    paint(tender) {
      fill(sheet.heading, h('bdi', titleOf(tender)));
      return h('.app-hub-tender', summary(tender), proposals(tender));
    },
  });
  const sheet = ctx.sheet({
    over: box,
    class: 'wide',
    back: t('back'),
    title: titleOf(listed),
    body: view.node,
  });

  function changed() {
    hub.changed();
    if (sheet.node.open) void view.reload();
  }

  function proposals(tender: AppTender) {
    const formPlace = h('div', { hidden: true });
    const toggle = button('primary', t('acc_hub_submit_open'), () => showForm(!!formPlace.hidden));

    /** Hiding the form keeps what was typed. */
    function showForm(isShown: boolean) {
      if (isShown && !formPlace.firstChild) formPlace.append(proposalForm(hub, listed.id, sent));
      formPlace.hidden = !isShown;
      toggle.className = isShown ? '' : 'primary';
      toggle.textContent = t(isShown ? 'close' : 'acc_hub_submit_open');
      if (isShown) formPlace.scrollIntoView({ block: 'nearest' });
      (isShown ? formPlace.querySelector('input') : toggle)?.focus();
    }

    /** Removes the form at once, so that it can't be sent twice while the tender is read again. */
    function sent() {
      showForm(false);
      fill(formPlace);
      changed();
    }

    return h(
      'section.ns-stack',
      h('.ns-row', h('h3.ns-grow', proposalCount(tender.proposal_count)), mayPropose(tender) && toggle),
      formPlace,
      tender.proposals.length
        ? tender.proposals.map((proposal) => proposalCard(tender, proposal))
        : h('p.muted', t('acc_hub_no_props_detail')),
    );
  }

  function proposalCard(tender: AppTender, proposal: TenderProposal) {
    const { demo_url: demo } = proposal;
    const actions = [
      !!demo && button('', t('acc_hub_view_demo'), () => isWebAddress(demo) && openAddress(demo)),
      mayChoose(tender, proposal) && busyButton('primary', t('acc_hub_select'), () => choose(proposal)),
    ];
    return h(
      '.ns-card.ns-stack.app-hub-proposal',
      { class: proposal.status === 'selected' && 'winner', 'data-named-row': '' },
      h(
        '.app-hub-head',
        h(
          '.app-hub-lines',
          titleLine(proposal, proposal.proposer_type === 'agent' && badge(t('acc_hub_agent'), 'accent')),
          byLine(proposal.proposer_name, proposal.created_date),
        ),
        price(proposal.price),
      ),
      description(proposal.description),
      actions.some(Boolean) && h('.ns-row.ns-end', actions),
    );
  }

  /**
   * Whether the proposal and its price are still as shown. The platform checks whether the proposal can still be
   * chosen.
   */
  function isAsSeen(proposal: TenderProposal) {
    let tender: AppTender | undefined;
    const offerOf = ({ title, description: about, price: sum, demo_url }: TenderProposal) => ({
      ...{ title, about, sum, demo_url },
    });
    return isAsShown(view.node, {
      seen: offerOf(proposal),
      async read() {
        tender = await routes.tender(listed.id);
        return offerOf(tender.proposals.find(({ id }) => id === proposal.id) ?? proposal);
      },
      show: () => view.repaint(tender),
    });
  }

  async function choose(proposal: TenderProposal) {
    if (!(await ctx.confirm(t('acc_hub_select_confirm'), { ok: t('acc_hub_select'), danger: true }))) return;
    try {
      if (!(await isAsSeen(proposal))) return ctx.toast(t('seen_changed'), 'error');
      await routes.select(proposal.id);
    } catch (failure) {
      return ctx.toastFailure(failure);
    }
    ctx.toast(t('acc_hub_selected_msg'), 'ok');
    changed();
  }

  return sheet;
}

function summary(tender: AppTender) {
  const { features, deadline } = tender;
  const posted = t('acc_hub_posted_by', {
    name: nameOf(tender.creator_name),
    date: fmtDay(tender.created_date),
  });
  return h(
    'section.ns-stack',
    h('.ns-row', stateBadge(tender.status), h('span.ns-faint', posted)),
    tile(budgetText(tender.budget), t('acc_hub_budget')),
    description(tender.description),
    features.length > 0 && [
      h('h3', t('acc_hub_f_features')),
      h(
        '.app-hub-tags',
        features.map((feature) => tag(feature)),
      ),
    ],
    !!deadline && h('p.muted', dueLine(deadline)),
  );
}
