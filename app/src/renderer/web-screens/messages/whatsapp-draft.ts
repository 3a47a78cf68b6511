// The draft of a new WhatsApp message, and what is sent to WhatsApp for its approval.
import { asList, asRecord, asText, texts } from '../../screens/host/index.ts';
import {
  partOfTemplate,
  readButton,
  readComponent,
  templateBodyText,
  type MessageTemplate,
  type TemplateButton,
  type TemplateComponent,
} from './templates.ts';

/** The message's status in one business account. */
export interface TemplateAccountStatus {
  status: string;
  /** Why WhatsApp rejected the message. */
  reason: string;
}

export interface WhatsAppMessageDraft {
  name: string;
  language: string;
  category: string;
  body_text: string;
  header_text: string;
  footer_text: string;
  header_format?: string;
  header_url?: string;
  buttons: TemplateButton[];
  accounts: Record<string, TemplateAccountStatus>;
  /** True once the owner has submitted the message, even if that failed. The fields are locked from then on. */
  attempted?: boolean;
  /** The submitted message's parts, by which the app notices that an account has another message of this name. */
  expected_components?: TemplateComponent[];
  /** The id of the draft's copy in the owner's message library on the platform. */
  local_id?: string;
  /** The components of the approved template that the draft was copied from. */
  original_components?: TemplateComponent[];
}

export const newTemplateName = () => `campaign_${crypto.randomUUID().replaceAll('-', '')}`;

export const blankWhatsAppDraft = (language = 'en_US'): WhatsAppMessageDraft => ({
  name: newTemplateName(),
  language: language || 'en_US',
  category: 'MARKETING',
  body_text: '',
  header_text: '',
  footer_text: '',
  buttons: [],
  accounts: {},
});

/** Reads the draft in a message's record. Undefined if the value can't be one. */
export function readWhatsAppDraft(value: unknown, language = ''): WhatsAppMessageDraft | undefined {
  if (value !== undefined && value !== null && (typeof value !== 'object' || Array.isArray(value)))
    return undefined;
  const given = asRecord(value);
  return {
    ...(given as Partial<WhatsAppMessageDraft>),
    ...texts(given, 'name', 'body_text', 'header_text', 'footer_text'),
    language: asText(given.language) || language || 'en_US',
    category: asText(given.category) || 'MARKETING',
    buttons: asList(given.buttons).map(readButton),
    accounts: Object.fromEntries(
      Object.entries(asRecord(given.accounts)).map(([account, one]) => [
        account,
        { status: asText(asRecord(one).status), reason: asText(asRecord(one).reason) },
      ]),
    ),
    ...(given.original_components !== undefined && {
      original_components: asList(given.original_components).map(readComponent),
    }),
    ...(given.expected_components !== undefined && {
      expected_components: asList(given.expected_components).map(readComponent),
    }),
  };
}

/** A draft that begins with the content of an existing template. */
export function templateToDraft(template: MessageTemplate, header_url = ''): WhatsAppMessageDraft {
  const part = (type: string) => partOfTemplate(template, type);
  return {
    ...blankWhatsAppDraft(template.language),
    category: template.category || 'MARKETING',
    original_components: structuredClone(template.components),
    body_text: templateBodyText(template),
    header_text: part('HEADER')?.text ?? '',
    header_format: part('HEADER')?.format || 'TEXT',
    header_url,
    footer_text: part('FOOTER')?.text ?? '',
    buttons: structuredClone(part('BUTTONS')?.buttons ?? []),
  };
}

export const isMediaFormat = (format = '') => !!format && format !== 'TEXT';

/** The components of a template that this app can edit. */
export const EDITED = ['HEADER', 'BODY', 'FOOTER', 'BUTTONS'];

type Written = Pick<WhatsAppMessageDraft, 'body_text' | 'header_text' | 'footer_text' | 'buttons'> &
  Partial<Pick<WhatsAppMessageDraft, 'header_format' | 'header_url' | 'original_components'>>;

/** The message as components of a template. Components of the copied template that the form can't edit are kept. */
export function draftComponents(draft: Written): { components: TemplateComponent[] } {
  const { original_components: components = [], header_format = 'TEXT', header_url } = draft;
  const source = (type: string) => partOfTemplate({ components }, type);
  const parts: TemplateComponent[] = [];

  const header = source('HEADER');
  if (isMediaFormat(header_format)) {
    const { text: _, ...same } = header?.format === header_format ? header : { type: 'HEADER' };
    const example = header_url ? { header_url: [header_url] } : header?.example;
    parts.push({ ...same, type: 'HEADER', format: header_format, ...(example !== undefined && { example }) });
  } else if (draft.header_text) {
    const same = isMediaFormat(header?.format) ? {} : header;
    parts.push({ ...same, type: 'HEADER', format: 'TEXT', text: draft.header_text });
  }
  parts.push({ ...source('BODY'), type: 'BODY', text: draft.body_text });
  if (draft.footer_text) parts.push({ ...source('FOOTER'), type: 'FOOTER', text: draft.footer_text });
  if (draft.buttons.length) parts.push({ type: 'BUTTONS', buttons: draft.buttons });
  const others = components.filter(({ type }) => !EDITED.includes(type.toUpperCase()));
  return { components: [...parts, ...others] };
}

export function draftSubmissionBody(draft: WhatsAppMessageDraft) {
  const { name, language, category, body_text, header_text, footer_text, buttons } = draft;
  const { header_format, header_url, original_components } = draft;
  return {
    ...{ name, language, category, body_text, header_text, footer_text, buttons, header_format, header_url },
    ...(original_components && draftComponents(draft)),
  };
}

const KEPT = ['flow_id', 'flow_action', 'navigate_screen', 'otp_type'];

/** A text that is equal for two lists of components with the same content. */
export const componentsSignature = (components: TemplateComponent[]) =>
  JSON.stringify(
    components.map(({ type, cards, format = '', text = '', buttons }) => ({
      type,
      cards,
      format,
      text,
      buttons: buttons?.map((button) => ({
        type: button.type,
        text: button.text ?? '',
        url: button.url ?? '',
        phone_number: button.phone_number ?? '',
        ...(button.type === 'COPY_CODE' && { example: button.example }),
        ...Object.fromEntries(KEPT.filter((key) => key in button).map((key) => [key, button[key]])),
      })),
    })),
  );
