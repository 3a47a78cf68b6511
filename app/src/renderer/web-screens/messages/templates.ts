// WhatsApp's message templates, as the platform keeps them for each business account.
import { shortened } from '../../../shared/cut.ts';
import { inOneLine } from '../../../shared/short-text.ts';
import { asList, asRecord, asText } from '../../screens/host/index.ts';
import type { Speech } from '../runtime/index.ts';
import type { MessageForm } from './message-form.ts';
import { TEMPLATE_LANGUAGE_CODES } from './template-languages.ts';

/** A button also keeps the fields that this type doesn't name. */
export interface TemplateButton {
  type: string;
  text?: string;
  url?: string;
  phone_number?: string;
  example?: unknown;
  [other: string]: unknown;
}

interface TemplateCard {
  components: TemplateComponent[];
  media_url: string;
}

export interface TemplateComponent {
  type: string;
  format?: string;
  text?: string;
  buttons?: TemplateButton[];
  [other: string]: unknown;
}

const TEXTS = [
  ...(['id', 'name', 'template_name', 'event_type', 'subject', 'language', 'category', 'status'] as const),
  ...(['approval_status', 'local_status', 'meta_template_id', 'body', 'body_text', 'body_html'] as const),
  ...(['created_at', 'updated_at', 'status_changed_at', 'submitted_at', 'approved_at'] as const),
  ...(['quality_score', 'rejected_reason', 'error', 'waba_id', 'business_id', 'phone_number_id'] as const),
] as const;

export type MessageTemplate = ReturnType<typeof readTemplate>;

export function readTemplate(value: unknown) {
  const record = asRecord(value);
  return {
    ...(Object.fromEntries(TEXTS.map((key) => [key, asText(record[key])])) as Record<
      (typeof TEXTS)[number],
      string
    >),
    components: asList(record.components).map(readComponent),
    /** Only some templates have a preview from the platform. */
    preview: record.preview ? asRecord(record.preview) : undefined,
    validation: record.validation ? readValidation(record.validation) : undefined,
  };
}

export type TemplateValidation = ReturnType<typeof readValidation>;

export const readValidation = (value: unknown) => ({
  isValid: asRecord(value).valid === true,
  errors: asList(asRecord(value).errors).map(asText),
  warnings: asList(asRecord(value).warnings).map(asText),
});

export function readComponent(value: unknown): TemplateComponent {
  const { type, format, text, buttons, ...others } = asRecord(value);
  return {
    type: asText(type),
    ...(format !== undefined && { format: asText(format) }),
    ...(text !== undefined && { text: asText(text) }),
    ...(buttons !== undefined && { buttons: asList(buttons).map(readButton) }),
    ...others,
  };
}

export const readButton = (value: unknown): TemplateButton => ({
  ...asRecord(value),
  type: asText(asRecord(value).type),
});

/** The template's first component of a type, such as "BODY". */
export const partOfTemplate = ({ components }: { components?: TemplateComponent[] }, type: string) =>
  components?.find((one) => one.type.toUpperCase() === type);

export const cardsOf = (carousel: TemplateComponent | undefined): TemplateCard[] =>
  asList(carousel?.cards).map((card) => {
    const { components, media_url, header_media_url } = asRecord(card);
    return {
      components: asList(components).map(readComponent),
      media_url: asText(media_url) || asText(header_media_url),
    };
  });

type Written = Partial<Pick<MessageTemplate, 'components' | 'body_text'>>;

export const templateBodyText = (template: Written | undefined): string =>
  (template && partOfTemplate(template, 'BODY')?.text) || template?.body_text || '';

/** The templates that may be sent. Of several with the same name and language the last one counts. */
export function approvedOfficialTemplates(templates: MessageTemplate[]): MessageTemplate[] {
  const byPair = new Map<string, MessageTemplate>();
  for (const template of templates)
    if (template.status === 'APPROVED') byPair.set(`${template.name}\n${template.language}`, template);
  return [...byPair.values()];
}

export const chosenTemplate = (
  templates: MessageTemplate[],
  { template_name, template_language }: MessageForm,
) =>
  approvedOfficialTemplates(templates).find(
    ({ name, language }) => name === template_name && language === template_language,
  );

/** The highest n among the placeholders {{n}}. */
const highestMark = (text: string) =>
  Math.max(0, ...[...text.matchAll(/\{\{(\d+)\}\}/g)].map(([, mark]) => Number(mark)));

/** The values for the placeholders {{1}}, {{2}} and so on; empty where nothing was filled in. */
export function valuesOf({ template_params }: MessageForm, template: Written | undefined): string[] {
  const params: unknown[] = Array.isArray(template_params) ? template_params : [];
  const count = Math.max(highestMark(templateBodyText(template)), params.length);
  return Array.from({ length: count }, (_, at) => (typeof params[at] === 'string' ? params[at] : ''));
}

const GENERATED = /^campaign_[0-9a-f]{32}$/;
const NAME_LENGTH = 70;

/** The template's name for the owner, or the beginning of its message if the name was generated. */
export function templateDisplayName(
  template: Partial<Pick<MessageTemplate, 'name' | 'template_name' | 'body' | 'body_text' | 'components'>>,
  { say }: Pick<Speech, 'say'>,
): string {
  const name = template.name || template.template_name || '';
  if (!GENERATED.test(name)) return name.replaceAll('_', ' ');
  const written = template.body || template.body_text || partOfTemplate(template, 'BODY')?.text || '';
  return shortened(inOneLine(written), NAME_LENGTH) || say('Campaign message');
}

/** The name of a language such as "pt_BR". */
export function languageDisplayName(code: string, lang = 'en'): string {
  if (!code) return '—';
  try {
    const tag = code.replaceAll('_', '-');
    const name = new Intl.DisplayNames([lang], { type: 'language' }).of(tag);
    return !name || name === tag ? code : name;
  } catch {
    return code;
  }
}

/** All languages of templates, and the current one even if WhatsApp no longer offers it. */
export function templateLanguageOptions(lang: string, current = '') {
  const { compare } = new Intl.Collator(lang);
  return [...new Set([...TEMPLATE_LANGUAGE_CODES, ...(current ? [current] : [])])]
    .map((code) => ({ code, label: languageDisplayName(code, lang) }))
    .sort((one, other) => compare(one.label, other.label));
}
