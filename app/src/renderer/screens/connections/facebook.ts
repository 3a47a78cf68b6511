// The one connection to Facebook and Meta, and the named connections on top of it, each for chosen ad accounts and agents.
import { route } from '../../../shared/platform-path.ts';
import { busyButton } from '../../controls/busy-button.ts';
import { button } from '../../shared/element.ts';
import { isolated } from '../../words/isolated.ts';
import {
  asList,
  asRecord,
  asText,
  badge,
  discreetText,
  emptyNote,
  fill,
  h,
  listIn,
  loadedView,
  openAddress,
} from '../host/index.ts';
import { providerTile } from '../kits/connections/index.ts';
import { submitting, unremembered } from './connector-row.ts';
import { connectionEditor, type NamedConnection } from './facebook-editor.ts';
import type { Tab, TabPane } from './frame.ts';
import { head } from './parts.ts';
import { t, tNodes } from './words.ts';

const EXPLORER = 'https://developers.facebook.com/tools/explorer/';
const PERMISSIONS = 'ads_read, ads_management, pages_show_list';
const FACEBOOK = '/api/connections/facebook';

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
  const { ctx, line, clear, say, openAndWait } = tab;
  // built once, so that a fresh answer leaves what is being typed
  const advanced = advancedForms();
  const tokenUpdate = updateForm();

  const view = loadedView(ctx, {
    key: 'facebook',
    load: async () => readState(await ctx.get('/api/connections/instances?provider=facebook')),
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
    const disconnect = busyButton('', t('facebookCard.disconnect'), () =>
      confirmed(t('facebookCard.disconnectConfirm'), t('facebookCard.disconnect'), 'errDisconnect', () =>
        ctx.api('POST', `${FACEBOOK}/disconnect`),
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

  type Failure = 'errConnect' | 'errConnectMcp' | 'errUpdateToken' | 'errDisconnect' | 'errDelete';

  /** Answers whether it went through. The platform's own sentence could quote a token. */
  async function call(failed: Failure, send: () => Promise<unknown>) {
    clear();
    try {
      await send();
    } catch (failure) {
      say(discreetText(failure, t(`facebookCard.${failed}`)));
      return false;
    }
    await view.reload();
    return true;
  }

  async function confirmed(question: string, ok: string, failed: Failure, send: () => Promise<unknown>) {
    if (await ctx.confirm(question, { ok, danger: true })) await call(failed, send);
  }

  function updateForm() {
    const token = secretField(t('facebookCard.newTokenAria'));
    const submit = h('button.primary', { type: 'submit' }, t('facebookCard.saveVerifyToken'));
    const form = h(
      'form.ns-card.ns-stack',
      { hidden: true, onsubmit: submitting(submit, send) },
      h('p.muted', t('facebookCard.updateTokenHint')),
      token,
      h(
        '.ns-row.ns-end',
        button('', t('facebookCard.cancel'), () => show(false)),
        submit,
      ),
    );
    const toggle = button('', t('facebookCard.updateToken'), () => show(!!form.hidden));
    function show(isOpen: boolean) {
      form.hidden = !isOpen;
      toggle.ariaExpanded = String(isOpen);
      token.value = '';
      (isOpen ? token : toggle).focus();
    }
    async function send() {
      const value = token.value.trim();
      if (!value) return say(t('facebookCard.needToken'));
      if (
        !(await call('errUpdateToken', () => ctx.api('POST', `${FACEBOOK}/refresh-token`, { token: value })))
      )
        return;
      show(false);
      ctx.toast(t('facebookCard.tokenUpdated'), 'ok');
    }
    toggle.ariaExpanded = 'false';
    return { node: h('.ns-stack', h('div', toggle), form) };
  }

  function namedConnections({ connections, isMcp }: ReturnType<typeof readState>, isOld: boolean) {
    const edit = (one?: NamedConnection): void =>
      connectionEditor(tab, { one, isMcp, onSaved: () => view.reload() });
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
      const open = button('', t(isMcp ? 'facebookCard.agents' : 'facebookCard.accountsAndAgents'), () =>
        edit(one),
      );
      open.disabled = isOld; // a save replaces what the connection covers
      const remove = busyButton('', t('facebookCard.delete'), () =>
        confirmed(
          t('facebookCard.deleteConfirm', { name: isolated(name) }),
          t('facebookCard.delete'),
          'errDelete',
          () => ctx.api('DELETE', route`/api/connections/instances/${id}`),
        ),
      );
      return h(
        'li.conn-row.ns-row',
        { dataset: { connection: id } },
        h('.ns-grow', h('strong', h('bdi', name)), h('p.ns-faint', covers)),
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

  function advancedForms() {
    const token = h('textarea', {
      rows: 3,
      ...unremembered,
      placeholder: t('facebookCard.tokenPlaceholder'),
    });
    token.ariaLabel = t('facebookCard.modeToken');
    const saveToken = h('button', { type: 'submit' }, t('facebookCard.saveVerify'));
    const tokenForm = h(
      'form.ns-stack',
      {
        onsubmit: submitting(saveToken, async () => {
          const value = token.value.trim();
          if (!value) return say(t('facebookCard.needToken'));
          if (!(await call('errConnect', () => ctx.api('POST', `${FACEBOOK}/connect`, { token: value }))))
            return;
          token.value = '';
          show(false);
          ctx.toast(t('facebookCard.tokenConnected'), 'ok');
        }),
      },
      h('strong', t('facebookCard.howTitle')),
      h(
        'ol.conn-bullets',
        h('li', t('facebookCard.howStep1')),
        h('li', t('facebookCard.howStep2', { permissions: PERMISSIONS })),
        h('li', t('facebookCard.howStep3', { button: 'Generate Access Token' })),
        h('li', t('facebookCard.howStep4')),
      ),
      h(
        'div',
        button('', t('facebookCard.openExplorer'), () => openAddress(EXPLORER)),
      ),
      token,
      h('p.ns-faint', t('facebookCard.tokenStored')),
      h('.ns-row.ns-end', saveToken),
    );

    const url = h('input', {
      type: 'url',
      ...unremembered,
      placeholder: t('facebookCard.mcpUrlPlaceholder'),
    });
    url.ariaLabel = t('plugins_mcp_url');
    const mcpToken = secretField(t('facebookCard.mcpTokenPlaceholder'));
    const connectMcp = h('button', { type: 'submit' }, t('facebookCard.connectVerify'));
    const mcpForm = h(
      'form.ns-stack',
      {
        hidden: true,
        noValidate: true,
        onsubmit: submitting(connectMcp, async () => {
          const body = { url: url.value.trim(), token: mcpToken.value.trim() };
          if (!body.url) return say(t('facebookCard.needMcpUrl'));
          if (!(await call('errConnectMcp', () => ctx.api('POST', `${FACEBOOK}/connect-mcp`, body)))) return;
          url.value = mcpToken.value = '';
          show(false);
        }),
      },
      h('p.muted', t('facebookCard.mcpHint')),
      url,
      mcpToken,
      h('.ns-row.ns-end', connectMcp),
    );

    const modes = [
      button('', t('facebookCard.modeToken'), () => choose(true)),
      button('', t('facebookCard.modeMcp'), () => choose(false)),
    ];
    function choose(isToken: boolean) {
      tokenForm.hidden = !isToken;
      mcpForm.hidden = isToken;
      for (const [at, mode] of modes.entries()) mode.ariaPressed = String(isToken === !at);
    }
    choose(true);

    const box = h(
      '.ns-card.ns-stack',
      { hidden: true },
      h('div', h('.segmented', { role: 'group' }, modes)),
      tokenForm,
      mcpForm,
    );
    const toggle = button('ghost', '', () => show(!!box.hidden));
    let isOnlyWay = false;
    function show(isOpen: boolean) {
      box.hidden = !isOpen && !isOnlyWay;
      toggle.hidden = isOnlyWay;
      toggle.ariaExpanded = String(!box.hidden);
      fill(toggle, t(box.hidden ? 'facebookCard.showAdvanced' : 'facebookCard.hideAdvanced'));
    }
    return {
      node: h('.ns-stack', h('div', toggle), box),
      offer(canSignIn: boolean) {
        isOnlyWay = !canSignIn;
        show(!box.hidden);
      },
    };
  }

  return { node: h('.ns-stack', line, view.node), load: view.reload };
}

const secretField = (placeholder: string) =>
  h('input', {
    ...unremembered,
    autocomplete: 'new-password',
    type: 'password',
    placeholder,
    ariaLabel: placeholder,
  });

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
