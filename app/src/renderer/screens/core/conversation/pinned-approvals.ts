// The approvals above the conversation, without those that a tile of the board of running work already shows.
import { iconEl } from '../../../look/icons.ts';
import { grownList } from '../../../shared/long-list.ts';
import { rowsById } from '../../../shared/rows-by-id.ts';
import { h, setText } from '../../host/index.ts';
import { isChoosing, type Approvals } from '../approvals.ts';
import type { Approval, WorkMode } from '../routes.ts';
import { serverMs } from '../../../shared/platform-time.ts';
import { t } from '../words.ts';

interface Circumstances {
  waiting: Approval[];
  isOnBoard(approval: Approval): boolean;
  /** The runs of the owner's current request. */
  runs: ReadonlySet<string>;
  /** When the last request was sent; 0 if there was none. */
  requestAt: number;
  workMode: WorkMode;
  isUnfolded: boolean;
  isLogEmpty: boolean;
}

const OF_REQUEST_MS = 2000;
const MOST = 3;
/** Above this number, the heading says "99+": the platform lists at most 100 approvals, so there may be more. */
const MOST_COUNTED = 99;

/** The heading counts the `waiting` approvals; only the `shown` ones are visible. */
function approvalsToPin(now: Circumstances): { waiting: Approval[]; shown: Approval[] } {
  const { runs, requestAt } = now;
  const elsewhere = now.waiting.filter((approval) => !now.isOnBoard(approval));
  const mine = elsewhere.filter(
    ({ run_id, created_at }) =>
      (run_id && runs.has(run_id)) || (requestAt && serverMs(created_at) >= requestAt - OF_REQUEST_MS),
  );
  // in the mode "Don't ask", the owner sees only approvals of the current request
  const waiting = now.workMode === 'full' ? mine : elsewhere;
  if (now.isUnfolded) return { waiting, shown: waiting };
  if (mine.length) return { waiting, shown: mine.slice(0, MOST) };
  return { waiting, shown: now.isLogEmpty && now.workMode !== 'full' ? waiting.slice(0, 1) : [] };
}

export function pinnedApprovals(
  approvals: Approvals,
  nameOf: (agentId: string) => string,
  circumstances: () => Omit<Circumstances, 'waiting' | 'isUnfolded'>,
) {
  let isUnfolded = false;
  const rowOf = approvals.rows();
  const count = h('b');
  const fold = h('button.ghost.core-waiting', { type: 'button' }, iconEl('bell', 14), t('waitingFor'), count);
  fold.onclick = () => {
    isUnfolded = !isUnfolded;
    paint();
  };
  const list = h('ul');
  const rows = rowsById<Approval>(list, (approval) => {
    const asking = h('strong', { dir: 'auto', 'data-row-name': '' });
    // the agent's name is unknown until the team is loaded
    const update = () => void (asking.textContent = nameOf(approval.agent_id ?? '') || t('title'));
    update();
    return { row: h('li', asking, rowOf(approval)), update };
  });
  const grown = grownList(list, rows.show);
  const node = h('div.core-pinned', { hidden: true }, fold, list);

  function paint() {
    const { waiting, shown } = approvalsToPin({
      ...circumstances(),
      waiting: approvals.waiting(),
      isUnfolded,
    });
    const before = [...list.children].map((row) => (row as HTMLElement).dataset.id).join();
    if (shown.length && isChoosing(node) && before !== shown.map(({ id }) => id).join()) return;
    node.hidden = !waiting.length;
    fold.ariaExpanded = String(isUnfolded);
    const total = waiting.length > MOST_COUNTED ? `${MOST_COUNTED}+` : String(waiting.length);
    setText(count, total);
    grown.show(shown);
  }

  // paints what had to wait while the pointer was on an approval button
  node.onmouseleave = paint;
  return { node, paint };
}
