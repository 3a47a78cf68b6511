// What happens after a call once the caller has confirmed their details. These settings are part of the flow's
// document, so they are saved and published with it.
import type { VoiceFlowDocument, VoiceFlowField } from '../records.ts';
import type { RouteCondition } from '../testing/link-field.tsx';

export interface ListRoutingRule {
  list_id: string;
  when: RouteCondition[];
}

export interface AgentHandoff {
  agent_id: string;
  instructions: string;
  /** What the caller must have answered for this agent to get the work; empty if it always does. */
  when: RouteCondition[];
}

export interface IntegrationContact {
  list_ids: string[];
  /** Maps "phone", "email" and "full_name" to fields of the flow. */
  fields: Record<string, string>;
  custom_fields: Record<string, string>;
  tags: string[];
}

export interface VoiceFlowIntegrations {
  enabled: boolean;
  contact: IntegrationContact | null;
  segments: ListRoutingRule[];
  workflow_id: string;
  only_new_members: boolean;
  handoffs: AgentHandoff[];
  record_lead: boolean;
}

export const MOST_RULES = 5;
export const MOST_HANDOFFS = 5;
export const MOST_KNOWLEDGE = 16_000;

export const defaultIntegrations: VoiceFlowIntegrations = {
  enabled: false,
  contact: null,
  segments: [],
  workflow_id: '',
  only_new_members: true,
  handoffs: [],
  record_lead: false,
};

type Stored = Pick<VoiceFlowDocument, 'integrations'>;

/** All settings, with `changes`. Stored settings keep their order, since documents are compared as text. */
export const changedIntegrations = (
  { integrations }: Stored,
  changes: Partial<VoiceFlowIntegrations>,
): Record<string, unknown> => ({ ...integrations, ...defaultIntegrations, ...integrations, ...changes });

const emptyContact: IntegrationContact = { list_ids: [], fields: {}, custom_fields: {}, tags: [] };

/** The flow's settings for other services, with defaults for missing ones. */
export function integrationsOf(document: Stored): VoiceFlowIntegrations {
  const stored = changedIntegrations(document, {}) as unknown as VoiceFlowIntegrations;
  return { ...stored, contact: stored.contact && { ...emptyContact, ...stored.contact } };
}

const usualFields = { phone: 'phone', email: 'email', full_name: 'name' };

/** What "Save to contacts" begins with: the flow's fields for phone, email and name, if it has them. */
export const newContact = (fields: readonly VoiceFlowField[]): IntegrationContact => ({
  ...emptyContact,
  fields: Object.fromEntries(
    Object.entries(usualFields).filter(([, key]) => fields.some((field) => field.key === key)),
  ),
});

/** Settings to save no contact after a call. Lists and journeys are then off too, since only contacts can join them. */
export const withoutContact: Partial<VoiceFlowIntegrations> = {
  contact: null,
  segments: [],
  workflow_id: '',
  record_lead: false,
};

const BETWEEN = '\n\n';

export const fitsKnowledge = (knowledge: string, excerpt: string) =>
  !!excerpt.trim() && knowledge.length + excerpt.length + BETWEEN.length <= MOST_KNOWLEDGE;

export const withExcerpt = (knowledge: string, excerpt: string) =>
  [knowledge, excerpt].filter(Boolean).join(BETWEEN);
