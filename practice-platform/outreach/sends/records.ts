// What an owner sends to many people: campaigns with their folders and drafts, templates, mail senders and designs. The
// results of each message are stored in the contacts' events.

export type Channel = 'whatsapp_template' | 'email' | 'sms';

export interface Campaign {
  id: string;
  name: string;
  channel: Channel;
  status: 'draft' | 'queued' | 'sending' | 'sent' | 'failed' | 'cancelled' | 'paused';
  /** Ids of the contacts that haven't got the campaign yet. */
  waiting: string[];
  list_name: string;
  filters: { list_ids?: string[] };
  subject: string;
  body_text: string;
  template_name: string;
  send_strategy: 'immediate' | 'scheduled' | 'window' | 'spread' | 'sequence';
  /** Times in milliseconds; 0 for none. */
  starts: number;
  ends: number;
  zone: string;
  started: number;
  updated: number;
  folder_id: string;
  last_error: string;
  schedule?: {
    series_name?: string;
    step_number?: number;
    minutes_before?: number;
    offset_minutes?: number;
  };
  sender_phone_number_id: string;
  experiment?: { sample_percent: number; wait_hours: number; state: 'running' | 'won' | 'tied' };
  /** Older campaigns have no copy of what was sent. */
  keepsCopies: boolean;
  /** The fields that the owner filled in for the campaign. */
  fields?: Record<string, unknown>;
}

export interface Draft {
  id: string;
  revision: number;
  form: { name: string; channel: string; [field: string]: unknown };
  updated: number;
  folder_id: string;
}

export interface Component {
  type: string;
  format?: string;
  text?: string;
  buttons?: Record<string, unknown>[];
  [other: string]: unknown;
}

export interface Template {
  id: string;
  /** Id of the WhatsApp Business account that has the template; empty for a draft of the owner. */
  waba_id: string;
  name: string;
  language: string;
  category: string;
  components: Component[];
  status: string;
  /** When WhatsApp decides on the template. */
  judgedAt: number;
  updated: number;
  rejected_reason: string;
}

export interface Design {
  id: string;
  name: string;
  revision: number;
  content: Record<string, unknown>;
}

interface ReportDelivery {
  id: string;
  campaign_name: string;
  recipient: string;
  channel: string;
  at: number;
  error?: string;
}

interface MailSender {
  app_id: string;
  name: string;
  scope: 'account' | 'app';
  sender_email: string;
  ready: boolean;
  configured: boolean;
  provider: string;
  configuration: Record<string, string>;
}

export interface Sends {
  campaigns: Campaign[];
  drafts: Draft[];
  /** Ids of drafts that have become campaigns. */
  published: Set<string>;
  folders: { id: string; name: string }[];
  official: Template[];
  local: Template[];
  designs: Design[];
  mailSenders: MailSender[];
  gmail: { connection_id: string; email: string; label: string; ready: boolean }[];
  /** Answers to test sends by request id. */
  tests: Map<string, { status: string; to: string }>;
  /** Whether the owner's own address no longer gets mail. */
  isSuppressed: boolean;
  topics: { id: string; name: string }[];
  policy: Record<string, unknown>;
  sms: { id: string; label: string; status: string; numbers: number }[];
  reportSettings: {
    enabled: boolean;
    emails: string[];
    phones: string[];
    language: string;
    sender_phone_number_id: string;
  };
  reports: ReportDelivery[];
}

export const emptySends = (): Sends => ({
  campaigns: [],
  drafts: [],
  published: new Set(),
  folders: [],
  official: [],
  local: [],
  designs: [],
  mailSenders: [
    {
      app_id: 'account-sender',
      name: 'Account',
      scope: 'account',
      sender_email: '',
      ready: false,
      configured: false,
      provider: '',
      configuration: {},
    },
  ],
  gmail: [],
  tests: new Map(),
  isSuppressed: false,
  topics: [],
  policy: { daily_limit: 2, weekly_limit: 5, require_confirmation: false },
  sms: [],
  reportSettings: { enabled: false, emails: [], phones: [], language: 'en', sender_phone_number_id: '' },
  reports: [],
});
