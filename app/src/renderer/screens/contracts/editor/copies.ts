// Who gets a copy once everyone has signed, by mail and on WhatsApp.
import { field, h, livePart, select, textarea } from '../../kits/making/index.ts';
import { check, errNote, loading, muted, section } from '../parts.ts';
import type { DeliverySettings, WhatsAppCopy } from '../records.ts';
import { t } from '../words.ts';
import type { Editing } from './editing.ts';

const listIn = (text: string) =>
  text
    .split(/[\n,;]/)
    .map((part) => part.trim())
    .filter(Boolean);

export function copiesCard({ shell, editor, edited }: Editing) {
  const { spec, wid } = editor;
  const settings: DeliverySettings = (spec.delivery_settings ??= {
    copy_emails: [],
    signer_email_copy: true,
  });
  const keep = (changes: Partial<DeliverySettings>) => {
    Object.assign(settings, changes);
    edited(false);
  };

  function lines(value: string[], onInput: (next: string[]) => void, placeholder: string) {
    const box = textarea({ rows: 3, dir: 'ltr', placeholder, value: value.join('\n') });
    box.oninput = () => onInput(listIn(box.value));
    return box;
  }

  async function askOptions(sender: string) {
    let choices;
    try {
      choices = await shell.api.whatsAppOptions(wid, sender);
    } catch (error) {
      choices = { senders: [], templates: [], error };
    }
    editor.waChoices = { ...choices, for: sender };
    if (shell.ctx.alive && settings.whatsapp?.phone_number_id === sender) whatsApp.update();
  }

  const whatsApp = livePart(
    'ns-stack',
    () => [!!settings.whatsapp, settings.whatsapp?.phone_number_id, editor.waChoices],
    () => settings.whatsapp && whatsAppForm(settings.whatsapp),
  );

  function whatsAppForm(copy: WhatsAppCopy) {
    const { phone_number_id: sender, template_name, template_language } = copy;
    const choices = editor.waChoices;
    if (choices?.for !== sender) {
      void askOptions(sender);
      return loading();
    }
    const senders = choices.senders.filter(({ can_send }) => can_send);
    const number = select(
      [
        { value: '', label: t('Select') },
        ...senders.map(({ phone_number_id, display_phone }) => ({
          value: phone_number_id,
          label: display_phone || phone_number_id,
        })),
      ],
      sender,
    );
    number.onchange = () => {
      Object.assign(copy, { phone_number_id: number.value, template_name: '', template_language: '' });
      edited(false);
      whatsApp.update();
    };
    const template = select(
      [
        { value: '|', label: t('Select') },
        ...choices.templates.map(({ name, language }) => ({
          value: `${name}|${language}`,
          label: `${name} (${language})`,
        })),
      ],
      `${template_name}|${template_language}`,
    );
    template.onchange = () => {
      const [name = '', language = ''] = template.value.split('|');
      Object.assign(copy, { template_name: name, template_language: language });
      edited(false);
    };
    const numbers = lines(
      copy.recipients,
      (recipients) => {
        copy.recipients = recipients;
        edited(false);
      },
      '+972…',
    );
    const retry = () => {
      editor.waChoices = null;
      whatsApp.update();
    };
    return [
      !!choices.error && errNote(choices.error, retry),
      field(t('Sender number'), number),
      !choices.error &&
        !senders.length &&
        muted(t('Connect WhatsApp Business to your account to send copies.')),
      field(t('Approved template'), template),
      muted(
        t(
          'Outside the conversation window, an approved template with one body variable is required for the document link.',
        ),
      ),
      field(t('Recipient numbers with country code'), numbers),
    ];
  }

  const onWhatsApp = section(
    t('WhatsApp copy'),
    (body) =>
      body.append(
        check(!!settings.whatsapp, t('Send a secure link to signed documents on WhatsApp'), (on) => {
          if (on)
            settings.whatsapp = {
              recipients: [],
              phone_number_id: '',
              template_name: '',
              template_language: '',
            };
          else delete settings.whatsapp;
          edited(false);
          whatsApp.update();
        }),
        whatsApp.node,
      ),
    { open: !!settings.whatsapp || editor.waOpen, onToggle: (open) => (editor.waOpen = open) },
  );

  return {
    node: h(
      'section.ns-card.ns-stack',
      h('h3', t('Copies after signing is complete')),
      muted(
        t(
          'The business owner automatically receives the signed document and signing evidence by email. The signer can download them and request an email copy.',
        ),
      ),
      check(
        settings.signer_email_copy !== false,
        t('Automatically email a copy to signers with an email address'),
        (on) => keep({ signer_email_copy: on }),
      ),
      field(
        t('Additional email copy recipients'),
        lines(settings.copy_emails, (copy_emails) => keep({ copy_emails }), 'name@company.example'),
      ),
      onWhatsApp,
    ),
  };
}
