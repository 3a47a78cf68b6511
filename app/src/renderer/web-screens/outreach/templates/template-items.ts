// The templates of the library: those that WhatsApp has, the owner's drafts, and email templates, which the owner can
// read here but not edit.
import { asList, asRecord, asText } from '../../../screens/host/index.ts';
import { searchable } from '../../../words/searchable.ts';
import {
  partOfTemplate,
  readButton,
  type MessageTemplate,
  type TemplateButton,
  type TemplateComponent,
} from '../../messages/templates.ts';
import { draftComponents, EDITED, isMediaFormat } from '../../messages/whatsapp-draft.ts';

export type TemplateSource = 'official' | 'local' | 'email';

export interface TemplateItem {
  key: string;
  source: TemplateSource;
  name: string;
  status: string;
  category: string;
  language: string;
  body: string;
  raw: MessageTemplate;
}

export interface TemplateLists {
  official: MessageTemplate[];
  local: MessageTemplate[];
  email: MessageTemplate[];
}

export const templateStatus = ({ status, approval_status, local_status }: MessageTemplate) =>
  (status || approval_status || local_status || 'draft').trim().toUpperCase();

const previewText = ({ preview }: MessageTemplate, key: string) => asText(preview?.[key]);

/** The text that is shown for a template in lists. */
const shownBody = (one: MessageTemplate) =>
  previewText(one, 'body') ||
  partOfTemplate(one, 'BODY')?.text ||
  one.body_text ||
  one.body_html ||
  one.subject;

function headerText(one: MessageTemplate) {
  const { format, text } = asRecord(one.preview?.header ?? partOfTemplate(one, 'HEADER'));
  return (asText(format) || 'TEXT') === 'TEXT' ? asText(text) : '';
}

const buttonsOf = (one: MessageTemplate): TemplateButton[] =>
  one.preview?.buttons
    ? asList(one.preview.buttons).map(readButton)
    : (partOfTemplate(one, 'BUTTONS')?.buttons ?? []);

export function templateItems({ official, local, email }: TemplateLists): TemplateItem[] {
  const item = (source: TemplateSource, id: string, raw: MessageTemplate, own: Partial<TemplateItem>) => ({
    ...{ key: `${source}:${id}`, source, raw, name: raw.name, status: templateStatus(raw) },
    ...{ category: raw.category, language: raw.language, body: shownBody(raw), ...own },
  });
  return [
    ...official.map((raw, at) => item('official', `${raw.id || raw.name || at}:${raw.language}`, raw, {})),
    ...local.map((raw, at) =>
      item('local', raw.id || raw.name || String(at), raw, {
        category: raw.category || previewText(raw, 'category'),
        language: raw.language || previewText(raw, 'language'),
      }),
    ),
    ...email.map((raw, at) =>
      item('email', raw.id || raw.name || raw.event_type || String(at), raw, {
        ...{ status: 'EMAIL', category: 'EMAIL', name: raw.name || raw.event_type || raw.subject },
        body: raw.body_text || raw.body_html || raw.subject,
      }),
    ),
  ];
}

export const TEMPLATE_FILTERS = [
  'all',
  'official',
  'local',
  'email',
  'approved',
  'pending',
  'rejected',
] as const;
export type TemplateFilter = (typeof TEMPLATE_FILTERS)[number];

const statuses: Partial<Record<TemplateFilter, string[]>> = {
  approved: ['APPROVED'],
  pending: ['PENDING', 'SUBMITTED', 'LOCAL_APPROVAL_REQUIRED'],
  rejected: ['REJECTED', 'ERROR', 'SUBMISSION_FAILED', 'DRAFT_VALIDATION_FAILED'],
};

export function filterTemplates(items: TemplateItem[], filter: TemplateFilter, search: string) {
  const wanted = searchable(search.trim());
  return items.filter(
    ({ source, status, name, category, language, body }) =>
      (filter === 'all' || source === filter || !!statuses[filter]?.includes(status)) &&
      searchable([name, category, language, status, body].join('\n')).includes(wanted),
  );
}

/** One template in several languages. */
export interface TemplateFamily {
  key: string;
  name: string;
  source: TemplateSource;
  variants: TemplateItem[];
  /** The variant in the screen's language, else in another form of it (en-GB for en-US), else the first one. */
  preferred: TemplateItem;
  languages: string[];
}

export function groupTemplateFamilies(items: TemplateItem[], lang: string): TemplateFamily[] {
  const families = new Map<string, TemplateItem[]>();
  for (const item of items) {
    const { waba_id, business_id, phone_number_id } = item.raw;
    const key = JSON.stringify([item.source, waba_id || business_id || phone_number_id, item.name]);
    families.set(key, [...(families.get(key) ?? []), item]);
  }
  const tag = (code: string) => code.replace('_', '-').toLowerCase();
  const base = (code: string) => tag(code).split('-')[0];
  return [...families].map(([key, variants]) => ({
    ...{ key, variants, name: variants[0]!.name, source: variants[0]!.source },
    preferred:
      variants.find(({ language }) => tag(language) === tag(lang)) ??
      variants.find(({ language }) => base(language) === base(lang)) ??
      variants[0]!,
    languages: [...new Set(variants.map(({ language }) => language).filter(Boolean))],
  }));
}

/** The fields of the template editor. */
export interface TemplateDraft {
  template_id: string;
  name: string;
  language: string;
  category: string;
  header_text: string;
  body_text: string;
  footer_text: string;
  buttons_json: string;
  /** The components of the template that the draft was made from. */
  original: TemplateComponent[];
}

export const emptyTemplateDraft: TemplateDraft = {
  ...{ template_id: '', name: 'new_whatsapp_template', language: 'he', category: 'MARKETING' },
  ...{ header_text: '', body_text: '', footer_text: '', buttons_json: '[]', original: [] },
};

export function draftOfItem({ raw, body }: TemplateItem): TemplateDraft {
  return {
    template_id: raw.meta_template_id || raw.id,
    name: raw.name || raw.event_type || raw.subject || 'template',
    language: raw.language || 'he',
    category: (raw.category || 'MARKETING').toUpperCase(),
    header_text: headerText(raw),
    body_text: body,
    footer_text: previewText(raw, 'footer') || partOfTemplate(raw, 'FOOTER')?.text || '',
    buttons_json: JSON.stringify(buttonsOf(raw), null, 2),
    original: raw.components,
  };
}

/** Reads the template's buttons; undefined if the JSON is no list. Throws if the text isn't JSON. */
export function parseTemplateButtons(json: string): TemplateButton[] | undefined {
  const buttons: unknown = JSON.parse(json || '[]');
  return Array.isArray(buttons) ? buttons.map(readButton) : undefined;
}

/** The draft as components of a template, with all of the original that the editor can't change. */
export function componentsOfDraft(draft: TemplateDraft, buttons: TemplateButton[]) {
  const { header_text, body_text, footer_text, original } = draft;
  const header_format = partOfTemplate({ components: original }, 'HEADER')?.format;
  const written = {
    header_text,
    body_text,
    footer_text,
    buttons,
    header_format,
    original_components: original,
  };
  return { header_format: header_format || 'TEXT', ...draftComponents(written) };
}

/** Whether the template has more than texts and buttons. If so, a save also sends its components, to keep the rest. */
export const hasMoreThanText = ({ original }: TemplateDraft) =>
  original.some(({ type, format }) => !EDITED.includes(type.toUpperCase()) || isMediaFormat(format));

/** Suggests a name for a copy: "promo_copy_2" and "promo" both give "promo_copy". */
export const nameOfCopy = (name: string) => `${(name || 'template').replace(/_copy(_\d+)?$/, '')}_copy`;
