// The business's connection to Facebook and Meta. The owner can add named connections that are based on it, each for
// chosen ad accounts and agents.
import { endCopies } from '../../controls/working-copy.ts';
import { route } from '../../../shared/platform-path.ts';
import { busyButton } from '../../controls/busy-button.ts';
import { button } from '../../shared/element.ts';
import { inOwnDirection } from '../../words/isolate.ts';
import {
  asList,
  asRecord,
  asText,
  badge,
  textWithoutSecret,
  emptyNote,
  h,
  listIn,
  loadedView,
} from '../host/index.ts';
import { providerTile } from '../kits/connections/index.ts';
import { connectionEditor, type NamedConnection } from './facebook-editor.ts';
import { connectForms, FACEBOOK, updateForm, type FacebookFailure } from './facebook-forms.ts';
import type { Tab, TabPane } from './frame.ts';
import { head } from './parts.ts';
import { t, tNodes } from './words.ts';

const readState = (answer: unknown) => {
  const { connected, mode, name, oauth_available } = asRecord(asRecord(asRecord(answer).providers).facebook);
  return {
    isConnected: connected === true,
    isMcp: mode === 'mcp',
    name: asText(name) || 'Facebook',
    canSignIn: oauth_available === true,
    connections: listIn(answer, 'instances').map(readNamed),
  };
};

function readNamed(entry: unknown): NamedConnection {
  const { id, label, scope } = asRecord(entry);
  const covered = asRecord(scope);
  return {
    id: asText(id),
    name: asText(label) || 'Facebook',
    scope: covered,
    adAccounts: asList(covered.ad_account_ids).map(asText),
  };
}

export function facebookTab(tab: Tab): TabPane {
  const { ctx, clear, say, openAndWait } = tab;
  // built once, so that reading the connection again doesn't clear what the owner is typing
  const advanced = connectForms({ ctx, say, send: call });
  const tokenUpdate = updateForm({ ctx, say, send: call });

  const read = async () => readState(await ctx.get('/api/connections/instances?provider=facebook'));
  const view = loadedView(ctx, {
    key: 'facebook',
    load: read,
    paint: (state, remembered) =>
      h(
        '.ns-stack.conn-wide-gaps',
        heading(state),
        ...(state.isConnected
          ? [!state.isMcp && tokenUpdate.node, namedConnections(state, remembered)]
          : [ways(state)]),
        instagram(state.isConnected),
      ),
    failed: t('facebookCard.errLoad'),
  });

  function heading({ isConnected, isMcp, name }: ReturnType<typeof readState>) {
    const [who, mcp] = [h('b', h('bdi', name)), h('b', 'MCP')];
    const intro = !isConnected
      ? t('facebookCard.intro')
      : isMcp
        ? tNodes('facebookCard.connectedAsMcp', { name: who, mcp })
        : tNodes('facebookCard.connectedAs', { name: who });
    const disconnect = busyButton('', t('disconnect_account'), () =>
      confirmed(t('facebookCard.disconnectConfirm'), t('disconnect_account'), 'errDisconnect', () =>
        ctx.api('SET', `${FACEBOOK}/disconnect`),
      ),
    );
    return h(
      '.ns-row',
      providerTile('facebook', 'big'),
      h(
        '.ns-grow',
        h('h2.ns-row', 'Facebook / Meta', isConnected && badge(t('socialConnect.card.connected'), 'ok')),
        h('p.muted', intro),
      ),
      isConnected && disconnect,
    );
  }

  /** Returns whether the call succeeded. The platform's own error text isn't shown: it could quote a token. */
  async function call(failed: FacebookFailure, send: () => Promise<unknown>) {
    clear();
    try {
      await send();
    } catch (failure) {
      say(textWithoutSecret(failure, t(`facebookCard.${failed}`)));
      return false;
    }
    await view.reload();
    return true;
  }

  async function confirmed(
    question: string,
    ok: string,
    failed: FacebookFailure,
    send: () => Promise<unknown>,
  ) {
    if (await ctx.confirm(question, { ok, danger: true })) await call(failed, send);
  }

  function namedConnections({ connections, isMcp }: ReturnType<typeof readState>, isOld: boolean) {
    const edit = (one?: NamedConnection): void =>
      connectionEditor(tab, {
        ...{ one, isMcp, onSaved: () => view.reload() },
        latest: async (id) => (await read()).connections.find((known) => known.id === id),
      });
    return h(
      'section',
      head(
        t('facebookCard.namedConnections'),
        '',
        button('primary', t('facebookCard.newConnection'), () => edit()),
      ),
      connections.length
        ? h('ul.panel-rows', connections.map(row))
        : emptyNote(t('facebookCard.empty', { button: t('facebookCard.newConnection') })),
    );

    function row(one: NamedConnection) {
      const { id, name, adAccounts } = one;
      const covers = isMcp
        ? t('facebookCard.mcpTools')
        : adAccounts.length
          ? t('facebookCard.adAccountsCount', { count: adAccounts.length })
          : t('facebookCard.allAdAccounts');
      const open = button('', t(isMcp ? 'agents' : 'facebookCard.accountsAndAgents'), () => edit(one));
      open.disabled = isOld; // saving replaces the list of ad accounts, so an outdated list must not be edited
      const remove = busyButton('', t('delete'), () =>
        confirmed(
          t('facebookCard.deleteConfirm', { name: inOwnDirection(name) }),
          t('delete'),
          'errDelete',
          async () => {
            await ctx.api('DELETE', route`/api/connections/instances/${id}`);
            endCopies(ctx.copyOf('connection', id));
          },
        ),
      );
      return h(
        'li.conn-row.ns-row',
        { dataset: { connection: id } },
        h('.ns-grow', h('strong', h('bdi', { 'data-row-name': '' }, name)), h('p.ns-faint', covers)),
        h('.ns-row.ns-end', open, remove),
      );
    }
  }

  function ways({ canSignIn }: ReturnType<typeof readState>) {
    advanced.offer(canSignIn);
    if (!canSignIn)
      return h(
        'section.ns-stack',
        h('p', t('facebookCard.oauthSoon', { button: t('facebookCard.oauthButton') })),
        advanced.node,
      );
    return h(
      'section.ns-stack',
      h(
        '.ns-row',
        busyButton('primary', t('facebookCard.oauthButton'), signIn),
        h('p.muted.ns-grow', t('facebookCard.oauthHint')),
      ),
      advanced.node,
    );
  }

  async function signIn() {
    clear();
    try {
      const { auth_url } = asRecord(await ctx.get(`${FACEBOOK}/oauth/start`));
      await openAndWait(auth_url);
    } catch {
      say(t('facebookCard.errOauthStart'));
    }
  }

  return { node: view.node, load: view.reload };
}

const instagram = (isConnected: boolean) =>
  h(
    'section.ns-stack',
    h(
      '.ns-row',
      providerTile('instagram', 'big'),
      h(
        '.ns-grow',
        h(
          'h2.ns-row',
          'Instagram',
          isConnected
            ? badge(t('connections.instagram.available'), 'ok')
            : badge(t('connections.instagram.requiresFacebook'), 'warn'),
        ),
        h('p.muted', t('connections.instagram.subtitle')),
      ),
    ),
    h(
      'p.muted',
      t('connections.instagram.body'),
      ' ',
      t(isConnected ? 'connections.instagram.connectedHelp' : 'connections.instagram.disconnectedHelp'),
    ),
  );
