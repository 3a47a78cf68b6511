// The WhatsApp numbers that agents write from, grouped by business account.
import { writingDirection } from '../../../shared/languages.ts';
import { route } from '../../../shared/platform-path.ts';
import { busyButton } from '../../controls/busy-button.ts';
import { whileSent } from '../../controls/locked-form.ts';
import { keepFields, type Values } from '../../controls/kept-fields.ts';
import { earlierChangesNote } from '../../controls/earlier-changes-note.ts';
import { saveOver } from '../../controls/save-over.ts';
import { literal } from '../../controls/panel-parts.ts';
import { button } from '../../shared/element.ts';
import { qv2 } from '../../shared/qv2.ts';
import {
  asList,
  asRecord,
  asText,
  badge,
  textWithoutSecret,
  emptyNote,
  h,
  loadedView,
  openAddress,
  whenSubmitted,
} from '../host/index.ts';
import { field, status, statusLine } from '../kits/account/index.ts';
import type { Tab, TabPane } from './frame.ts';
import { head } from './parts.ts';
import { t, tNodes } from './words.ts';

type Number = ReturnType<typeof readNumber>;

function readNumber(entry: unknown) {
  const one = asRecord(entry);
  const notice = asRecord(one.health);
  return {
    id: asText(one.phone_number_id),
    phone: asText(one.display_phone) || asText(one.phone_number_id),
    account: asText(one.waba_id) || asText(one.business_id),
    alias: asText(one.account_alias),
    description: asText(one.account_description),
    verifiedName: asText(one.verified_name),
    canSend: one.can_send === true,
    needsOwner: one.requires_owner_action === true,
    agentId: asText(one.agent_id),
    notice: one.health
      ? {
          title: asText(notice.title),
          message: asText(notice.message),
          language: asText(notice.language),
          url: asText(notice.provider_action_url),
        }
      : null,
  };
}

const readNumbers = (answer: unknown) => asList(asRecord(answer).numbers).map(readNumber);

export function whatsAppTab({ ctx, wait, clear, sayFailed }: Tab): TabPane {
  let editor: { account: string; node: HTMLElement } | undefined;
  const readAccounts = async () => readNumbers(await ctx.get('/api/waba-onboarding/accounts'));
  const view = loadedView(ctx, {
    key: 'wa',
    load: readAccounts,
    paint,
    failed: t('whatsappConnections.errLoad'),
  });

  function paint(numbers: Number[]) {
    const accounts = [...new Set(numbers.map(({ account }) => account))];
    const summary = t('whatsappConnections.summary', { accounts: accounts.length, numbers: numbers.length });
    const connect = button(
      'primary',
      t(`whatsappConnections.${numbers.length ? 'add' : 'connect'}`),
      connectNumber,
    );
    return h(
      '.ns-stack.conn-wide-gaps',
      head(
        t('whatsappConnections.title'),
        numbers.length ? summary : '',
        busyButton('', t('refresh'), (): unknown => view.reload()),
        connect,
      ),
      h(
        'details',
        h('summary', t('whatsappConnections.helpLabel')),
        h('p.muted', t('whatsappConnections.helpBody')),
      ),
      !numbers.length && emptyNote(t('whatsappConnections.empty')),
      numbers.map(noticeOf),
      accounts.map((id) => accountBlock(numbers.filter(({ account }) => account === id))),
    );
  }

  function noticeOf({ needsOwner, notice, phone }: Number) {
    if (!needsOwner || !notice) return null;
    return h(
      '.conn-notice',
      { role: 'note', dir: writingDirection(notice.language) },
      h('p', h('strong', notice.title), ' · ', h('bdi', { dir: 'ltr' }, phone)),
      h('p.conn-lines', notice.message),
      !!notice.url && button('', t('whatsappConnections.openMeta'), () => openAddress(notice.url)),
    );
  }

  function accountBlock(own: Number[]) {
    const { account, alias, verifiedName, description } = own[0]!;
    const isEdited = editor?.account === account;
    const edit = button('', t('whatsappIdentity.edit'), () => toggleEditor(own[0]!));
    edit.ariaLabel = t('whatsappIdentity.editAria');
    edit.ariaExpanded = String(isEdited);
    const failed = statusLine();
    const fetchName = busyButton('ghost', t('whatsappIdentity.fetchName'), () =>
      change('SET', route`/api/waba-onboarding/accounts/${account}/refresh-names`).catch(() =>
        status(failed, t('whatsappIdentity.errFetchNames'), 'error'),
      ),
    );
    return h(
      'section.conn-group',
      { dataset: { account, namedRow: '' } },
      h(
        '.ns-row',
        h(
          '.ns-grow',
          h('h3', h('bdi', { 'data-row-name': '' }, alias || verifiedName || t('whatsappIdentity.unnamed'))),
          !!description && h('p.muted', h('bdi', description)),
          !!alias &&
            !!verifiedName &&
            h('p.ns-faint', tNodes('whatsappIdentity.whatsappName', { value: h('bdi', verifiedName) })),
          h('p.ns-faint', tNodes('whatsappIdentity.accountId', { value: literal(account) })),
        ),
        h('.ns-row.ns-end', !verifiedName && fetchName, edit),
      ),
      failed,
      isEdited && editor?.node,
      h('ul.panel-rows', own.map(numberRow)),
    );
  }

  function numberRow({ id, phone, needsOwner, canSend, agentId }: Number) {
    const [words, tone] = needsOwner
      ? (['whatsappConnections.actionRequired', 'warn'] as const)
      : canSend
        ? (['socialConnect.card.connected', 'ok'] as const)
        : (['socialConnect.card.needsReconnect', 'bad'] as const);
    const toAgent = button('', t('whatsappConnections.assignedAgent'), () => ctx.window.selectAgent(agentId));
    return h(
      'li.conn-row.ns-row',
      { dataset: { number: id } },
      h('.ns-grow.ns-row', h('span', { 'data-row-name': '' }, literal(phone)), badge(t(words), tone)),
      agentId ? toAgent : h('span.ns-faint', t('whatsappConnections.noAgent')),
    );
  }

  function toggleEditor(of: Number) {
    editor = editor?.account === of.account ? undefined : { account: of.account, node: editorOf(of) };
    view.repaint();
    editor?.node.querySelector('input')?.focus();
  }

  function editorOf({ account, alias, description, verifiedName }: Number) {
    const placeholder = verifiedName || t('whatsappIdentity.aliasPlaceholder');
    const name = h('input', { dir: 'auto', maxLength: 120, value: alias, placeholder });
    const about = h('textarea', { dir: 'auto', maxLength: 500, rows: 2, value: description });
    const failed = statusLine();
    const save = h('button.primary', { type: 'submit' }, t('save'));
    async function send() {
      try {
        const path = route`/api/waba-onboarding/accounts/${account}/profile`;
        const saved = await saveOver<Values, unknown>(kept, {
          async read(): Promise<Values> {
            const now = (await readAccounts()).find((one) => one.account === account);
            return { name: now?.alias ?? alias, about: now?.description ?? description };
          },
          write: (now) =>
            change(
              'PATCH',
              path,
              { alias: now.name, description: now.about },
              () => editor?.account === account && (editor = undefined), // another account's editor may be open by now
            ),
          nameOf: (key) => t(key === 'name' ? 'name' : 'description'),
          signal: ctx.signal,
        });
        return !!saved;
      } catch (failure) {
        status(failed, textWithoutSecret(failure, t('whatsappIdentity.errSave')), 'error', failure);
        return false;
      }
    }
    const onsubmit = whenSubmitted(() => whileSent(save, () => kept.save(send)));
    function close() {
      kept.end();
      editor = undefined;
      view.repaint();
    }
    const form = h(
      'form.ns-card.ns-stack',
      { onsubmit },
      field(t('name'), name),
      field(t('description'), about),
      h('p.ns-faint', t('whatsappIdentity.aliasNote')),
      failed,
      h('.ns-row.ns-end', button('', t('cancel'), close), save),
    );
    const kept = keepFields(form, {
      ...ctx.copyOf('number account', account, route`/api/waba-onboarding/accounts#${account}`),
      fields: { name, about },
    });
    form.prepend(earlierChangesNote(kept, kept.fill) ?? '');
    return form;
  }

  async function change(method: 'PATCH' | 'SET', path: string, body?: object, then?: () => unknown) {
    const answer = await ctx.api(method, path, body);
    then?.();
    view.repaint(Array.isArray(asRecord(answer).numbers) ? readNumbers(answer) : undefined);
  }

  async function connectNumber() {
    clear();
    try {
      await qv2.screen.openWeb('/connections');
    } catch (failure) {
      return sayFailed(failure, t('acc_channels_not_opened'));
    }
    ctx.toast(t('acc_channels_wa_browser'));
    wait.begin();
  }

  return { node: view.node, load: view.reload };
}
