// Forms for connecting a service without a sign-in. A token is read only when it is sent, and isn't stored.
import { labelled } from '../../../controls/fields.ts';
import { iconLabel } from '../../../controls/icon-label.ts';
import { isRefusal } from '../../../controls/one-write.ts';
import { panelForm } from '../../../controls/panel-form.ts';
import { fill, h } from '../../../shared/h.ts';
import type { CatalogEntry } from '../../../shared/plugins-catalog.ts';
import { qv2OfOpenBusiness } from '../../ground/businesses/index.ts';
import { failedBecause } from '../../../words/failure-sentences.ts';
import { entryName } from './plugin-card.ts';
import { t } from './words.ts';

const unremembered = { autocomplete: 'off', spellcheck: 'false', dir: 'ltr', 'data-secret': '' };

const whyNotConnected = (refusal: 'token_refused' | 'mcp_refused') => (failure: unknown) =>
  isRefusal(failure)
    ? `${t('connect_failed')}: ${t(refusal)}`
    : failedBecause(`${t('connect_failed')}:`, failure);

export function tokenForm(entry: CatalogEntry, opener: HTMLElement, readAgain: () => Promise<void>) {
  const own = qv2OfOpenBusiness();
  const token = h('input', { type: 'password', ...unremembered });
  const typed: Record<string, string> = {};
  const extraFields = Object.entries(entry.connect_fields ?? {}).map(([key, { label, placeholder }]) => {
    const field = h('input', { ...unremembered, placeholder: label && placeholder });
    field.oninput = () => (typed[key] = field.value);
    return labelled(label || placeholder || key, field);
  });
  const { form, close } = panelForm({
    className: 'token-form',
    heading: () => t('token_heading'),
    fields: [
      labelled(() => t('token_placeholder'), token),
      entry.token_hint && h('p.panel-hint', { dir: 'auto' }, entry.token_hint),
      extraFields,
    ],
    submit: () => t('save_connection'),
    opener,
    check: () => !token.value.trim() && [token, () => t('token_missing')],
    explain: whyNotConnected('token_refused'),
    async send() {
      const name = entryName(entry);
      await own.connectToken(entry.provider, { token: token.value.trim(), name, connect_fields: typed });
      token.value = '';
      await readAgain();
      close();
    },
  });
  return form;
}

/** The form that adds an MCP server. Afterwards the number of the server's tools takes its place. */
export function mcpForm(afterVerified: () => Promise<void>) {
  const own = qv2OfOpenBusiness();
  const url = h('input', { type: 'url', required: true, placeholder: 'https://', ...unremembered });
  const label = h('input', { ...unremembered, dir: 'auto' });
  const token = h('input', { type: 'password', ...unremembered });
  const verified = h('p.connector-note', { role: 'status', tabIndex: -1 });
  const { form } = panelForm({
    className: 'mcp-form',
    heading: () => t('plugins_mcp_add'),
    fields: [
      labelled(() => t('plugins_mcp_url'), url),
      labelled(() => t('name_optional'), label),
      labelled(() => t('plugins_mcp_token'), token),
    ],
    submit: () => t('connect'),
    check: () => !isServerAddress(url.value.trim()) && [url, () => t('mcp_bad_url')],
    explain: whyNotConnected('mcp_refused'),
    async send() {
      const server = { url: url.value.trim(), label: label.value.trim(), token: token.value.trim() };
      const count = (await own.connectMcp(server)).tool_count ?? 0;
      token.value = '';
      await afterVerified();
      const words = () => t(count === 1 ? 'plugins_mcp_verified_one' : 'plugins_mcp_verified', { count });
      fill(verified, iconLabel('check', words, 'ok'));
      if (form.contains(document.activeElement)) verified.focus();
      form.remove();
    },
  });
  return [verified, form];
}

function isServerAddress(text: string) {
  const address = URL.parse(text);
  return address && /^https?:$/.test(address.protocol) && !address.username && !address.password;
}
