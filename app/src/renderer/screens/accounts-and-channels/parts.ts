// Parts that several tabs use.
import { route } from '../../../shared/platform-path.ts';
import { whileBusy } from '../../controls/busy-button.ts';
import type { Kept, KeptFields } from '../../controls/kept-fields.ts';
import { button } from '../../shared/element.ts';
import { errorText, h, loadedView, type Child, type Fallback } from '../host/index.ts';
import { keptGrants, status, statusLine } from '../kits/account/index.ts';
import { changeGrants, changesBetween, readGrants, type Grants } from '../kits/connections/index.ts';
import type { Tab } from './frame.ts';
import { t } from './words.ts';

/** A heading with a description, and actions beside it. */
export const head = (title: Child, about: Child, ...actions: Child[]) =>
  h(
    '.conn-head.ns-row',
    h('.ns-grow', title ? h('h2', title) : null, about ? h('p.muted', about) : null),
    actions.some(Boolean) && h('.ns-row.ns-end', actions),
  );

/**
 * The choice of the agents that may use a connection. `whenRead` is called once the platform has said who may use the
 * connection now. Before that, nothing can be saved.
 */
export function grantChoice(
  { ctx, sharedLists }: Tab,
  id: string,
  withApps: boolean,
  whenRead: () => KeptFields,
  unread: Fallback = t('agentSharing.errGrants'),
) {
  let before: Grants | undefined;
  const picker = keptGrants();
  const view = loadedView(ctx, {
    load: () =>
      Promise.all([readGrants(ctx, id), sharedLists.agents(), withApps ? sharedLists.apps() : undefined]),
    paint([grants, agents, apps]) {
      before = grants;
      picker.show({ agents, apps }, grants, whenRead());
      return picker.node;
    },
    failed: unread,
  });
  view.node.classList.add('conn-picker');
  return {
    node: view.node,
    fields: picker.fields,
    async save({ forNobody = false } = {}) {
      if (!before) return;
      const chosen = forNobody ? { ...picker.chosen, agents: new Set<string>() } : picker.chosen;
      await changeGrants(ctx, id, changesBetween(before, chosen));
    },
  };
}

interface Share {
  id: string;
  title: string;
  hint: string;
  withApps?: boolean;
  failed: Fallback;
  /** The sentence that is shown when the current access can't be read. */
  unread?: Fallback;
}

export function openShare(tab: Tab, { id, title, hint, withApps = false, failed, unread }: Share) {
  function isRead() {
    submit.disabled = false;
    return kept;
  }
  const choice = grantChoice(tab, id, withApps, isRead, unread);
  const { submit, kept } = openSaving(tab, {
    title,
    body: [h('p.muted', hint), choice.node],
    save: choice.save,
    keeps: {
      ...tab.ctx.copyOf('connection', `${id}/sharing`, route`/api/connections/instances#${id}`),
      fields: choice.fields,
    },
    failed,
  });
}

interface Saving {
  title: string;
  body: Child;
  /** Saves the input. Returns false if the sheet must stay open although nothing has failed. */
  save(): Promise<unknown>;
  /** The sentence for a failure that names no reason. */
  failed: Fallback;
  onSaved?(): unknown;
  keeps: Kept;
}

/** A sheet with a save button, which the caller enables. A failure leaves the sheet open and unchanged. */
export function openSaving({ ctx }: Tab, { title, body, save, failed, onSaved, keeps }: Saving) {
  const line = statusLine();
  const submit = h('button.primary', { type: 'submit', disabled: true }, t('save'));
  const sheet = ctx.sheet({
    title,
    body: h('.ns-stack', body, line),
    actions: [button('', t('cancel'), () => sheet.close()), submit],
    onSubmit: () => !submit.disabled && whileBusy(submit, send),
    keeps,
  });
  async function send() {
    status(line);
    try {
      if ((await save()) === false) return;
      sheet.close();
      await onSaved?.();
    } catch (failure) {
      const why = failure instanceof Unready ? failure.message : errorText(failure, failed);
      if (!sheet.node.open) return ctx.toastFailure(failure, why);
      status(line, why, 'error');
      line.scrollIntoView({ block: 'nearest' });
    }
  }
  return { submit, kept: sheet.kept! };
}

/** Thrown when the owner has to complete something before saving; the message says what. */
export class Unready extends Error {}
