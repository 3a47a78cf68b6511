// What the platform stores about one owner's voice agents. Activity, leads and insights are computed from it.

export interface Exit {
  target: string;
  when: string;
  /** Unless this is false, the conversation can leave by this exit only when all details of the step are known. */
  requires_details?: boolean;
}

export interface Step {
  id: string;
  title: string;
  kind: 'conversation' | 'confirm' | 'action' | 'end';
  instructions: string;
  required: string[];
  action: string;
  success_speech: string;
  exits: Exit[];
  x: number;
  y: number;
}

export interface Field {
  key: string;
  label: string;
  kind: 'text' | 'phone' | 'email' | 'number' | 'choice';
  choices: string[];
}

interface Topic {
  id: string;
  title: string;
  answer: string;
}

export interface RouteCondition {
  field: string;
  equals: string;
}

export interface Integrations {
  enabled: boolean;
  contact: {
    list_ids: string[];
    fields: Record<string, string>;
    custom_fields: Record<string, string>;
    tags: string[];
  } | null;
  segments: { list_id: string; when: RouteCondition[] }[];
  workflow_id: string;
  only_new_members: boolean;
  handoffs: { agent_id: string; instructions: string; when: RouteCondition[] }[];
  record_lead: boolean;
}

interface Criterion {
  id: string;
  title: string;
  instructions: string;
  weight: number;
}

/** Stored and returned exactly as received, including the order of keys, because editors compare it as text. */
export interface FlowDocument {
  name: string;
  purpose: string;
  language: string;
  greeting: string;
  goodbye: string;
  fallback: string;
  confirmation_question: string;
  session_phrases: Record<string, string>;
  knowledge: string;
  start: string;
  nodes: Step[];
  fields: Field[];
  topics: Topic[];
  voice?: { provider: string; voice_id: string; speed: number; style: string; pronunciation: string };
  rules?: {
    allowed: string;
    forbidden: string;
    escalation: string;
    actions: string[];
    max_call_seconds: number;
  };
  qualification?: { guidance: string; criteria: Criterion[] };
  integrations?: Partial<Integrations>;
}

interface Revision {
  id: string;
  created_at: string;
  document: FlowDocument;
}

export interface Profile {
  id: string;
  business_id: string;
  version: number;
  enabled: boolean;
  draft: FlowDocument;
  published_id: string;
  /** Newest first. */
  revisions: Revision[];
}

export interface RunState {
  node: string;
  status: 'active' | 'completed';
  facts: Record<string, string>;
  /** For each field, the caller's words that its value was taken from. */
  evidence: Record<string, string>;
}

export interface Receipt {
  id: string;
  simulated: boolean;
}

export interface TurnResult {
  state: RunState;
  speech: string;
  rejected: boolean;
  /** "model_timeout", or the reason why the AI model's decision was refused. */
  rejection?: string;
  trace?: { from: string; path: string[] };
  /** Id of the entry in the flow's `topics` whose answer the agent gave. */
  topic?: string;
  receipt?: Receipt;
  /** The result of what the agent looked up or did for the caller. `service_input` is the request that led to it. */
  service?: unknown;
  service_input?: unknown;
}

export interface Turn {
  /** The turn's number in its conversation, from 1. */
  version: number;
  request_id: string;
  created_at: string;
  /** The caller's words. */
  input: string;
  result: TurnResult;
}

export interface Run {
  id: string;
  owner: string;
  business_id: string;
  profile_id: string;
  /** "draft:7" is the draft that was saved as version 7. */
  revision_id: string;
  mode: 'phone' | 'simulation';
  created_at: string;
  document: FlowDocument;
  state: RunState;
  history: { role: 'user' | 'assistant'; content: string }[];
  events: Turn[];
}

export interface FollowUp {
  status: string;
  next_step: string;
  due_at: string;
  notes: string;
}

export interface Assessment {
  id: string;
  created_at: string;
  revision_id: string;
  result: {
    score: number | null;
    coverage: number;
    summary: string;
    rubric: { guidance: string; criteria: Criterion[] };
    ratings: { criterion_id: string; rating: string; reason: string; evidence_fields: string[] }[];
    missing_information: string[];
    next_step: string;
  };
}

/** Details that a caller has confirmed. They appear as a request in the activity and as a lead. */
export interface Lead extends FollowUp {
  id: string;
  run: Run;
  kind: string;
  facts: Record<string, string>;
  created_at: string;
  work_version: number;
  /** Newest first. */
  assessments: Assessment[];
  /** Newest first. */
  changes: { version: number; created_at: string; change: FollowUp }[];
}

export interface Template {
  id: string;
  version: number;
  source: 'builtin' | 'saved';
  status: 'active' | 'archived';
  category: string;
  name: string;
  description: string;
  document: FlowDocument;
  /** Id of the request that created the template. */
  request_id?: string;
}

export interface VoiceWork {
  owner: string;
  profiles: Profile[];
  /** Newest first. */
  runs: Run[];
  /** Newest first. */
  leads: Lead[];
  templates: Template[];
  /** Id of the agent that answers each phone number. */
  lines: Map<string, string>;
}

export const defaultIntegrations: Integrations = {
  enabled: false,
  contact: null,
  segments: [],
  workflow_id: '',
  only_new_members: true,
  handoffs: [],
  record_lead: false,
};

export const timeOf = (ms = Date.now()) => new Date(ms).toISOString();
