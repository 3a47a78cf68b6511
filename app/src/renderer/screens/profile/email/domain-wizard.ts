// The four steps to sending from the owner's own domain: choose, details, terms, review.
import { meter } from '../../../controls/meter.ts';
import { h, type Child } from '../../host/index.ts';
import { t } from '../words.ts';
import {
  EXAMPLE_GMAIL,
  literalText,
  routingNote,
  senderField,
  termsLinks,
  warning,
  type Rules,
} from './sender-parts.ts';
import { cleanDomain, CONSENTS, domainMatches, FIELDS, fieldWords, senderDomain } from './sender-rules.ts';
import type { Sender } from './sender.ts';

const STEPS = 4;
const EXAMPLE_DOMAIN = 'yourbusiness.com';
const LEFT_TO_RIGHT = ['website', 'sender_email', 'reply_to', 'expected_monthly_volume'];

export function domainWizard(sender: Sender, rules: Rules): Child {
  const { state } = sender;
  const { step, profile } = state;
  const words = t('acc_profile_ses_step', { n: step, total: STEPS });
  const bar = meter(() => words);
  bar.show((step / STEPS) * 100);
  const views = [chooseStep, detailsStep, termsStep, reviewStep];

  function chooseStep(): Child {
    return [
      option(t('emailSender.recommendedGmail'), t('emailSender.gmailEasy'), false, () =>
        sender.setMode('gmail_oauth'),
      ),
      h(
        'details.profile-more',
        { open: true },
        h('summary', h('strong', t('emailSender.advancedOwnDomain'))),
        option(t('emailSender.chooseBusinessDomain'), t('emailSender.domainExplainer'), true, () =>
          sender.setMode('custom_domain'),
        ),
      ),
    ];
  }

  function detailsStep(): Child {
    const required = sender.requiredFields();
    const placeholders: Record<string, string> = {
      sender_email: `hello@${profile.domain || EXAMPLE_DOMAIN}`,
      reply_to: EXAMPLE_GMAIL,
    };
    return [
      FIELDS.map((name) =>
        senderField(sender, rules, name, {
          label: t(fieldWords(name)) + (required.includes(name) ? ' *' : ''),
          type: name === 'sender_email' ? 'email' : 'text',
          isLtr: LEFT_TO_RIGHT.includes(name),
          placeholder: placeholders[name],
        }),
      ),
      senderField(sender, rules, 'domain', {
        label: `${t('acc_profile_f_domain')} *`,
        isLtr: true,
        placeholder: EXAMPLE_DOMAIN,
        clean: cleanDomain,
      }),
      !!profile.domain &&
        !!senderDomain(profile) &&
        !domainMatches(profile) &&
        h(
          'p.acc-status.ns-error',
          { role: 'alert' },
          t('acc_profile_ses_mismatch', { domain: profile.domain }),
        ),
    ];
  }

  function termsStep(): Child {
    return [
      h('p', t('acc_profile_ses_consent_intro')),
      CONSENTS.map((name) => {
        const box = h('input', {
          type: 'checkbox',
          checked: !!state.consents[name],
          onchange() {
            sender.consent(name, box.checked);
            rules.apply();
          },
        });
        return h(
          'label.profile-policy',
          box,
          h('span', t(`acc_profile_c_${name}`), name === 'terms' && termsLinks()),
        );
      }),
    ];
  }

  function reviewStep(): Child {
    return [
      h('h3', t('acc_profile_ses_review_title')),
      h('p', `${t('acc_profile_ses_mode')} ${t('acc_profile_ses_mode_domain')}`),
      h('p', `${t('acc_profile_ses_business')} `, h('bdi', profile.business_name)),
      h(
        'p',
        `${t('acc_profile_ses_sender')} `,
        h('bdi', profile.sender_name),
        ' · ',
        literalText(profile.sender_email),
      ),
      warning(t('acc_profile_ses_recorded')),
    ];
  }

  function goOn() {
    if (step === STEPS)
      return rules.button(
        'primary',
        t('acc_profile_ses_save_connect'),
        () => sender.isProfileReady() && sender.areConsentsReady(),
        sender.complete,
      );
    const isReady = () => (step === 2 ? sender.isProfileReady() : step !== 3 || sender.areConsentsReady());
    return rules.button('primary', t('acc_profile_ses_continue'), isReady, () => sender.goTo(step + 1));
  }

  return [
    h('.ns-row', h('h2.ns-grow', t('acc_profile_ses_wizard_title')), h('span.ns-faint', words)),
    bar.element,
    !state.status?.ses_runtime_enabled && warning(t('emailSender.domainUnavailableChooseGmail')),
    views[step - 1]?.(),
    h(
      '.ns-row',
      rules.button(
        '',
        t('back'),
        () => step > 1,
        () => sender.goTo(step - 1),
      ),
      h('span.ns-grow'),
      rules.button('', t('acc_profile_ses_save_draft'), () => true, sender.saveDraft),
      goOn(),
    ),
    routingNote(),
  ];
}

const option = (title: string, about: string, isPressed: boolean, onclick: () => unknown) =>
  h(
    'button.ns-card',
    { type: 'button', ariaPressed: String(isPressed), onclick },
    h('strong', title),
    h('span.muted', about),
  );
