// Lists who has read a notebook and what was asked. Masks sensitive passages: in one source, in several after a scan,
// or by the notebook's policy.
import { randomUUID } from 'node:crypto';
import type { Businesses } from '../businesses/businesses.ts';
import { limitOf, Refusal, type Call, type Routes } from '../server/routes.ts';
import type { Notebook, Source } from './records.ts';
import { findingsIn, masked, type Finding } from './masks.ts';
import type { BrainLookup } from './brain-lookup.ts';

const SCAN_MS = 2500;

interface Run {
  id: string;
  notebook: Notebook;
  doneAt: number;
  status: string;
  keepsOriginal: boolean;
  found: Map<Source, Finding[]>;
}

export function governanceRoutes(lookup: BrainLookup, { agentsOf }: Businesses) {
  const { accountOf, brainOf, notebookOf, sourceIn, sourceOf } = lookup;
  const runs = new Map<string, Run>();
  const administrators = new Set(['owner-dana']);
  const isAdministrator = (call: Call) => administrators.has(accountOf(call).id);

  function runOf(call: Call) {
    const run = runs.get(call.ids.run ?? '');
    if (!run || run.notebook !== notebookOf(call)) throw new Refusal(404, 'Scan not found');
    if (run.status === 'scanning' && Date.now() >= run.doneAt) run.status = 'report_ready';
    return run;
  }

  function begin(
    notebook: Notebook,
    sources: Source[],
    ms: number,
    { mode, instructions, keep_original }: Call['body'],
  ) {
    const run: Run = {
      id: randomUUID(),
      notebook,
      doneAt: Date.now() + ms,
      status: ms ? 'scanning' : 'report_ready',
      keepsOriginal: keep_original !== false,
      found: new Map(sources.map((one) => [one, findingsIn(one.text, mode, instructions)])),
    };
    runs.set(run.id, run);
    return run;
  }

  function apply(source: Source, findings: Finding[], ids: unknown, keepsOriginal: boolean) {
    const chosen = findings.filter(({ id }) => (ids as string[]).includes(id));
    if (!chosen.length) return;
    source.original = keepsOriginal ? (source.original ?? source.text) : undefined;
    source.text = masked(source.text, chosen);
  }

  const routes: Routes = {
    'GET /api/kb/notebooks/{notebook}/permissions': (call) => {
      notebookOf(call);
      return {
        body: {
          agents: agentsOf(call).map(({ id, name, role }) => ({ id, name, role })),
          apps: [
            { app_id: 'app-orders', name: 'Order form', is_owner: true },
            { app_id: 'app-help', name: 'Help center', is_global: true },
          ],
        },
      };
    },
    'GET /api/kb/notebooks/{notebook}/query-logs': (call) => {
      if (!isAdministrator(call)) throw new Refusal(403, 'Only for administrators');
      return { body: { logs: notebookOf(call).logs.slice(0, limitOf(call, 100)) } };
    },
    'GET /api/kb/access-log': (call) => {
      const notebook = call.query.get('notebook_id');
      const actor = call.query.get('actor_type');
      const entries = brainOf(call).access.filter(
        (one) => (!notebook || one.notebook_id === notebook) && (!actor || one.actor_type === actor),
      );
      return { body: { entries: entries.slice(0, limitOf(call, 300)), is_admin: isAdministrator(call) } };
    },

    'POST /api/kb/notebooks/{notebook}/documents/{document}/redaction/recommend': (call) => {
      const source = sourceOf(call);
      const run = begin(notebookOf(call), [source], 0, call.body);
      return { body: { run_id: run.id, findings: run.found.get(source) } };
    },
    'POST /api/kb/notebooks/{notebook}/documents/{document}/redaction/apply': (call) => {
      const run = runs.get(String(call.body.run_id));
      const source = sourceOf(call);
      if (!run?.found.has(source)) throw new Refusal(404, 'Search for sensitive text first.');
      const { selected_finding_ids, keep_original } = call.body;
      apply(source, run.found.get(source)!, selected_finding_ids, keep_original !== false);
      return {};
    },
    'POST /api/kb/notebooks/{notebook}/redaction/scan': (call) => {
      const notebook = notebookOf(call);
      const ids = call.body.source_ids as string[];
      const sources = ids.map((id) => sourceIn(notebook, id));
      return { body: { run_id: begin(notebook, sources, SCAN_MS, call.body).id } };
    },
    'GET /api/kb/notebooks/{notebook}/redaction/runs/{run}': (call) => {
      const { status, found } = runOf(call);
      const findings = [...found].map(([{ id }, findings]) => [id, findings]);
      return {
        body: {
          run: { status },
          findings_by_doc: status === 'scanning' ? {} : Object.fromEntries(findings),
        },
      };
    },
    'POST /api/kb/notebooks/{notebook}/redaction/runs/{run}/apply': (call) => {
      const run = runOf(call);
      if (run.status !== 'report_ready') throw new Refusal(409, 'This scan can’t be applied any more.');
      const approved = Object(call.body.approved) as Record<string, string[]>;
      for (const [source, findings] of run.found)
        apply(source, findings, approved[source.id] ?? [], run.keepsOriginal);
      run.status = 'applied';
      return {};
    },
    'POST /api/kb/notebooks/{notebook}/redaction/runs/{run}/revert': (call) => {
      const run = runOf(call);
      if (!run.keepsOriginal) throw new Refusal(409, 'The originals weren’t saved.');
      for (const source of run.found.keys()) source.text = source.original ?? source.text;
      run.status = 'reverted';
      return {};
    },
    'GET /api/kb/notebooks/{notebook}/redaction/policy': (call) => ({ body: notebookOf(call).policy }),
    'PUT /api/kb/notebooks/{notebook}/redaction/policy': (call) => {
      const { min_confidence } = call.body;
      if (!(Number(min_confidence) >= 0.5 && Number(min_confidence) <= 0.99))
        throw new Refusal(422, 'Choose a certainty between 0.5 and 0.99.');
      Object.assign(notebookOf(call).policy, call.body);
      return {};
    },
  };
  return { routes, administrators };
}
