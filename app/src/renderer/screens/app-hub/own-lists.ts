// The owner's tenders, and the owner's proposals for the tenders of others.
import { busyButton } from '../../controls/busy-button.ts';
import { button } from '../../shared/element.ts';
import { rowsAnew } from '../../shared/long-list.ts';
import { joined } from '../../words/figures.ts';
import { inOwnDirection } from '../../words/isolate.ts';
import { emptyNote, fmtDay, h, loadedView, skeletons, type Child } from '../host/index.ts';
import type { Hub } from './hub.ts';
import { budgetText, amountText, price, proposalCount, titleLine } from './parts.ts';
import { mayCancel, type AppTender, type TenderProposal } from './tenders.ts';
import { t } from './words.ts';

const appRows = <Item>(build: (item: Item) => HTMLElement) => rowsAnew(() => h('ul.app-hub-rows'), build);

export function mineSection(hub: Hub) {
  const rows = appRows<AppTender>((tender) => tenderRow(hub, tender));
  return loadedView(hub.ctx, {
    key: 'mine',
    load: hub.routes.myTenders,
    waiting: skeletons(1),
    failed: t('acc_hub_tenders_failed'),
    paint(tenders) {
      if (tenders.length) return rows(tenders);
      const create = button('primary', t('acc_hub_create_btn'), () => hub.goTo('create'));
      return emptyNote(t('acc_hub_empty_mine'), t('acc_hub_empty_mine_sub'), create);
    },
  });
}

export function proposalsSection(hub: Hub) {
  const rows = appRows(proposalRow);
  return loadedView(hub.ctx, {
    key: 'proposals',
    load: hub.routes.myProposals,
    waiting: skeletons(1),
    failed: t('acc_hub_proposals_failed'),
    paint(proposals) {
      if (proposals.length) return rows(proposals);
      const browse = button('', t('acc_hub_tab_browse'), () => hub.goTo('browse'));
      return emptyNote(t('acc_hub_empty_props'), t('acc_hub_empty_props_sub'), browse);
    },
  });
}

function tenderRow(hub: Hub, tender: AppTender) {
  const facts = joined(proposalCount(tender.proposal_count), fmtDay(tender.created_date));
  return row(
    [
      titleLine(tender),
      h('span.ns-faint', `${t('acc_hub_budget')}: `, budgetText(tender.budget), ` · ${facts}`),
    ],
    mayCancel(tender) && busyButton('danger', t('acc_hub_cancel'), () => cancel(hub, tender)),
    button('', t('acc_hub_view'), () => hub.openTender(tender)),
  );
}

async function cancel({ ctx, routes, changed }: Hub, { id }: AppTender) {
  const answers = { ok: t('acc_hub_cancel'), cancel: t('acc_hub_keep'), danger: true };
  if (!(await ctx.confirm(t('acc_hub_cancel_confirm'), answers))) return;
  try {
    await routes.cancel(id);
  } catch (failure) {
    return ctx.toastFailure(failure);
  }
  ctx.toast(t('acc_hub_cancelled_msg'), 'ok');
  changed();
}

function proposalRow(proposal: TenderProposal) {
  const { tender_title, tender_budget } = proposal;
  const budget = tender_budget > 0 ? amountText(tender_budget) : t('acc_hub_budget_open');
  return row(
    [
      titleLine(proposal),
      h('span.ns-faint', t('acc_hub_for_tender', { title: inOwnDirection(tender_title), budget })),
      h('span.ns-faint', t('acc_hub_submitted_on', { date: fmtDay(proposal.created_date) })),
    ],
    price(proposal.price),
  );
}

const row = (lines: Child, ...atEnd: Child[]) =>
  h('li.panel-row', h('.app-hub-lines.ns-grow', lines), h('.panel-row-actions', atEnd));
