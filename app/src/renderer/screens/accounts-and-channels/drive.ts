// The business's Google Drive account, and its views: parts of the Drive that are shared with agents separately.
import { endCopies } from '../../controls/working-copy.ts';
import { route } from '../../../shared/platform-path.ts';
import { busyButton } from '../../controls/busy-button.ts';
import { appendRows, firstRows } from '../../shared/long-list.ts';
import { inOwnDirection } from '../../words/isolate.ts';
import { asRecord, asText, badge, emptyNote, h, listIn, loadedView } from '../host/index.ts';
import { rowActions } from '../kits/account/index.ts';
import { providerTile } from '../kits/connections/index.ts';
import { folderChooser } from './drive-folders.ts';
import { driveWhy } from './drive-refusals.ts';
import { readScope, scopeText, type DriveView } from './drive-scope.ts';
import type { Tab, TabPane } from './frame.ts';
import { head, openShare } from './parts.ts';
import { t } from './words.ts';

const readStatus = (answer: unknown) => {
  const one = asRecord(answer);
  return {
    isSetUp: one.configured === true,
    isOn: one.enabled !== false,
    isConnected: one.connected === true,
    account: asText(one.display_name) || asText(one.email) || 'Google Drive',
    isLost: one.needs_reconnect === true,
    needsRenewal: one.last_error === 'Google Drive token refresh failed',
    isPartners: one.lane === 'composio',
  };
};

const readView = (entry: unknown): DriveView => {
  const { id, label, scope } = asRecord(entry);
  const given = asText(label);
  return {
    id: asText(id),
    label: given,
    name: given || t('driveInstances.untitled'),
    scope: readScope(scope),
  };
};

export function driveTab(tab: Tab): TabPane {
  const { ctx, clear, say, openAndWait } = tab;

  const drawn = firstRows(10);

  const account = loadedView(ctx, {
    key: 'drive',
    load: async () => readStatus(await ctx.get('/api/connections/google-drive/status')),
    paint(state) {
      views.node.hidden = state.isPartners;
      return state.isPartners ? partnersLane(state) : accountCard(state);
    },
    failed: driveWhy(t('googleDriveCard.errLoad')),
  });

  async function readViews() {
    const answer = await ctx.get('/api/connections/instances?provider=google_drive');
    const { connected, lane } = asRecord(asRecord(asRecord(answer).providers).google_drive);
    return {
      isConnected: connected === true,
      isPartners: lane === 'composio',
      all: listIn(answer, 'instances').map(readView),
    };
  }

  const views = loadedView(ctx, {
    load: readViews,
    paint: ({ isConnected, isPartners, all }) =>
      !isPartners && [
        head(
          t('driveInstances.title'),
          t('driveInstances.subtitle'),
          busyButton(isConnected ? 'primary' : '', t('driveInstances.newView'), () => add(isConnected)),
        ),
        !isConnected && h('p.muted', t('driveInstances.connectDriveFirst')),
        all.length
          ? appendRows(h('ul.panel-rows'), all, (view) => viewRow(view, isConnected), drawn)
          : emptyNote(t('driveInstances.empty', { button: t('driveInstances.newView') })),
      ],
    failed: driveWhy(t('driveInstances.errLoad')),
  });

  function partnersLane({ isSetUp, isOn }: ReturnType<typeof readStatus>) {
    if (!isSetUp || !isOn) return emptyNote(t('googleDriveCard.disabled'));
    const start = busyButton('primary', t('googleDriveCard.foldersOnlyConnect'), connect);
    return head(t('googleDriveCard.foldersOnlyTitle'), t('googleDriveCard.foldersOnlyBody'), start);
  }

  function accountCard(state: ReturnType<typeof readStatus>) {
    const { isSetUp, isOn, isConnected, isLost } = state;
    const start = busyButton('primary', t(isLost ? 'googleDriveCard.reconnect' : 'connect'), connect);
    start.disabled = !isOn || !isSetUp;
    const stop = busyButton('', t('disconnect_account'), disconnect);
    stop.dataset.tip = t('googleDriveCard.disconnectTitle');
    return h(
      '.ns-stack',
      h(
        '.ns-row',
        providerTile('google_drive', 'big'),
        h(
          '.ns-grow',
          h('h2.ns-row', 'Google Drive', isConnected && badge(t('socialConnect.card.connected'), 'ok')),
          h('p.muted', t('googleDriveCard.subtitle')),
          isConnected && h('p', h('bdi', state.account)),
        ),
        isConnected ? stop : start,
      ),
      !isSetUp && h('p.muted', t('googleDriveCard.notConfigured')),
      !isOn && h('p.muted', t('googleDriveCard.disabled')),
      isLost &&
        h(
          'p.conn-bad',
          { role: 'alert' },
          t(state.needsRenewal ? 'googleDriveCard.needsReconnectRenew' : 'googleDriveCard.needsReconnect'),
        ),
    );
  }

  async function connect() {
    clear();
    try {
      const { url } = asRecord(await ctx.get('/api/connections/google-drive/oauth/url'));
      await openAndWait(url);
    } catch (failure) {
      say(driveWhy(t('googleDriveCard.errStart', { platform: 'Google Drive' }))(failure));
    }
  }

  async function disconnect() {
    const question = t('googleDriveCard.confirmDisconnect');
    if (!(await ctx.confirm(question, { ok: t('disconnect_account'), danger: true }))) return;
    await change(async () => {
      await ctx.api('SET', '/api/connections/google-drive/disconnect');
      await account.reload();
    }, t('googleDriveCard.errDisconnect'));
  }

  /** Runs `work`, then reads the list of Drive views again. If either fails, shows the reason and returns false. */
  async function change(work: () => Promise<unknown>, failed: string) {
    clear();
    try {
      await work();
      await views.reload();
      return true;
    } catch (failure) {
      say(driveWhy(failed)(failure));
      return false;
    }
  }

  function viewRow(view: DriveView, isConnected: boolean) {
    const { id, name, scope } = view;
    const actions = rowActions([
      ['folders', t('driveInstances.chooseFolders'), () => chooseFolders(view)],
      ['share', t('driveInstances.shareWithAgents'), () => share(view)],
      ['rename', t('rename'), () => rename(view)],
      ['delete', t('delete'), () => remove(view)],
    ]);
    actions.querySelector<HTMLButtonElement>('[data-act=folders]')!.disabled = !isConnected;
    return h(
      'li.conn-row.panel-row',
      { dataset: { view: id } },
      h(
        '.set-text',
        h('.panel-row-title', h('bdi', { 'data-row-name': '' }, name)),
        h('p.panel-row-line', scopeText(scope)),
        actions,
      ),
    );
  }

  const latest = async (view: DriveView) => (await readViews()).all.find(({ id }) => id === view.id);

  const chooseFolders = (view: DriveView) =>
    folderChooser(tab, view, {
      latest: async () => (await latest(view))?.scope,
      onSaved: views.reload,
    });

  function share({ id, name, scope }: DriveView) {
    openShare(tab, {
      id,
      title: t('driveInstances.shareTitle', { name: inOwnDirection(name) }),
      hint: t('driveInstances.shareHint', { scope: scopeText(scope) }),
      failed: driveWhy(t('driveInstances.errSaveGrants')),
      unread: driveWhy(t('driveInstances.errLoadGrants')),
    });
  }

  const add = (isConnected: boolean) =>
    ctx.ask({
      title: t('driveInstances.nameTitle'),
      message: t('driveInstances.nameMessage'),
      placeholder: t('driveInstances.namePlaceholder'),
      ok: t('driveInstances.createView'),
      keeps: ctx.copyOf('view name'),
      send: (label) =>
        change(async () => {
          const body = {
            provider: 'google_drive',
            label: label.trim(),
            scope: { all_drive: true, folders: [] },
          };
          const { instance } = asRecord(await ctx.api('POST', '/api/connections/instances', body));
          // the owner may have opened something else meanwhile
          if (instance && isConnected && !document.querySelector('dialog[open]'))
            chooseFolders(readView(instance));
        }, t('driveInstances.errCreate')),
    });

  const rename = (view: DriveView) =>
    change(() => {
      const { id, label: value } = view;
      return ctx.ask({
        title: t('driveInstances.renameTitle'),
        placeholder: t('driveInstances.renamePlaceholder'),
        value,
        ok: t('rename'),
        keeps: ctx.copyOf('connection', `${id}/name`, route`/api/connections/instances#${id}`),
        latest: async () => (await latest(view))?.label,
        send: (label) =>
          change(
            () => ctx.api('PUT', route`/api/connections/instances/${id}`, { label: label.trim() }),
            t('driveInstances.errRename'),
          ),
      });
    }, t('driveInstances.errRename'));

  async function remove({ id, name }: DriveView) {
    const question = t('driveInstances.deleteConfirm', { name: inOwnDirection(name) });
    if (!(await ctx.confirm(question, { ok: t('delete'), danger: true }))) return;
    await change(async () => {
      await ctx.api('DELETE', route`/api/connections/instances/${id}`);
      endCopies(ctx.copyOf('connection', id));
    }, t('driveInstances.errDelete'));
  }

  return {
    node: h('.ns-stack.conn-wide-gaps', account.node, views.node),
    load: () => Promise.all([account.reload(), views.reload()]),
  };
}
