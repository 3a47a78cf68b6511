// The approvals that wait for the owner's yes or no. An approval may show in several places, but is decided once.
import { readsInOrder } from '../../../shared/late-answers.ts';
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
  /** Ids of approvals decided on this screen. The platform may list these as pending for a while yet. */
  const decided = new Set<string>();
  const begin = readsInOrder();

  async function load() {
    const isNewest = begin();
    try {
      const listed = await calls.approvals();
      if (!isNewest()) return;
      pending = listed;
    } catch {
      return; // the next poll tries again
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
      ctx.toastFailure(failure);
      return;
    }
    told.tell({ approval, yes, run });
    await load();
  }

  return {
    load,
    waiting: () => pending.filter(({ id }) => !decided.has(id)),
    /** Returns a function that draws approvals in one place on the screen. It builds each approval's row only once. */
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

/** The owner must be able to read all that they decide on: a long text is folded, never cut. */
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

/** Whether the pointer is on a button of an approval. Rows must not move then. */
export const isChoosing = (place: HTMLElement) => place.querySelector('.core-choices:hover') !== null;
