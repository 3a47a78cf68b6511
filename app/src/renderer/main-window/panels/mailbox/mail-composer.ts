// The form for a reply, a forward or a new email. Its state is in `compose`, so it can be rebuilt at any time.
import { failureLine, labelled } from '../../../controls/fields.ts';
import { toast } from '../../../controls/toast.ts';
import { button } from '../../../shared/element.ts';
import { fill, h } from '../../../shared/h.ts';
import { localize } from '../../../shared/localized-nodes.ts';
import { untilSignedIn } from '../../../shared/signed-out.ts';
import { qv2OfOpenBusiness } from '../../ground/businesses/index.ts';
import { friendlyError } from '../../../words/failure-sentences.ts';
import { mailButton, type Reading } from './mail-parts.ts';
import type { MailFields } from './mail-prefill.ts';
import {
  changeMail,
  leavingDraft,
  mailEvents,
  mailSenders,
  mailState,
  noteMail,
  type Compose,
} from './mail-state.ts';
import { attachedNames, mailIsolate } from './mail-text.ts';
import { t } from './words.ts';

export const FLASH_MS = 8000;

const TITLES = { new: 'mail_new', reply: 'mail_reply', forward: 'mail_forward' } as const;

export function mailComposer(compose: Compose): Reading {
  const { kind, message, fields } = compose;
  const kept = (key: keyof MailFields, dir: string) => ({
    name: key,
    dir,
    value: fields[key],
    autocomplete: 'off',
    oninput({ target }: Event) {
      fields[key] = (target as HTMLInputElement).value;
      noteMail(compose);
    },
  });
  const to = h('input', kept('to', 'ltr'));
  const subject = h('input', { ...kept('subject', 'auto'), placeholder: ' ' });
  const name = () => t('mail_message');
  const body = h('textarea', { ...kept('body', 'auto'), rows: 12, placeholder: name, ariaLabel: name });
  body.setSelectionRange(0, 0);
  /** The attachments that won't be forwarded, since the platform sends only text. */
  const leftOut = kind === 'forward' && message ? attachedNames(message) : [];
  const from = message ? null : senderChoice(compose);
  const status = failureLine();
  // "Send" isn't a submit button, because Enter in a field would then send an unfinished email
  const send = mailButton('primary', 'send', () => t('send'), submit);
  function close() {
    compose.copy.end();
    changeMail({ compose: null });
  }
  const discard = button('ghost', () => t('mail_discard'), close);

  function submit() {
    const empty = [to, subject, body].find(({ value }) => !value.trim());
    if (empty) empty.focus();
    else void sendMail(compose);
  }

  function update() {
    from?.update();
    const { agentId, isSending = false, failure } = compose;
    send.disabled = !agentId;
    send.ariaBusy = isSending ? 'true' : null;
    to.readOnly = subject.readOnly = body.readOnly = discard.disabled = isSending;
    localize(status, () => (!agentId ? t('mail_no_agents') : failure ? friendlyError(failure) : ''));
  }

  const node = h(
    '.mail-composer',
    {
      role: 'form',
      ariaLabel: () => t(TITLES[kind]),
    },
    h(
      '.mail-toolbar',
      mailButton(
        'ghost mail-back',
        'back',
        () => t('back'),
        () => leavingDraft(close),
      ),
      h('h2', () => t(TITLES[kind])),
    ),
    h(
      '.mail-page',
      from
        ? labelled(() => t('mail_from'), from.node)
        : h(
            '.field',
            h('span', () => t('mail_from')),
            h('p', senderText(message?.agent_name, message?.agent_email_address)),
          ),
      labelled(() => t('mail_to'), to),
      labelled(() => t('mail_subject'), subject),
      body,
      leftOut.length > 0 &&
        h('p.muted', { role: 'note' }, () =>
          t('mail_attachments_stay', { names: leftOut.map(mailIsolate).join(', ') }),
        ),
      h('.mail-actions', send, discard, status),
    ),
  );
  return { node, update, focus: () => (kind === 'reply' ? body : to).focus() };
}

/** The choice of the sender. Updated while the form is open, because new emails may reveal more senders. */
function senderChoice(compose: Compose) {
  const node = h('select', { name: 'from' });
  node.onchange = () => {
    compose.agentId = node.value;
    noteMail(compose);
  };
  let drawn = '';
  function update() {
    const senders = mailSenders();
    if (drawn === JSON.stringify(senders)) return;
    drawn = JSON.stringify(senders);
    if (!senders.some(({ id }) => id === compose.agentId)) compose.agentId = senders[0]?.id ?? '';
    fill(
      node,
      senders.map(({ id, name, address }) => new Option(senderText(name, address), id)),
    ).value = compose.agentId;
  }
  return { node, update };
}

const senderText = (name?: string, address?: string) =>
  [name, address && mailIsolate(`<${address}>`)].filter(Boolean).join(' ');

async function sendMail(compose: Compose) {
  if (compose.isSending) return;
  const own = mailState();
  Object.assign(compose, { isSending: true, failure: undefined });
  mailEvents.changed.tell();
  try {
    const send = () => qv2OfOpenBusiness().sendMail(compose.agentId, { ...compose.fields });
    await compose.copy.send(async () => {
      await send();
      compose.copy.end();
    });
  } catch (failure) {
    Object.assign(compose, { isSending: false, failure });
    untilSignedIn(failure, () => {
      if (compose.failure !== failure) return;
      compose.failure = undefined;
      mailEvents.changed.tell();
    });
    // a notice, because the owner has closed the form and believes that the email was sent
    if (!document.querySelector('.mail-composer') || mailState().compose !== compose)
      toast(`${t('mail_not_sent')} ${friendlyError(failure)}`, 'error');
    return mailEvents.changed.tell();
  }
  if (own.compose === compose) own.compose = null;
  own.flashUntil = Date.now() + FLASH_MS;
  if (own === mailState()) mailEvents.sent.tell();
}
