// The contract on the screen: how it is opened, sent and read again, and its signing links.
import { toast, type MakingContext } from '../kits/making/index.ts';
import { codeOf, mayHaveBeenDone } from './errors.ts';
import type { Contract } from './records.ts';
import type { contractsApi } from './routes.ts';
import type { ShellState } from './shell-state.ts';
import { isActive } from './code-names.ts';
import { t } from './words.ts';

interface OpenOptions {
  /** True to also request the signing links that are missing. */
  share?: boolean;
  /** Signing links that are already known, by recipient. */
  links?: Record<string, string>;
}

interface Parts {
  ctx: Pick<MakingContext, 'newest' | 'alive'>;
  api: Pick<ReturnType<typeof contractsApi>, 'contract' | 'send' | 'signingLink'>;
  state: ShellState;
  draw(): void;
  fail(failure: unknown): void;
  canSend(): boolean;
  endSelection(): void;
}

export function openedContract({ ctx, api, state, draw, fail, canSend, endSelection }: Parts) {
  /** Begins to open a contract or the editor. Whatever was still loading before that isn't shown any more. */
  const beginOpening = ctx.newest();
  const beginRefresh = ctx.newest();

  const forgetLinks = () => state.shareLinks.clear();
  const linkKey = (contract: string, recipient: string) => `${contract} ${recipient}`;
  const linkOf = (contract: string, recipient: string) => state.shareLinks.get(linkKey(contract, recipient));
  const keepLink = (contract: string, recipient: string, link: string) =>
    void state.shareLinks.set(linkKey(contract, recipient), link);

  async function openDetail(id: string, { share, links = {} }: OpenOptions = {}) {
    const isWanted = beginOpening();
    let contract: Contract;
    try {
      contract = await api.contract(id);
    } catch (failure) {
      if (isWanted()) fail(failure);
      return;
    }
    if (!isWanted()) return;
    const { workspace_id } = contract;
    const isElsewhere = workspace_id !== state.wid && state.workspaces.some((one) => one.id === workspace_id);
    if (isElsewhere) {
      endSelection();
      Object.assign(state, { wid: workspace_id, items: [], stats: {}, templates: [] });
    }
    if (state.detail?.id !== id) {
      state.sendConfirm = false;
      forgetLinks();
    }
    for (const [recipient, link] of Object.entries(links)) keepLink(id, recipient, link);
    Object.assign(state, { detail: contract, screen: 'detail' });
    draw();
    if (share) await createMissingLinks();
  }

  /** Whether a draft was sent to its signers meanwhile: by a request whose answer was lost, or by a colleague. */
  async function wasSent(id: string) {
    const now = await api.contract(id).catch(() => undefined);
    return !!now && now.status !== 'draft';
  }

  /**
   * Sends a draft, then shows it with its links. After a failure the draft is read again first: it may have been sent
   * all the same. `whenSent` runs before the contract is shown. `own` has the `api` and `fail` of the view that sends
   * the draft, so that a failure after the owner has left this view is reported with the view's name. If the owner has
   * opened something else meanwhile, that stays open.
   */
  async function send(
    { id, revision }: { id: string; revision: number },
    days: number,
    reminders: number,
    whenSent = () => {},
    own = { api, fail },
  ) {
    const isHere = beginOpening();
    let links: Record<string, string> = {};
    try {
      const answer = await own.api.send(id, revision, days, reminders);
      if (answer.workspace_id === state.wid) links = answer.links;
    } catch (failure) {
      const mayHaveLeft = mayHaveBeenDone(failure) || codeOf(failure) === 'draft_changed_reload';
      if (!mayHaveLeft || !(await wasSent(id))) return own.fail(failure);
    }
    whenSent();
    if (!isHere() && state.detail?.id !== id) return void (ctx.alive && toast(t('Sent'), 'ok'));
    state.sendConfirm = false;
    await openDetail(id, { links, share: true });
  }

  /** Reads the shown contract again. If that fails, or another contract is open by then, nothing changes. */
  async function refreshDetail() {
    const shown = state.screen === 'detail' ? state.detail : undefined;
    if (!shown) return;
    const isWanted = beginRefresh();
    const contract = await api.contract(shown.id).catch(() => undefined);
    if (!contract || !isWanted() || state.screen !== 'detail' || state.detail?.id !== contract.id) return;
    state.detail = contract;
    draw();
  }

  async function createMissingLinks() {
    const contract = state.detail;
    if (!contract || !canSend() || !isActive(contract)) return;
    try {
      for (const { id, role } of contract.spec.recipients) {
        if (role === 'cc' || id in contract.signatures || linkOf(contract.id, id)) continue;
        const link = await api.signingLink(contract.id, id, false);
        if (!ctx.alive || state.detail?.id !== contract.id) return;
        keepLink(contract.id, id, link);
      }
    } catch (failure) {
      if (ctx.alive && state.detail?.id === contract.id) fail(failure);
    }
    draw();
  }

  /** Closes the contract. A contract that is still being read isn't shown later either. */
  function close() {
    beginOpening();
    forgetLinks();
    state.detail = undefined;
  }

  return { beginOpening, openDetail, wasSent, send, refreshDetail, close, linkOf, keepLink };
}
