// The short setup of an app's email sender: a Google account and one consent.
import { button } from '../../../shared/element.ts';
import { h, type Child } from '../../host/index.ts';
import { t } from '../words.ts';
import {
  EXAMPLE_GMAIL,
  literalText,
  revokedNote,
  routingNote,
  senderField,
  termsLinks,
  warning,
  type Rules,
} from './sender-parts.ts';
import type { Sender } from './sender.ts';

export function quickPath(sender: Sender, rules: Rules): Child {
  const { state } = sender;
  const isConnected = sender.isGmailConnected();
  const consent = h('input', {
    type: 'checkbox',
    checked: state.quickConsent,
    onchange() {
      sender.consentQuickly(consent.checked);
      rules.apply();
    },
  });
  const words = state.busy
    ? t('emailSender.connecting')
    : t(isConnected ? 'emailSender.activateGmail' : 'emailSender.connectGoogleActivate');
  // choose the action only at the click, because the owner may have changed the address
  const go = () => (sender.isGmailConnected() ? sender.activateGmail() : sender.connectGmail());
  const canSetUp = !!state.status?.ses_runtime_enabled;
  const setUp = button('', t('emailSender.setupDomain'), () => {
    state.step = 1;
    sender.setMode('custom_domain');
  });
  setUp.disabled = !canSetUp;
  return [
    h('div', h('h2', t('emailSender.quickTitle')), h('p.muted', t('emailSender.quickDescription'))),
    revokedNote(sender),
    senderField(sender, rules, 'sender_email', {
      label: `${t('emailSender.gmailFrom')} *`,
      type: 'email',
      placeholder: EXAMPLE_GMAIL,
    }),
    senderField(sender, rules, 'sender_name', { label: t('emailSender.senderNameOptional') }),
    h('label.profile-policy', consent, h('span', t('emailSender.responsibleConsent'), termsLinks())),
    h(
      '.ns-row',
      rules.button('primary', words, () => !!sender.gmailAddress() && state.quickConsent, go),
      isConnected && h('span.profile-good', literalText(sender.gmail().email)),
    ),
    routingNote(),
    h(
      'details.profile-more',
      h('summary', h('strong', t('emailSender.advancedDomain'))),
      h('p.muted', t('emailSender.advancedDomainDescription')),
      !canSetUp && warning(t('emailSender.domainUnavailableGmailAvailable')),
      setUp,
    ),
  ];
}
