// Mailboxes that agents can read, connected by Google sign-in or by address and app password.
import { route } from '../../../shared/platform-path.ts';
import { busyButton } from '../../controls/busy-button.ts';
import { keepFields } from '../../controls/kept-fields.ts';
import { whileSent } from '../../controls/locked-form.ts';
import { literal, panelRow } from '../../controls/panel-parts.ts';
import { iconEl } from '../../look/icons.ts';
import { button } from '../../shared/element.ts';
import { appendRows, firstRows } from '../../shared/long-list.ts';
import { inOwnDirection } from '../../words/isolate.ts';
import {
  asList,
  asNumber,
  asRecord,
  asText,
  badge,
  emptyNote,
  fill,
  h,
  listIn,
  loadedView,
  openAddress,
  whenSubmitted,
} from '../host/index.ts';
import { field, status, statusLine } from '../kits/account/index.ts';
import { readMailboxAgents, shareMailbox } from '../kits/connections/index.ts';
import { agentChips } from './agent-chips.ts';
import type { Tab, TabPane } from './frame.ts';
import { head } from './parts.ts';
import { t } from './words.ts';

const CUSTOM = '__custom__';

/** Where each provider's app passwords are made, for when the platform names no page. */
const APP_PASSWORD_PAGES: Record<string, string> = {
  gmail: 'https://myaccount.google.com/apppasswords',
  outlook: 'https://account.microsoft.com/security',
  office365: 'https://account.microsoft.com/security',
  yahoo: 'https://login.yahoo.com/account/security',
  icloud: 'https://account.apple.com/account/manage',
  fastmail: 'https://app.fastmail.com/settings/security/apps',
};

const readMailbox = (entry: unknown) => {
  const { id, email, label, via, provider_preset, host, port } = asRecord(entry);
  return {
    id: asText(id),
    address: asText(email) || asText(label) || asText(id),
    isGoogle: via === 'google',
    server:
      (asText(provider_preset) || asText(host) || 'imap') + (asNumber(port) ? ` : ${asNumber(port)}` : ''),
  };
};

const readPresets = (answer: unknown) => {
  const { gmail_quick_connect, allowed_ports } = asRecord(answer);
  const ports = asList(allowed_ports).map(asNumber).filter(Boolean);
  return {
    isQuick: gmail_quick_connect === true,
    ports: ports.length ? ports : [993],
    presets: listIn(answer, 'presets')
      .map(asRecord)
      .map(({ key, label, help, help_url }) => ({
        key: asText(key),
        label: asText(label) || asText(key),
        help: asText(help),
        page: asText(help_url) || APP_PASSWORD_PAGES[asText(key)] || '',
      })),
  };
};

export function mailboxesTab(tab: Tab): TabPane {
  const { ctx, sharedLists, wait, clear, sayFailed } = tab;
  const connected = statusLine();
  const rows = new Map<string, { row: HTMLElement; access: ReturnType<typeof agentChips> }>();
  const form = connectForm(tab, {
    close: () => showForm(false),
    onConnected(email, folders) {
      showForm(false);
      status(connected, t('mailboxCard.connectedAt', { email: inOwnDirection(email), folders }), 'ok');
      return view.reload();
    },
  });
  const open = button('', t('mailboxCard.connect'), () => showForm(true));
  const google = h('section.ns-card.ns-row', { hidden: true });
  fill(
    google,
    h(
      '.ns-grow',
      h('strong', t('mailboxCard.googleLeadTitle')),
      h('p', t('mailboxCard.googleHint')),
      h('p.ns-faint', t('mailboxCard.googleScopeNote')),
    ),
    busyButton('primary', t('mailboxCard.googleConnect'), () => {
      status(connected);
      return wait.signIn('gmail_composio', 'Gmail');
    }),
  );
  const drawn = firstRows(2); // only a few rows at first: each row has a button for every agent
  let isQuick = false;

  function showForm(isOpen: boolean) {
    form.node.hidden = !isOpen;
    open.hidden = isOpen;
    google.hidden = isOpen || !isQuick;
    if (!isOpen) return open.focus({ preventScroll: true });
    status(connected);
    form.node.querySelector('select')?.focus();
  }

  async function readWays() {
    const answer = readPresets(await ctx.get('/api/connections/imap/presets'));
    isQuick = answer.isQuick;
    form.offer(answer);
    google.hidden = !isQuick || !form.node.hidden;
    fill(open, t(isQuick ? 'mailboxCard.otherProvider' : 'mailboxCard.connect'));
    open.classList.toggle('primary', !isQuick);
  }

  const view = loadedView(ctx, {
    key: 'mailboxes',
    load: async () => listIn(await ctx.get('/api/connections/imap/mailboxes'), 'mailboxes').map(readMailbox),
    paint(boxes) {
      for (const id of rows.keys()) if (!boxes.some((box) => box.id === id)) rows.delete(id);
      return boxes.length
        ? appendRows(h('ul.panel-rows'), boxes, mailboxRow, drawn)
        : emptyNote(t('mailboxCard.empty'));
    },
    failed: t('mailboxCard.loadFailed'),
  });

  /** Reuses known rows, so that a change in progress in one of them isn't lost. */
  function mailboxRow(box: ReturnType<typeof readMailbox>) {
    const known = rows.get(box.id);
    if (known) return known.row;
    const { row, text, actions } = panelRow(iconEl('mail', 16));
    const { id, address, isGoogle, server } = box;
    row.dataset.mailbox = id;
    const access = agentChips(ctx, {
      agents: sharedLists.agents,
      inSight: sharedLists.inSight,
      read: () => readMailboxAgents(ctx, id),
      change: (agent, isShared) => shareMailbox(ctx, id, agent, isShared),
      noAgents: t('secretsCard.noAgents'),
      sayFailed: (failure) => sayFailed(failure, t('mailboxCard.shareFailed')),
    });
    text.append(
      h(
        '.panel-row-title.ns-row',
        h('span', { 'data-row-name': '' }, literal(address)),
        badge(t('mailboxCard.readOnly'), 'ok'),
      ),
      h('p.panel-row-line', isGoogle ? t('mailboxCard.viaGoogle') : literal(server)),
      h('.conn-shared.ns-row', h('span.ns-faint', t('mailboxCard.shareLabel')), access.node),
    );
    const disconnect = busyButton('', t('disconnect_account'), () => remove(id, address));
    actions.append(disconnect);
    rows.set(id, { row, access });
    return row;
  }

  async function remove(id: string, address: string) {
    const question = t('mailboxCard.disconnectConfirm', { email: inOwnDirection(address) });
    if (!(await ctx.confirm(question, { ok: t('disconnect_account'), danger: true }))) return;
    clear();
    try {
      await ctx.api('DELETE', route`/api/connections/imap/${id}`);
      await view.reload();
    } catch (failure) {
      sayFailed(failure, t('mailboxCard.disconnectFailed'));
    }
  }

  async function load() {
    void readWays().catch(() => {}); // if this fails, the form lacks the known mail providers, but takes any server
    await view.reload();
    for (const { access } of rows.values()) void access.load();
  }

  void readWays().catch(() => {});
  return {
    node: h(
      '.ns-stack.conn-wide-gaps',
      head(t('mailboxCard.title'), t('mailboxCard.subtitle'), open),
      connected,
      google,
      form.node,
      view.node,
      h(
        'section.muted',
        h('p', h('strong', t('mailboxCard.capTitle')), ' ', t('mailboxCard.capBody')),
        h('p', h('strong', t('mailboxCard.nextTitle')), ' ', t('mailboxCard.nextBody')),
      ),
    ),
    load,
  };
}

interface Around {
  close(): void;
  onConnected(email: string, folders: number): unknown;
}

function connectForm({ ctx }: Tab, { close, onConnected }: Around) {
  const plain = { autocomplete: 'off', spellcheck: 'false', dir: 'ltr' };
  const preset = h('select', { onchange: showChoice });
  const host = h('input', { ...plain, placeholder: t('mailboxCard.hostPlaceholder') });
  const port = h('select');
  const email = h('input', { ...plain, type: 'email', placeholder: t('mailboxCard.emailPlaceholder') });
  const password = h('input', {
    ...plain,
    autocomplete: 'new-password',
    type: 'password',
    placeholder: t('mailboxCard.passwordPlaceholder'),
  });
  const label = h('input', { ...plain, dir: 'auto', placeholder: t('mailboxCard.namePlaceholder') });
  const server = h(
    '.ns-stack',
    h('.conn-fields', field(t('mailboxCard.hostLabel'), host), field(t('mailboxCard.portLabel'), port)),
    h('p.ns-faint', t('mailboxCard.portHint')),
  );
  const teaching = h('.conn-teach.ns-stack');
  const line = statusLine();
  const submit = h('button.primary', { type: 'submit' }, t('connect'));
  let offered = readPresets({});

  function offer(answer: typeof offered) {
    const [chosen, chosenPort] = [preset.value, port.value];
    offered = answer;
    const options = [
      ['', t('mailboxCard.providerPlaceholder')],
      ...answer.presets.map((one) => [one.key, one.label]),
      [CUSTOM, t('mailboxCard.customServer')],
    ];
    fill(
      preset,
      options.map(([value, text]) => h('option', { value }, text)),
    );
    fill(
      port,
      answer.ports.map((one) => h('option', { value: String(one) }, String(one))),
    );
    preset.value = chosen;
    port.value = answer.ports.includes(Number(chosenPort)) ? chosenPort : String(answer.ports[0]);
    showChoice();
  }

  function showChoice() {
    const chosen = offered.presets.find(({ key }) => key === preset.value);
    server.hidden = preset.value !== CUSTOM;
    fill(
      teaching,
      h('strong', t('mailboxCard.teachTitle')),
      h('p', t(['', 'gmail'].includes(preset.value) ? 'mailboxCard.teachGmail' : 'mailboxCard.teachOther')),
      !!chosen?.help &&
        h('p', { dir: 'auto' }, t('mailboxCard.teachWhere', { help: inOwnDirection(chosen.help) })),
      !!chosen?.page && button('', t('mailboxCard.teachOpenPage'), () => openAddress(chosen.page)),
      h('p.ns-faint', t('mailboxCard.teachStored')),
    );
  }

  async function send() {
    status(line);
    if (!email.checkValidity()) {
      email.focus();
      status(line, t('mailboxCard.badEmail'), 'error');
      return false;
    }
    const isCustom = preset.value === CUSTOM;
    const request = {
      email: email.value.trim(),
      app_password: password.value,
      provider_preset: isCustom ? '' : preset.value,
      host: isCustom ? host.value.trim() : '',
      port: isCustom ? Number(port.value) || 0 : 0,
      label: label.value.trim(),
    };
    fill(submit, t('mailboxCard.submitting'));
    try {
      const { instance, folders } = asRecord(await ctx.api('POST', '/api/connections/imap/connect', request));
      empty();
      await onConnected(asText(asRecord(instance).email) || request.email, asNumber(folders));
      return true;
    } catch (failure) {
      password.value = '';
      status(line, failure);
      password.focus();
      return false;
    } finally {
      fill(submit, t('connect'));
    }
  }

  function empty() {
    for (const one of [preset, host, email, password, label]) one.value = '';
    status(line);
    showChoice();
  }

  const onsubmit = whenSubmitted(() => whileSent(submit, () => kept.save(send)));

  function cancel() {
    kept.end();
    empty();
    close();
  }

  const node = h(
    'form.ns-card.ns-stack',
    { hidden: true, noValidate: true, onsubmit },
    h('h2', t('mailboxCard.connect')),
    field(t('mailboxCard.providerLabel'), preset),
    server,
    field(t('mailboxCard.emailLabel'), email),
    field(t('mailboxCard.passwordLabel'), password),
    teaching,
    field(t('name_optional'), label),
    line,
    h('.ns-row.ns-end', button('', t('cancel'), cancel), submit),
    h('p.ns-faint', t('mailboxCard.submitHint')),
  );
  offer(offered);
  // `fields` leaves out the password, which must never be stored
  const kept = keepFields(node, { ...ctx.copyOf('mailbox'), fields: { preset, host, port, email, label } });
  return {
    node,
    offer(answer: typeof offered) {
      offer(answer);
      kept.mergeRecord({ port: port.value });
    },
  };
}
