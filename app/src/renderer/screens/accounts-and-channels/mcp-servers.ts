// The MCP servers that agents get their tools from, and the form that adds one.
import { button } from '../../shared/element.ts';
import type { ConnectionInstance } from '../../../shared/records/connection.ts';
import { asNumber, badge, fill, h } from '../host/index.ts';
import { field, status, statusLine } from '../kits/account/index.ts';
import { accountLine, submitting, unremembered, type ConnectorActions } from './connector-row.ts';
import { connectorWhy } from './connector-words.ts';
import type { Tab } from './frame.ts';
import { t } from './words.ts';

export function mcpServers({ ctx }: Tab, around: ConnectorActions) {
  const count = h('span');
  const list = h('ul.conn-accounts-of');
  const toggle = button('', t('connectorsCard.addMcp'), () => (form.hidden ? open() : close()));
  const url = h('input', {
    type: 'url',
    ...unremembered,
    placeholder: t('connectorsCard.mcpUrlPlaceholder'),
  });
  const name = h('input', {
    // the typed name isn't stored: it is no use without the address, which may contain a key and so isn't stored either
    ...{ autocomplete: 'off', dir: 'auto', 'data-passing': '' },
    placeholder: t('connectorsCard.mcpNamePlaceholder'),
  });
  const token = h('input', {
    ...unremembered,
    autocomplete: 'new-password',
    type: 'password',
    placeholder: t('connectorsCard.mcpTokenPlaceholder'),
  });
  const line = statusLine();
  const submit = h('button.primary', { type: 'submit' }, t('connectorsCard.mcpConnect'));
  const form = h(
    'form.ns-card.ns-stack',
    { hidden: true, noValidate: true, onsubmit: submitting(submit, send) },
    h('h2', t('plugins_mcp_add')),
    field(t('plugins_mcp_url'), url),
    field(t('name_optional'), name),
    field(t('plugins_mcp_token'), token),
    h('p.ns-faint', t('connectorsCard.mcpStored')),
    line,
    h('.ns-row.ns-end', submit),
  );

  function open() {
    around.openForm(form, close);
    form.hidden = false;
    fill(toggle, t('cancel'));
    url.focus();
  }

  function close() {
    form.hidden = true;
    form.reset();
    status(line);
    fill(toggle, t('connectorsCard.addMcp'));
  }

  async function send() {
    status(line);
    const server = { url: url.value.trim(), label: name.value.trim(), token: token.value.trim() };
    if (!server.url) {
      url.focus();
      return status(line, t('connectorsCard.errNoMcpUrl'), 'error');
    }
    try {
      const { tool_count = 0 } = await ctx.qv2.connectMcp(server);
      close();
      ctx.toast(`${t('connectorsCard.mcpConnected', { count: tool_count })} ✓`, 'ok');
      await around.reload();
    } catch (failure) {
      token.value = '';
      status(line, connectorWhy(failure, t('connectorsCard.errMcpConnect')), 'error', failure);
    }
  }

  return {
    node: h(
      'section.ns-stack',
      h(
        '.ns-row',
        h('.ns-grow', h('h3.ns-row', t('mcp_servers'), count), h('p.muted', t('connectorsCard.mcpSubtitle'))),
        toggle,
      ),
      list,
      form,
    ),
    show(servers: ConnectionInstance[]) {
      fill(
        count,
        servers.length > 0 && badge(t('connectorsCard.connectedBadge', { count: servers.length }), 'ok'),
      );
      fill(
        list,
        servers.map((server) => {
          const tools = asNumber(server.scope?.tool_count);
          return accountLine(server, around, tools ? t('connectorsCard.mcpTools', { count: tools }) : '');
        }),
      );
    },
  };
}
