import './vault.css';
import { confirmDialog } from '../../../controls/dialogs.ts';
import { labelled } from '../../../controls/fields.ts';
import type { BusinessCalls } from '../../../../shared/channels.ts';
import { panelForm, sendAndClear } from '../../../controls/panel-form.ts';
import { literal, panelSection } from '../../../controls/panel-parts.ts';
import { panelList, panelRead } from '../../../controls/panel-read.ts';
import { fill, h } from '../../../shared/h.ts';
import { isolate } from '../../../words/isolate.ts';
import { qv2OfOpenBusiness } from '../../ground/businesses/index.ts';
import { openPanel, refreshWith, untilPanelLeaves } from '../../ground/layout/index.ts';
import { panelCopy } from '../../ground/panel-copy.ts';
import { loginCard, namesOf, readLogins } from './login-card.ts';
import { handlesOf, madeElsewhere, namespaceOf, VAULT_SUFFIXES, type VaultLogin } from './login-rules.ts';
import { t } from './words.ts';

export { words } from './words.ts';

export function openVault() {
  const body = openPanel('vault_title');
  const readAgain = (): Promise<void> => reading.read();
  const list = panelList<VaultLogin>(
    (login) => loginCard(login, readAgain),
    () => t('vault_none'),
  );
  const saved = panelSection(() => t('vault_existing'));
  const reading = panelRead({
    name: 'vault_title',
    content: list.node,
    load: () => readLogins(),
    paint: list.show,
  });
  saved.append(reading.node);
  body.append(
    h(
      '.site-logins',
      h('p.muted', () => t('vault_hint')),
      loginForm(readAgain),
      saved,
    ),
  );
  refreshWith(readAgain);
  return reading.read();
}

function loginForm(readAgain: () => Promise<void>) {
  const left = new AbortController();
  const field = (type: string) => h('input', { type, dir: 'ltr', autocomplete: 'off', spellcheck: 'false' });
  const [site, user, password] = [field('text'), field('text'), field('password')];
  const status = h('p.login-saved', { role: 'status' });

  function missing() {
    fill(status);
    if (!namespaceOf(site.value)) return site;
    if (!user.value.trim()) return user;
    return !password.value && password;
  }

  async function send() {
    const [namespace, name, secret] = [namespaceOf(site.value), user.value.trim(), password.value];
    const own = qv2OfOpenBusiness();
    if (!(await mayBeWritten(own, namespace, left.signal))) return false;
    try {
      await sendAndClear([site, user, password], async () => {
        await own.saveSecret(namespace + VAULT_SUFFIXES.user, name, `login for ${namespace}`);
        await own.saveSecret(namespace + VAULT_SUFFIXES.password, secret, `password for ${namespace}`);
      });
    } finally {
      await readAgain(); // also after a failure: the username may have been stored
    }
    fill(status, () => `${t('vault_saved')}  ${t('vault_handles')}: `, literal(handlesOf(namespace)));
    return true;
  }

  const { form, actions } = panelForm({
    className: 'login-form',
    heading: () => t('vault_add'),
    fields: [
      h(
        '.login-fields',
        labelled(() => t('vault_site'), site),
        labelled(() => t('vault_user'), user),
        labelled(() => t('login_password'), password),
      ),
      h('p.panel-hint', () => t('vault_name_hint')),
    ],
    submit: () => t('vault_save'),
    keeps: { ...panelCopy('vault_title', 'login'), fields: { site, user } }, // never keep the password
    check() {
      const first = missing();
      return first && [first, () => t('vault_name_hint')];
    },
    send,
  });
  actions.prepend(status);
  untilPanelLeaves(() => {
    left.abort();
    password.value = '';
  });
  return form;
}

/** Whether a login may be saved. If one with the same name exists, or may exist, asks whether to replace it. */
async function mayBeWritten(own: BusinessCalls, namespace: string, signal: AbortSignal) {
  const logins = await readLogins(own).catch(() => undefined);
  const known = logins?.find(({ id }) => id === namespace);
  if (logins && !known) return !signal.aborted;
  const name = isolate(namespace);
  const staying = known ? madeElsewhere(known) : [];
  const outcome = !known ? 'unchecked' : staying.length ? 'beside' : 'replace';
  return confirmDialog({
    title: () => t(outcome === 'replace' ? 'vault_replace_title' : 'vault_unchecked_title', { name }),
    body: () => t(`vault_${outcome}_body`, { name, names: namesOf(staying) }),
    confirm: () => t(outcome === 'replace' ? 'replace' : 'vault_save'),
    danger: true,
    signal,
  });
}
