// The fields of a message. The form around a message editor keeps them in its own record: a campaign, one send of a
// sequence, a step of a workflow. An editor never changes that record: it reports a new record, in which all other
// fields are the same.

interface SmsOptions {
  connection_id?: string;
  from_number?: string;
}

export interface EmailOptions {
  language?: string;
  preheader?: string;
  /** The id of the email's topic; empty for the topic "General". */
  topic_id?: string;
  experiment?: EmailExperiment;
}

/** Two versions of an email, tested on a part of its audience. */
export interface EmailExperiment {
  sample_percent: number;
  wait_hours: number;
  metric: 'click' | 'open';
  variant_b: MessageForm;
}

export interface MessageForm {
  channel?: string;
  /** The email sender's id. */
  app_id?: string;
  subject?: string;
  body_html?: string;
  body_text?: string;
  email_options?: EmailOptions;
  sms_options?: SmsOptions;
  sender_phone_number_ids?: string[];
  sender_phone_number_id?: string;
  sender_waba_id?: string;
  template_name?: string;
  template_language?: string;
  /** The values for {{1}}, {{2}} and so on. */
  template_params?: string[];
  header_media_url?: string;
  /** "new" while a WhatsApp message is being written and approved. */
  message_source?: string;
  /** Usually a `WhatsAppMessageDraft`, but unchecked: an agent may have written anything here. */
  new_message?: unknown;
}

export interface MessageProps<Form extends MessageForm> {
  value: Form;
  onChange(form: Form): void;
}

/** The chosen WhatsApp numbers, in the order in which they were chosen. */
export const selectedSenderIds = ({
  sender_phone_number_ids,
  sender_phone_number_id,
}: MessageForm): string[] =>
  Array.isArray(sender_phone_number_ids)
    ? sender_phone_number_ids
    : sender_phone_number_id
      ? [sender_phone_number_id]
      : [];
