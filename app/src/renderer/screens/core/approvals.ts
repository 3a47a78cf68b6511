// What waits for the owner's yes or no. The Core shows it in several places, and the platform gets one decision.
import { approvalParts } from '../../approval-card/index.ts';
import { shortAtFirst } from '../../controls/short-at-first.ts';
import { h, type ScreenContext } from '../host/index.ts';
import type { CoreNews } from './news.ts';
import type { Approval, Calls } from './routes.ts';
import { t } from './words.ts';

export type Approvals = ReturnType<typeof openApprovals>;

const SHORT = 220;

export function openApprovals(ctx: ScreenContext, calls: Calls, { changed, decided: told }: CoreNews) {
  let pending: Approval[] = [];
  /** On this screen. The platform may go on listing them for a while. */
  const decided = new Set<string>();

  async function load() {
    try {
      pending = await calls.approvals();
    } catch {
      return; // the next turn reads again
    }
    changed.tell();
  }

  async function decide(approval: Approval, yes: boolean) {
    if (decided.has(approval.id)) return;
    decided.add(approval.id);
    changed.tell();
    let run: string;
    try {
      run = (await calls.decide(approval.id, yes)) || approval.run_id || '';
    } catch (failure) {
      decided.delete(approval.id);
      changed.tell();
      ctx.toast(ctx.errorText(failure), 'error');
      return;
    }
    told.tell({ approval, yes, run });
    await load();
  }

  return {
    load,
    waiting: () => pending.filter(({ id }) => !decided.has(id)),
    /** Rows for one place, each built once. */
    rows() {
      const built = new Map<string, HTMLElement>();
      return (approval: Approval): HTMLElement => {
        const row = built.get(approval.id) ?? drawApproval(approval, decide);
        built.set(approval.id, row);
        return row;
      };
    },
  };
}

export function approvalWords(approval: Approval): string {
  const { title, detail } = approvalParts(approval);
  return detail ? `${title}\n${detail}` : title;
}

/** Whatever the owner decides on is shown as the platform wrote it, and never cut for good. */
function drawApproval(approval: Approval, decide: (approval: Approval, yes: boolean) => unknown) {
  const choice = (key: 'approve' | 'decline', className: string) =>
    h(
      'button',
      {
        type: 'button',
        class: className,
        dataset: { act: key },
        onclick: () => decide(approval, key === 'approve'),
      },
      t(key),
    );
  return h(
    'div.core-approval',
    { dataset: { approval: approval.id } },
    shortAtFirst(approvalWords(approval), SHORT),
    h('div.core-choices', choice('approve', 'primary'), choice('decline', '')),
  );
}

/** Nothing may move under a pointer that rests on such a button. */
export const isChoosing = (place: HTMLElement) => place.querySelector('.core-choices:hover') !== null;
