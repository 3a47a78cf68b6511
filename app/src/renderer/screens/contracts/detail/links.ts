// Everyone who takes part in a contract. The owner can send the signing link from here to those who haven't signed yet.
import { route } from '../../../../shared/platform-path.ts';
import { keepFields } from '../../../controls/kept-fields.ts';
import { qv2 } from '../../../shared/qv2.ts';
import { whenDifferent } from '../../../shared/when-different.ts';
import { badge } from '../../host/index.ts';
import { button, field, fill, h, input, livePart, textarea, toast } from '../../kits/making/index.ts';
import { errorWords, problem } from '../errors.ts';
import { muted } from '../parts.ts';
import type { Contract, Recipient } from '../records.ts';
import type { Shell } from '../shell.ts';
import { isActive, recipientState } from '../code-names.ts';
import { t } from '../words.ts';
import { copyText } from '../../../shared/copy-text.ts';
import { liveRows } from '../../../shared/rows-by-id.ts';

export function signingLinks(shell: Shell, shown: () => Contract) {
  const hint = livePart(
    '',
    () => isActive(shown()) && shell.canSend(),
    () =>
      isActive(shown()) &&
      shell.canSend() &&
      muted(t('Copy the link and send it to the signer, or share it through WhatsApp or email.')),
  );
  const list = h('ul.ct-people');
  const rows = liveRows<Recipient>(list, ({ id }) => recipientRow(shell, shown, id));
  return {
    node: h('section.ns-card.ns-stack', h('h3', t('Recipients and signing links')), hint.node, list),
    update() {
      hint.update();
      rows.show(shown().spec.recipients);
    },
  };
}

function recipientRow(shell: Shell, shown: () => Contract, id: string) {
  const { api } = shell;
  const row = h('li');
  const about = h('.ct-person');
  const acts = h('.ns-stack');
  const changed = whenDifferent();
  const changedActs = whenDifferent();
  fill(row, about, acts);

  const recipient = () => shown().spec.recipients.find((one) => one.id === id)!;
  const stateOf = () => shown().recipient_progress.find((one) => one.recipient_id === id)?.state;
  const canAct = () =>
    shell.canSend() && isActive(shown()) && !(id in shown().signatures) && recipient().role !== 'cc';

  const askLink = (replace: boolean) => {
    const contract = shown().id;
    return shell.attempt(async () => {
      shell.keepLink(contract, id, await api.signingLink(contract, id, replace));
      shell.draw();
    });
  };
  async function replace() {
    const word = t('Replace link and revoke previous links');
    const text = t(
      'Previous links and open signing sessions for this recipient will stop working. Replace the link?',
    );
    if (await shell.ctx.confirmDo(word, text, word)) await askLink(true);
  }
  const remind = () =>
    shell.attempt(async () => {
      await api.remindOne(shown().id, id);
      toast(t('Reminder queued for sending.'), 'ok');
      await shell.refreshDetail();
    });

  const message = textarea({ rows: 3, maxLength: 2000, value: shown().spec.title });
  const kept = keepFields(row, {
    ...shell.ctx.host.copyOf(
      'contract',
      `${shown().id}/message to ${id}`,
      route`/api/contracts/envelopes/${shown().id}`,
    ),
    ...{ isRecord: false, fields: { message } },
  });

  function drawActs(link: string | undefined, canBeReminded: boolean) {
    const more = h(
      'details.ct-fold',
      h('summary', t('More actions')),
      h(
        '.ns-row',
        button(t('Replace link and revoke previous links'), replace, { kind: 'plain', small: true }),
        canBeReminded &&
          button(t('Remind this recipient'), remind, { kind: 'plain', small: true, icon: 'bell' }),
      ),
    );
    if (!link)
      return [
        button(t('Show signing link'), () => askLink(false), { kind: 'plain', small: true, icon: 'link' }),
        more,
      ];
    return [
      h(
        'details.ct-fold',
        h('summary', t('Personalize the sharing message')),
        field(
          t('Message accompanying the link'),
          message,
          t('The link is included automatically. This message does not change the contract.'),
        ),
      ),
      sharing(link),
      more,
    ];
  }

  function sharing(link: string) {
    const box = input({ value: link, readOnly: true, dir: 'ltr', ariaLabel: t('Signing link') });
    box.onfocus = () => box.select();
    const text = () => `${message.value.trim()}\n${link}`;
    async function copy() {
      if (await copyText(link)) return toast(t('Link copied'), 'ok');
      box.focus();
      toast(t('Select and copy the link from the field.'));
    }
    async function share(target: 'whatsapp' | 'email') {
      const { title } = shown().spec;
      const isShared = await qv2
        .shareMessage(target, { to: recipient().email, subject: title, body: text() })
        .catch(() => false);
      if (isShared) kept.end();
      else toast(errorWords(problem('')), 'error');
    }
    return h(
      '.ct-share',
      box,
      button(t('Copy'), copy, { kind: 'plain', icon: 'copy' }),
      button('WhatsApp', () => share('whatsapp'), { kind: 'plain' }),
      button(t('Share by email'), () => share('email'), { kind: 'plain' }),
    );
  }

  return {
    row,
    update() {
      const { name, email, slot_label, role } = recipient();
      const { signatures, spec } = shown();
      const known = name || signatures[id]?.signer_name || slot_label;
      const state = stateOf();
      changed([known, email, state], () =>
        fill(
          about,
          h(
            'div',
            h('b', { dir: 'auto', 'data-row-name': '' }, known || t('The signer will fill in their details')),
            email && h('.ns-faint', { dir: 'auto' }, email),
          ),
          badge(recipientState(state), state === 'signed' ? 'ok' : ''),
        ),
      );
      const link = shell.linkOf(shown().id, id);
      const isMailed = !!email && spec.signing_options?.email_invitation !== false;
      const canBeReminded = isMailed && state !== 'waiting_order';
      changedActs([canAct(), link, canBeReminded, role], () =>
        fill(acts, canAct() && drawActs(link, canBeReminded)),
      );
    },
  };
}
