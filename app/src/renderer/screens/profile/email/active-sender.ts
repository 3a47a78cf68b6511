// An app's email sender after its setup: whether it may send, its Google account, and its domains with DNS records.
import { badge, h, type Child, type ScreenContext } from '../../host/index.ts';
import { copyButton } from '../../kits/account/index.ts';
import { formatNumber } from '../../../words/figures.ts';
import { t } from '../words.ts';
import type { SenderDomain } from './routes.ts';
import {
  EXAMPLE_GMAIL,
  literalText,
  note,
  revokedNote,
  routingNote,
  senderField,
  type Rules,
} from './sender-parts.ts';
import type { Sender } from './sender.ts';

export function activeSender(ctx: ScreenContext, sender: Sender, rules: Rules): Child {
  const { status, profile } = sender.state;
  if (!status) return null;
  const isGmail = status.onboarding?.delivery_mode === 'gmail_oauth';
  const isConnected = sender.isGmailConnected();
  const always = () => true;

  function sendingState() {
    if (isGmail)
      return stateRow(
        isConnected,
        t(isConnected ? 'emailSender.gmailConnectedActive' : 'emailSender.reconnectResume'),
        t('emailSender.appMessagesUseGmail'),
      );
    const isOn = status!.sending_enabled;
    const change = rules.button(
      isOn ? 'danger' : 'primary',
      t(isOn ? 'acc_profile_ses_stop' : 'acc_profile_ses_enable'),
      always,
      () => sender.setSending(!isOn),
    );
    const words = t(isOn ? 'acc_profile_ses_sending_on' : 'acc_profile_ses_sending_off');
    return stateRow(isOn, words, t('acc_profile_ses_resend'), change);
  }

  function gmailButton() {
    if (!isGmail && isConnected)
      return rules.button(
        '',
        t('emailSender.useGmailSender'),
        () => !!sender.gmailAddress(),
        sender.activateGmail,
      );
    if (isGmail && isConnected)
      return rules.button('danger', t('emailSender.disconnectGmail'), always, sender.disconnectGmail);
    const isReady = () => isGmail || !!sender.gmailAddress();
    return rules.button(
      isGmail ? 'primary' : '',
      t('emailSender.connectGoogle'),
      isReady,
      sender.connectGmail,
    );
  }

  const gmailTitle = isGmail
    ? t(isConnected ? 'emailSender.gmailConnected' : 'emailSender.reconnectGmail')
    : t('emailSender.preferGmail');
  const gmailBox = h(
    'section.ns-card.ns-stack',
    h('h2', gmailTitle),
    !isGmail &&
      senderField(sender, rules, 'sender_email', {
        label: t('emailSender.gmailAddressConnect'),
        type: 'email',
        placeholder: EXAMPLE_GMAIL,
      }),
    h('p', literalText(sender.gmail().email || profile.sender_email)),
    h('p.ns-faint', t('emailSender.gmailRouting')),
    h('.ns-row', gmailButton()),
  );

  function domainBox({ domain, verified_for_sending, dns_records }: SenderDomain) {
    const check = () => sender.checkDomain(domain);
    const manage = () => sender.manageDns(domain);
    return h(
      'section.ns-card.ns-stack',
      h(
        '.ns-row',
        h('h2', literalText(domain)),
        verified_for_sending
          ? badge(t('acc_profile_ses_verified'), 'ok')
          : badge(t('acc_profile_ses_pending'), 'warn'),
      ),
      !verified_for_sending && [
        h('p', t('acc_profile_ses_add_dns')),
        h('ul.profile-records', dns_records.map(dnsRecord)),
        h(
          '.ns-row',
          rules.button('primary', t('acc_profile_ses_check'), always, check),
          rules.button('', t('acc_profile_ses_managed_dns'), always, manage),
        ),
      ],
    );
  }

  const dnsRecord = ({ type, name, value }: SenderDomain['dns_records'][number]) =>
    h(
      'li',
      h('p.ns-faint', { 'data-row-name': '' }, literalText(`${type} · ${name}`)),
      h('.ns-row', h('code.ns-code.ns-grow', { dir: 'ltr' }, value), copyButton(ctx, value, 'tiny-btn')),
    );

  const { daily_limit, max_send_rate } = status.tenant;
  return [
    revokedNote(sender),
    sendingState(),
    !isGmail && status.domains.map(domainBox),
    gmailBox,
    !isGmail &&
      note(
        'good',
        t('acc_profile_ses_protection', {
          daily: formatNumber(daily_limit),
          rate: formatNumber(max_send_rate),
        }),
      ),
    routingNote(),
  ];
}

const stateRow = (isGood: boolean, words: string, about: string, action?: HTMLElement) =>
  note(
    isGood ? 'good' : 'warn',
    h('.ns-row', h('.ns-grow', h('strong', words), h('p.ns-faint', about)), action),
  );
