// Who may read the notebooks, what questions cost, and the masking of sensitive passages in sources.
import { route } from '../../../../shared/platform-path.ts';
import { roleLabel } from '../../../words/role-label.ts';
import { asList, asNumber, asRecord, asText, listIn, texts } from '../../host/index.ts';
import type { BrainCalls } from './calls.ts';
import { readSource, type Source } from './notebook.ts';

export interface Readers {
  agents: { name: string; role: string }[];
  apps: { name: string; isOwner: boolean; isGlobal: boolean }[];
}

export interface QueryLog {
  question: string;
  hasFailed: boolean;
  created_at: string;
  model: string;
  duration_ms: number;
  cost_usd: number | undefined;
  answer: string;
  strategy: string;
  model_provider: string;
  tokens: { input: number; output: number; embedding: number };
  cost_source: string;
  subrequests: { name: string; model: string; cost_usd: number }[];
}

export interface Finding {
  id: string;
  category: string;
  snippet: string;
  replacement: string;
  confidence: number;
  occurrences: number;
  reason: string;
  canApply: boolean;
}

/** The sensitive passages found in each source, by source id. */
export type Findings = Map<string, Finding[]>;

interface MaskingRun {
  status: string;
  findings: Findings;
}

/** How to search for sensitive passages. In the mode "recommend", the platform itself decides what is sensitive. */
export interface Search {
  mode: 'recommend' | 'instructions';
  instructions?: string;
}

export interface Policy {
  enabled: boolean;
  mode: Search['mode'];
  instructions: string;
  keep_original: boolean;
  min_confidence: number;
}

export interface AccessEntry {
  actor: string;
  action: string;
  notebook_title: string;
  target: string;
  detail: string;
  model: string;
  cost_usd: number | undefined;
  created_at: string;
}

export interface FailedSource extends Source {
  notebook_id: string;
  notebook_title: string;
}

const dollars = (value: unknown) => (value === null || value === undefined ? undefined : asNumber(value));

export function governanceRoutes({ api, get }: BrainCalls) {
  return {
    async readReaders(notebook: string): Promise<Readers> {
      const answer = await get(route`/api/kb/notebooks/${notebook}/permissions`);
      return {
        agents: listIn(asRecord(answer), 'agents')
          .map(asRecord)
          .map((one) => ({ name: asText(one.name) || asText(one.id), role: roleLabel(asText(one.role)) })),
        apps: listIn(asRecord(answer), 'apps')
          .map(asRecord)
          .map((one) => ({
            name: asText(one.name) || asText(one.app_id),
            isOwner: !!one.is_owner,
            isGlobal: !!one.is_global,
          })),
      };
    },
    /** The questions asked of a notebook. Only administrators may read them. */
    readQueryLogs: async (notebook: string) =>
      listIn(await get(route`/api/kb/notebooks/${notebook}/query-logs?limit=${500}`), 'logs').map(readLog),

    async findIn(notebook: string, source: string, search: Search) {
      const path = route`/api/kb/notebooks/${notebook}/documents/${source}/redaction/recommend`;
      const answer = await api('ASK', path, search);
      return { run: asText(asRecord(answer).run_id), findings: listIn(answer, 'findings').map(readFinding) };
    },
    applyTo(notebook: string, source: string, run: string, chosen: string[], keep_original: boolean) {
      const path = route`/api/kb/notebooks/${notebook}/documents/${source}/redaction/apply`;
      return api('POST', path, { run_id: run, selected_finding_ids: chosen, keep_original });
    },
    /** Begins to look for sensitive passages in several sources. Returns the id of this scan. */
    async beginScan(notebook: string, source_ids: string[], search: Search, keep_original: boolean) {
      const path = route`/api/kb/notebooks/${notebook}/redaction/scan`;
      return asText(asRecord(await api('ASK', path, { source_ids, ...search, keep_original })).run_id);
    },
    async readRun(notebook: string, run: string): Promise<MaskingRun> {
      const answer = asRecord(await get(route`/api/kb/notebooks/${notebook}/redaction/runs/${run}`));
      const bySource = Object.entries(asRecord(answer.findings_by_doc));
      return {
        status: asText(asRecord(answer.run).status),
        findings: new Map(bySource.map(([source, found]) => [source, asList(found).map(readFinding)])),
      };
    },
    applyRun: (notebook: string, run: string, approved: Record<string, string[]>) =>
      api('POST', route`/api/kb/notebooks/${notebook}/redaction/runs/${run}/apply`, { approved }),
    revertRun: (notebook: string, run: string) =>
      api('POST', route`/api/kb/notebooks/${notebook}/redaction/runs/${run}/revert`),

    async readPolicy(notebook: string): Promise<Policy> {
      const answer = asRecord(await get(route`/api/kb/notebooks/${notebook}/redaction/policy`));
      return {
        enabled: !!answer.enabled,
        mode: answer.mode === 'instructions' ? 'instructions' : 'recommend',
        instructions: asText(answer.instructions),
        keep_original: answer.keep_original !== false,
        min_confidence: asNumber(answer.min_confidence) || 0.75,
      };
    },
    savePolicy: (notebook: string, policy: Policy) =>
      api('PUT', route`/api/kb/notebooks/${notebook}/redaction/policy`, { ...policy, auto_apply: true }),

    /** The log of who used the notebooks. An empty `notebook` or `actor` means all. */
    async readAccess(notebook: string, actor: string) {
      const answer = await get(
        route`/api/kb/access-log?notebook_id=${notebook}&actor_type=${actor}&limit=${300}`,
      );
      const entries = listIn(answer, 'entries')
        .map(asRecord)
        .map((one): AccessEntry => ({
          actor: asText(one.actor_label) || asText(one.actor_type),
          ...texts(one, 'action', 'notebook_title', 'target', 'detail', 'model', 'created_at'),
          cost_usd: dollars(one.cost_usd),
        }));
      return { entries, isAdministrator: !!asRecord(answer).is_admin };
    },
    listFailed: async (): Promise<FailedSource[]> =>
      listIn(await get('/api/kb/failed-documents'), 'documents').map((one) => ({
        ...readSource(one),
        notebook_id: asText(asRecord(one).notebook_id),
        notebook_title: asText(asRecord(one).notebook_title),
      })),
  };
}

function readLog(entry: unknown): QueryLog {
  const one = asRecord(entry);
  return {
    question: asText(one.query_text),
    hasFailed: one.success === false,
    ...texts(one, 'created_at', 'model', 'strategy', 'model_provider', 'cost_source'),
    duration_ms: asNumber(one.duration_ms),
    cost_usd: dollars(one.cost_usd),
    answer: asText(one.answer_preview) || asText(one.error_msg),
    tokens: {
      input: asNumber(one.input_tokens),
      output: asNumber(one.output_tokens),
      embedding: asNumber(one.embedding_tokens),
    },
    subrequests: asList(one.subrequests)
      .map(asRecord)
      .map((part) => ({
        name: asText(part.name) || asText(part.type),
        model: asText(part.model),
        cost_usd: asNumber(part.cost_usd),
      })),
  };
}

export function readFinding(entry: unknown): Finding {
  const one = asRecord(entry);
  return {
    ...texts(one, 'id', 'category', 'snippet', 'replacement', 'reason'),
    confidence: asNumber(one.confidence),
    occurrences: asNumber(one.occurrences) || 1,
    canApply: one.applicable !== false || one.verbatim_ok === true,
  };
}
