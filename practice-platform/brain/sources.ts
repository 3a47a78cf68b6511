// The sources of a notebook: uploading them whole or in pieces, processing, reading, renaming and deleting them.
import { asText, Refusal, type Routes } from '../server/routes.ts';
import {
  addSource,
  beginWork,
  digestOf,
  isOverviewBusy,
  readySources,
  statusOf,
  type Notebook,
  type Source,
} from './records.ts';
import { isSound, questionsAbout, summaryOf } from './texts.ts';
import type { BrainLookup } from './brain-lookup.ts';

/** A source as the routes return it. `title` is shown when the owner mentions the source in a chat message. */
function sourceRecord(source: Source) {
  const status = statusOf(source);
  const isReady = status === 'ready';
  const sound = isSound(source.filename);
  return {
    id: source.id,
    title: source.name,
    display_name: source.name,
    filename: source.filename,
    status,
    file_type: source.type,
    size_bytes: source.size,
    uploaded_at: source.uploadedAt,
    error_msg: status === 'failed' ? source.failure : undefined,
    text_source: sound ? 'transcript' : '',
    ...(isReady && {
      summary: summaryOf(source.text),
      faq: questionsAbout(source.text),
      source_text_chars: source.text.length,
      source_text_preview: source.text.slice(0, 300),
      transcription_duration_seconds: sound ? 95 : undefined,
      transcription_cost_usd: sound ? 0.0095 : undefined,
    }),
  };
}

function overviewOf(notebook: Notebook) {
  const { sources } = notebook;
  const ready = readySources(notebook);
  const failed_count = sources.filter((one) => statusOf(one) === 'failed').length;
  const isBusy = isOverviewBusy(notebook);
  const lines = ready.slice(0, 8).map(({ name, text }) => `- **${name}**: ${summaryOf(text).slice(0, 160)}`);
  return {
    overview_text: lines.length ? `## ${notebook.title}\n${lines.join('\n')}` : '',
    status: isBusy ? 'generating' : 'ready',
    is_stale: false,
    ready_count: ready.length,
    processing_count: sources.length - ready.length - failed_count,
    failed_count,
    updated_at: sources
      .map(({ uploadedAt }) => uploadedAt)
      .sort()
      .at(-1),
    cost_usd: sources.length * 0.0013,
  };
}

export function sourceRoutes({ brainOf, notebookOf, sourceOf, placeOfSource, noteAccess }: BrainLookup) {
  const uploads = new Map<string, Buffer[]>();

  async function add(notebook: Notebook, file: unknown) {
    if (!(file instanceof File)) throw new Refusal(422, 'A file is missing');
    return added(notebook, file.name, file.type, Buffer.from(await file.arrayBuffer()));
  }

  function added(notebook: Notebook, name: string, type: string, bytes: Buffer) {
    const known = notebook.sources.find(({ digest }) => digest === digestOf(bytes));
    const source = known ?? addSource(notebook, name, type, bytes);
    return { body: { results: [{ doc_id: source.id, filename: name, duplicate: !!known }] } };
  }

  function restart(source: Source) {
    const already = statusOf(source) === 'ready';
    if (already) return { body: { status: 'already_ready' } };
    source.failure = undefined;
    beginWork(source);
    return { body: { status: 'queued' } };
  }

  const routes: Routes = {
    'GET /api/kb/notebooks/{notebook}/documents': (call) => ({
      body: { documents: notebookOf(call).sources.map(sourceRecord) },
    }),
    'GET /api/kb/notebooks/{notebook}/overview': (call) => ({ body: overviewOf(notebookOf(call)) }),
    'POST /api/kb/notebooks/{notebook}/documents/duplicate-check': (call) => {
      const known = notebookOf(call).sources.find(({ digest }) => digest === call.body.file_sha256);
      return { body: known ? { duplicate: true, document: sourceRecord(known) } : { duplicate: false } };
    },
    'POST /api/kb/notebooks/{notebook}/upload': (call) => add(notebookOf(call), call.body.files),
    'POST /api/kb/notebooks/{notebook}/upload-chunk': async (call) => {
      const notebook = notebookOf(call);
      const { upload_id, filename, content_type, chunk, total_size, total_chunks, chunk_index } = call.body;
      if (!(chunk instanceof File)) throw new Refusal(422, 'A piece is missing');
      const id = `${notebook.id} ${asText(upload_id)}`;
      const pieces = uploads.get(id) ?? [];
      if (pieces.length !== Number(chunk_index)) throw new Refusal(409, 'The pieces came out of order.');
      pieces.push(Buffer.from(await chunk.arrayBuffer()));
      uploads.set(id, pieces);
      if (pieces.length < Number(total_chunks)) return { body: { received: pieces.length } };
      uploads.delete(id);
      const whole = Buffer.concat(pieces);
      if (whole.length !== Number(total_size)) throw new Refusal(422, 'The file arrived incomplete.');
      return added(notebook, asText(filename), asText(content_type), whole);
    },
    // Moves the notebook to a folder with a fitting name, or else to one for new things.
    'POST /api/kb/notebooks/{notebook}/auto-sort': (call) => {
      const notebook = notebookOf(call);
      const { folders } = brainOf(call);
      const locked = folders.find(({ id }) => id === call.body.locked_folder_id);
      const name = /invoice|flour|mill|box/i.test(notebook.title) ? 'Suppliers' : 'New';
      let folder = locked ?? folders.find((one) => one.name === name);
      if (!folder) folders.push((folder = { id: `folder-${name.toLowerCase()}`, name, parent_id: null }));
      notebook.folder_id = folder.id;
      return { body: { folder_name: folder.name, notebook_id: notebook.id, notebook_title: notebook.title } };
    },
    'PUT /api/kb/notebooks/{notebook}/documents/{document}/name': (call) => {
      const source = sourceOf(call);
      source.name = asText(call.body.name).trim() || source.filename;
      return {};
    },
    'POST /api/kb/notebooks/{notebook}/documents/{document}/restart-processing': (call) =>
      restart(sourceOf(call)),
    'GET /api/kb/documents/{document}/source-text': (call) => {
      const { notebook, source } = placeOfSource(call);
      noteAccess(call, notebook, 'read', { target: source.name });
      return { body: { source_text: source.text } };
    },
    'DELETE /api/kb/documents/{document}': (call) => {
      const { notebook, source } = placeOfSource(call);
      notebook.sources.splice(notebook.sources.indexOf(source), 1);
      return {};
    },
    'GET /api/kb/failed-documents': (call) => ({
      body: {
        documents: brainOf(call).notebooks.flatMap(({ id, title, sources }) =>
          sources
            .filter((one) => statusOf(one) === 'failed')
            .map((one) => ({ ...sourceRecord(one), notebook_id: id, notebook_title: title })),
        ),
      },
    }),
  };

  return routes;
}
