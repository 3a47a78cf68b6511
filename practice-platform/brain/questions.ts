// Questions to a notebook, answered with passages from its sources. Thorough searches run as a job of some seconds.
import { randomUUID } from 'node:crypto';
import { asText, limitOf, Refusal, timeNow, type Call, type Routes } from '../server/routes.ts';
import { readySources, type Notebook, type Session } from './records.ts';
import { fittingPassages } from './texts.ts';
import type { BrainLookup } from './brain-lookup.ts';

const PASSAGES: Record<string, number> = { brief: 1, standard: 3, detailed: 5, long: 8 };
const SEARCH_MS: Record<string, number> = { deep: 4000, exhaustive: 7000 };
const THINKING_MS = 600;

interface Answer {
  answer: string;
  references: object[];
  chat_session_id: string;
}

export function questionRoutes({ brainOf, notebookOf, noteAccess }: BrainLookup): Routes {
  const jobs = new Map<string, { begunAt: number; ms: number; finish(): Answer; result?: Answer }>();

  function sessionIn({ sessions }: Notebook, wanted: unknown) {
    const session = sessions.find(({ id }) => id === wanted);
    if (!session) throw new Refusal(404, 'Chat not found');
    return session;
  }

  const beginSession = (notebook: Notebook, title: string): Session => {
    const session = { id: `chat-${randomUUID()}`, title, at: timeNow(), messages: [] };
    notebook.sessions.unshift(session);
    return session;
  };

  function answer(call: Call, notebook: Notebook): Answer {
    const { query, source_ids, chat_session_id } = call.body;
    const question = asText(query);
    const { answer_length, search_effort } = Object(call.body.options) as Record<string, string>;
    const chosen = readySources(notebook).filter(({ id }) => (source_ids as string[]).includes(id));
    const found = fittingPassages(question, chosen, PASSAGES[answer_length ?? ''] ?? 3);
    const sources = [...new Set(found.map(({ source }) => source))];
    const references = sources.map((source, at) => ({
      label: `S${at + 1}`,
      filename: source.name,
      preview: found.find((one) => one.source === source)!.passage,
      source_id: source.id,
    }));
    const lines = found.map(({ passage, source }) => `${passage} [S${sources.indexOf(source) + 1}]`);
    const content =
      lines.length > 1
        ? `Your sources say:\n\n${lines.map((line) => `- ${line}`).join('\n')}`
        : (lines[0] ?? 'I couldn’t find anything about this in the sources you chose.');

    const session = sessionIn(notebook, chat_session_id);
    session.at = timeNow();
    session.messages.push({ role: 'user', content: question }, { role: 'assistant', content, references });
    const cost = 0.0021 + 0.0004 * chosen.length;
    notebook.logs.unshift({
      query_text: question,
      success: true,
      created_at: timeNow(),
      model: 'practice-balanced',
      model_provider: 'practice',
      duration_ms: 640.4,
      cost_usd: cost,
      answer_preview: content.slice(0, 200),
      strategy: search_effort,
      input_tokens: 900 + 120 * chosen.length,
      output_tokens: Math.round(content.length / 4),
      embedding_tokens: 12,
      cost_source: 'provider',
      subrequests: [
        { name: 'search', model: 'practice-embeddings', cost_usd: 0.0001 },
        { name: 'answer', model: 'practice-balanced', cost_usd: cost - 0.0001 },
      ],
    });
    noteAccess(call, notebook, 'question', { detail: question, model: 'practice-balanced', cost_usd: cost });
    return { answer: content, references, chat_session_id: session.id };
  }

  return {
    'GET /api/kb/notebooks/{notebook}/chat-sessions': (call) => ({
      body: {
        sessions: notebookOf(call)
          .sessions.slice(0, limitOf(call, 200))
          .map(({ id, title, at, messages }) => ({
            id,
            title,
            last_message: messages.at(-1)?.content ?? '',
            message_count: messages.length,
            last_message_at: at,
          })),
      },
    }),
    'POST /api/kb/notebooks/{notebook}/chat-sessions': (call) => {
      const { id } = beginSession(notebookOf(call), asText(call.body.title));
      return { body: { session: { id } } };
    },
    'GET /api/kb/notebooks/{notebook}/chat-sessions/{session}/messages': (call) => ({
      body: { messages: sessionIn(notebookOf(call), call.ids.session).messages.slice(-limitOf(call, 500)) },
    }),
    'POST /api/kb/notebooks/{notebook}/query': async (call) => {
      const notebook = notebookOf(call);
      if (!Array.isArray(call.body.source_ids)) throw new Refusal(422, 'source_ids has to be a list');
      const { search_effort = '' } = Object(call.body.options) as Record<string, string>;
      const ms = SEARCH_MS[search_effort];
      if (!ms) {
        await new Promise((done) => setTimeout(done, THINKING_MS).unref());
        return { body: answer(call, notebook) };
      }
      const id = randomUUID();
      jobs.set(id, { begunAt: Date.now(), ms, finish: () => answer(call, notebook) });
      return { body: { query_job_id: id } };
    },
    'GET /api/kb/notebooks/{notebook}/query-jobs/{job}': (call) => {
      const job = jobs.get(call.ids.job ?? '');
      if (!job) throw new Refusal(404, 'Unknown job');
      const share = (Date.now() - job.begunAt) / job.ms;
      if (share >= 1) return { body: { status: 'completed', result: (job.result ??= job.finish()) } };
      const message = share < 0.5 ? 'Searching your sources' : 'Writing the answer';
      return { body: { status: 'running', progress: { message, percent: share * 100 } } };
    },

    'GET /api/kb/notebooks/{notebook}/notes': (call) => ({ body: { notes: notebookOf(call).notes } }),
    'POST /api/kb/notebooks/{notebook}/notes': (call) => {
      const note = { id: `note-${randomUUID()}`, content: asText(call.body.content) };
      notebookOf(call).notes.unshift(note);
      return { body: note };
    },
    'DELETE /api/kb/notes/{note}': (call) => {
      for (const notebook of brainOf(call).notebooks)
        notebook.notes = notebook.notes.filter(({ id }) => id !== call.ids.note);
      return {};
    },
  };
}
