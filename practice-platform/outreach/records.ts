// What the platform stores about one owner's customers. Counts, filters, histories and consent are computed from it.
import type { EventConnection } from './events/records.ts';
import type { Journey, Run } from './journeys/records.ts';
import { emptyMarketingData, type MarketingData } from './data-records.ts';
import { emptySends, type Sends } from './sends/records.ts';

export const SECOND = 1000;

interface OptIn {
  granted_at: string;
  source: string;
  evidence?: string;
}

interface Consent {
  email_opt_in?: OptIn;
  whatsapp_opt_in?: OptIn;
  sms_opt_in?: OptIn;
  sms_opt_out?: boolean;
  whatsapp_opt_out?: boolean;
  unsubscribed_at?: string;
  unsubscribe_source?: string;
}

export interface Contact {
  id: string;
  full_name: string;
  first_name: string;
  email: string;
  phone: string;
  status: 'active' | 'unsubscribed' | 'suppressed' | 'bounced' | 'archived';
  created_at: string;
  updated_at: string;
  source_type: string;
  locale: string;
  tags: string[];
  fields: Record<string, string | number>;
  consent: Consent;
  /** Reasons why mail services don't deliver to this address. */
  emailBlocks?: EmailBlock[];
}

interface EmailBlock {
  id: string;
  scope: 'global' | 'app';
  app_name: string;
  created_at: string;
  source: string;
  reason: string;
}

export interface ContactList {
  id: string;
  name: string;
  description: string;
  source_type: string;
  updated_at: string;
  members: Set<string>;
}

export type EventKind =
  | 'joined'
  | 'sent'
  | 'delivered'
  | 'read'
  | 'failed'
  | 'replies'
  | 'opened'
  | 'clicked'
  | 'lists'
  | 'workflows'
  | 'conversions';

export interface ContactEvent {
  kind: EventKind;
  at: number;
  title?: string;
  body?: string;
  channel?: 'email' | 'whatsapp_template' | 'sms';
  status?: string;
  error?: string;
  url?: string;
  /** Id of the message that the event belongs to. A message counts once, however often it was opened. */
  message?: string;
  suspected?: boolean;
  observation?: { source: string };
  campaign_id?: string;
  /** The provider's error code. */
  code?: string;
  ip_address?: string;
  user_agent?: string;
  /** Set for an event reported by another system. */
  namespace?: string;
  reference?: string;
  amount?: string;
  currency?: string;
}

interface ConsentChange {
  contact: string;
  at: number;
  before?: { status: string };
  after: { status: string; consent: Consent };
  actor_kind: string;
  actor_id: string;
  source: string;
}

export interface Media {
  url: string;
  type: string;
  caption?: string;
  filename?: string;
}

export interface Message {
  id: string;
  direction: 'inbound' | 'outbound';
  text: string;
  at: number;
  source: 'customer' | 'manual' | 'workflow' | 'campaign';
  /** Why a message from the business failed. Its other states follow from its age. */
  failed?: string;
  is_unsubscribe?: boolean;
  action_taken?: string;
  media?: Media[];
  location?: { name: string; address: string; latitude: number; longitude: number };
  shared_contacts?: { name: { formatted_name: string }; phones: { phone: string }[] }[];
  template_name?: string;
  campaign_name?: string;
  campaign_id?: string;
  workflow_id?: string;
  workflow_name?: string;
  content_source?: string;
}

export interface Conversation {
  key: string;
  contact: string;
  /** The phone number of the business. */
  sender: string;
  template_name: string;
  campaign_name: string;
  list_name: string;
  messages: Message[];
  /** Free text can be sent until this time. */
  openUntil: number;
}

export interface ReplyRule {
  id: string;
  name: string;
  keywords: string[];
  match_mode: 'exact' | 'contains';
  phone_number_id: string;
  action: 'unsubscribe' | 'add_to_list' | 'workflow';
  target_id: string;
  enabled: boolean;
}

interface Attempt {
  id: string;
  started_at: number;
  operation: string;
  source: string;
  status: string;
  duration_ms: number | null;
  http_status?: number;
  error_type?: string;
  client_request_id?: string;
  references: Record<string, string>;
}

interface FlowRun {
  workflow_id: string;
  contact: string;
  at: number;
  status: 'completed' | 'failed' | 'active' | 'paused' | 'stopped';
  /** Name of the workflow's goal that the contact reached, such as "Ordered online". */
  goal?: string;
}

export interface Audience {
  contacts: Map<string, Contact>;
  lists: ContactList[];
  events: Map<string, ContactEvent[]>;
  changes: ConsentChange[];
  conversations: Conversation[];
  rules: ReplyRule[];
  ruleEvents: { created_at: string; event_type: string; detail: Record<string, string> }[];
  attempts: Attempt[];
  settings: { is_enabled: boolean };
  automations: { id: string; name: string; description: string; enabled: boolean }[];
  workflows: Journey[];
  journeyRuns: Run[];
  /** Agents that answer customers. */
  replyAgents: { id: string; name: string }[];
  data: MarketingData;
  connections: EventConnection[];
  views: Record<string, string[]>;
  /** Sent replies by request id, so that a repeated request sends nothing. */
  replies: Map<string, Message>;
  runs: FlowRun[];
  sends: Sends;
}

export const emptyAudience = (): Audience => ({
  contacts: new Map(),
  lists: [],
  events: new Map(),
  changes: [],
  conversations: [],
  rules: [],
  ruleEvents: [],
  attempts: [],
  settings: { is_enabled: true },
  automations: [],
  workflows: [],
  journeyRuns: [],
  replyAgents: [],
  data: emptyMarketingData(),
  connections: [],
  views: {},
  replies: new Map(),
  runs: [],
  sends: emptySends(),
});

export const addEvent = ({ events }: Audience, contact: string, event: ContactEvent) => {
  const own = events.get(contact);
  if (own) own.push(event);
  else events.set(contact, [event]);
};
