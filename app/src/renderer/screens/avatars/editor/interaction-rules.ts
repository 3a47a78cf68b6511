// What an avatar may do in a call besides talking, and the checks of these settings before the avatar is published.
import { asList, asRecord, asText } from '../../host/index.ts';
import type { Config } from '../records.ts';

export const canvasKinds = [
  'question',
  'input',
  'calendar',
  'text',
  'image',
  'chart',
  'alert',
  'scheduling_embed',
] as const;

export const fieldTypes = ['text', 'email', 'phone', 'number', 'boolean'] as const;
type FieldType = (typeof fieldTypes)[number];

export interface CaptureField {
  key: string;
  label: string;
  type: FieldType;
  required: boolean;
}

export const MOST_FIELDS = 20;
const MOST_DOMAINS = 20;

/** All interaction settings, with defaults for those that the owner has never set. */
export const interactionBlock = (value: unknown): Config => ({
  canvas_enabled: false,
  canvas_components: ['question', 'input', 'text', 'calendar', 'chart', 'alert'],
  canvas_guidance: '',
  image_domains: [],
  scheduling_url: '',
  capture_enabled: false,
  capture_fields: [],
  capture_instructions: '',
  agent_id: '',
  agent_instructions: '',
  handoff_enabled: false,
  post_call_summary: false,
  ...asRecord(value),
});

export const newField = (type: FieldType = 'text', label = ''): CaptureField => ({
  key: `field_${crypto.randomUUID().replaceAll('-', '').slice(0, 16)}`,
  label,
  type,
  required: false,
});

const LABEL = '[a-z\\d](?:[a-z\\d-]{0,61}[a-z\\d])?';
const HOST = new RegExp(`^(?=.{1,253}$)(?:${LABEL}\\.)+(?=[a-z])${LABEL}$`, 'i');

const isPublicHost = (name: string) => HOST.test(name) && !/\.(local|localhost|internal)$/i.test(name);

function isBookingLink(text: string): boolean {
  if (!URL.canParse(text)) return false;
  const { protocol, hostname, username, password, port } = new URL(text);
  // `URL` drops the port 443, so the typed text is also searched for a port
  const hasPort = !!port || /^https:\/\/[^/?#]*:\d*(?:[/?#]|$)/i.test(text.trim());
  return (
    protocol === 'https:' && !username && !password && !hasPort && /^(.+\.)?calendly\.com$/.test(hostname)
  );
}

/** The first thing that is missing or wrong, with its field. Parts that are switched off aren't checked. */
export function interactionIssue(value: unknown): { code: string; field: string } | undefined {
  if (!value) return undefined;
  const block = interactionBlock(value);
  const kinds = asList(block.canvas_components);
  const domains = asList(block.image_domains).map((domain) => asText(domain).trim());
  const fields = asList(block.capture_fields).map(asRecord);
  const issue = (code: string, field: string) => ({ code, field: `interaction.${field}` });

  if (block.canvas_enabled) {
    if (!kinds.length) return issue('interaction_canvas_components_required', 'canvas_components');
    if (kinds.includes('image')) {
      if (!domains.some(Boolean)) return issue('interaction_image_domains_required', 'image_domains');
      if (domains.length > MOST_DOMAINS || !domains.every(isPublicHost))
        return issue('image_domains_invalid', 'image_domains');
    }
    if (kinds.includes('scheduling_embed') && !isBookingLink(asText(block.scheduling_url)))
      return issue('interaction_scheduling_url_required', 'scheduling_url');
  }
  if (block.capture_enabled) {
    if (!fields.length) return issue('interaction_capture_fields_required', 'capture_fields');
    const unnamed = fields.findIndex(({ label }) => !asText(label).trim());
    if (unnamed >= 0) return issue('capture_label_required', `capture_fields.${unnamed}.label`);
  }
  return undefined;
}
