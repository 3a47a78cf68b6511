// The forms that take a Facebook token: to connect, to replace the token, or to connect through an MCP server.
import { button } from '../../shared/element.ts';
import { fill, h, openAddress, type ScreenContext } from '../host/index.ts';
import { submitting, unremembered } from './connector-row.ts';
import { t } from './words.ts';

export const FACEBOOK = '/api/connections/facebook';
const EXPLORER = 'https://developers.facebook.com/tools/explorer/';
const PERMISSIONS = 'ads_read, ads_management, pages_show_list';

/** The key of the sentence for a failed call. The platform's own text isn't shown, because it could quote a token. */
export type FacebookFailure =
  'errConnect' | 'errConnectMcp' | 'errUpdateToken' | 'errDisconnect' | 'errDelete';

interface Around {
  ctx: ScreenContext;
  say(text: string): void;
  /** Returns whether the call succeeded. */
  send(failed: FacebookFailure, call: () => Promise<unknown>): Promise<boolean>;
}

/** Connects with the owner's own token, or through an MCP server. Collapsed when the owner can sign in instead. */
export function connectForms({ ctx, say, send }: Around) {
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
        if (!(await send('errConnect', () => ctx.api('POST', `${FACEBOOK}/connect`, { token: value }))))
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
        if (!body.url) return say(t('connectorsCard.errNoMcpUrl'));
        if (!(await send('errConnectMcp', () => ctx.api('POST', `${FACEBOOK}/connect-mcp`, body)))) return;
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

/** Replaces the token of an existing connection. */
export function updateForm({ ctx, say, send }: Around) {
  const token = secretField(t('facebookCard.newTokenAria'));
  const submit = h('button.primary', { type: 'submit' }, t('facebookCard.saveVerifyToken'));
  const form = h(
    'form.ns-card.ns-stack',
    { hidden: true, onsubmit: submitting(submit, update) },
    h('p.muted', t('facebookCard.updateTokenHint')),
    token,
    h(
      '.ns-row.ns-end',
      button('', t('cancel'), () => show(false)),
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
  async function update() {
    const value = token.value.trim();
    if (!value) return say(t('facebookCard.needToken'));
    if (!(await send('errUpdateToken', () => ctx.api('SET', `${FACEBOOK}/refresh-token`, { token: value }))))
      return;
    show(false);
    ctx.toast(t('facebookCard.tokenUpdated'), 'ok');
  }
  toggle.ariaExpanded = 'false';
  return { node: h('.ns-stack', h('div', toggle), form) };
}

const secretField = (placeholder: string) =>
  h('input', {
    ...unremembered,
    autocomplete: 'new-password',
    type: 'password',
    placeholder,
    ariaLabel: placeholder,
  });
