// One notebook: its sources, its overview, its notes, and uploads into it.
import type { FormFields, ScreenUploadFile } from '../../../../shared/records/screen.ts';
import { route } from '../../../../shared/platform-path.ts';
import { newIn, orFound } from '../../../shared/unanswered.ts';
import { asList, asNumber, asRecord, asText, listIn, texts } from '../../host/index.ts';
import type { BrainCalls } from './calls.ts';

export interface Source {
  id: string;
  display_name: string;
  filename: string;
  /** "queued", "retrying", "processing", "ready", "failed", or a status that this version of the app doesn't know. */
  status: string;
  file_type: string;
  size_bytes: number;
  uploaded_at: string;
  summary: string;
  /** Markdown, or JSON if the platform sent a structured value. */
  faq: string;
  isFaqText: boolean;
  error: string;
  /** True if the uploaded file is gone, so that processing can't be restarted. */
  upload_source_missing: boolean;
  text_source: string;
  source_text_chars: number;
  transcription_duration_seconds: number;
  transcription_cost_usd: number | undefined;
  source_text_preview: string;
}

export interface Note {
  id: string;
  content: string;
}

interface Overview {
  text: string;
  isGenerating: boolean;
  error: string;
  ready_count: number | undefined;
  processing_count: number | undefined;
  failed_count: number | undefined;
  updated_at: string;
  cost_usd: number;
}

export interface NotebookAnswer {
  sources: Source[];
  notes: Note[];
  overview: Overview | undefined;
}

export interface UploadAnswer {
  duplicate: boolean;
  /** The new source's id; empty if the platform didn't name it. */
  source: string;
}

export function notebookRoutes({ api, get, upload }: BrainCalls) {
  const readSources = async (notebook: string) =>
    listIn(await get(route`/api/kb/notebooks/${notebook}/documents`), 'documents').map(readSource);

  const readNotes = async (notebook: string): Promise<Note[]> =>
    listIn(await get(route`/api/kb/notebooks/${notebook}/notes`), 'notes')
      .map(asRecord)
      .map(({ id, content }) => ({ id: asText(id), content: asText(content) }));

  const readOverview = async (notebook: string) =>
    overviewOf(asRecord(await get(route`/api/kb/notebooks/${notebook}/overview`)));

  return {
    readSources,
    readOverview,
    /** If only the overview can't be read, the notebook is still shown. */
    async readNotebook(notebook: string): Promise<NotebookAnswer> {
      const [sources, notes, overview] = await Promise.all([
        readSources(notebook),
        readNotes(notebook),
        readOverview(notebook).catch(() => undefined),
      ]);
      return { sources, notes, overview };
    },
    noteVisit: (notebook: string) => api('ASK', route`/api/kb/notebooks/${notebook}/access-ping`),
    /** `held` are the known notes, which help to find the new one if the answer is lost. */
    addNote(notebook: string, content: string, held?: Note[]) {
      const path = route`/api/kb/notebooks/${notebook}/notes`;
      const made = newIn(
        held,
        () => readNotes(notebook),
        (note) => note.content === content,
      );
      return orFound<unknown>(path, () => api('POST', path, { content }), made);
    },
    deleteNote: (note: string) => api('DELETE', route`/api/kb/notes/${note}`),

    renameSource: (notebook: string, source: string, name: string) =>
      api('PUT', route`/api/kb/notebooks/${notebook}/documents/${source}/name`, { name }),
    /** Returns false if the source was already ready. */
    async restartSource(notebook: string, source: string) {
      const path = route`/api/kb/notebooks/${notebook}/documents/${source}/restart-processing`;
      return asRecord(await api('POST', path)).status !== 'already_ready';
    },
    deleteSource: (source: string) => api('DELETE', route`/api/kb/documents/${source}`),
    readText: async (source: string) =>
      asText(asRecord(await get(route`/api/kb/documents/${source}/source-text`)).source_text),

    async isDuplicate(notebook: string, file: { file_sha256: string; filename: string; size_bytes: number }) {
      const path = route`/api/kb/notebooks/${notebook}/documents/duplicate-check`;
      return !!asRecord(await api('ASK', path, file)).duplicate;
    },
    sendWhole: async (notebook: string, file: ScreenUploadFile) =>
      readUpload(await upload(route`/api/kb/notebooks/${notebook}/upload`, [file])),
    /** The platform names the source only in its answer to the last piece. */
    sendPiece: async (notebook: string, piece: ScreenUploadFile, about: FormFields) =>
      readUpload(await upload(route`/api/kb/notebooks/${notebook}/upload-chunk`, [piece], about)),
    async autoSort(notebook: string, folder: string) {
      const path = route`/api/kb/notebooks/${notebook}/auto-sort`;
      const answer = asRecord(await api('POST', path, { locked_folder_id: folder || null }));
      return {
        folder: asText(answer.folder_name),
        notebook: asText(answer.notebook_id),
        title: asText(answer.notebook_title),
      };
    },
  };
}

export function readSource(entry: unknown): Source {
  const one = asRecord(entry);
  const isFaqText = typeof one.faq === 'string';
  return {
    ...texts(one, 'id', 'display_name', 'filename', 'status', 'file_type', 'uploaded_at', 'summary'),
    ...texts(one, 'text_source', 'source_text_preview'),
    size_bytes: asNumber(one.size_bytes),
    faq: isFaqText ? asText(one.faq) : one.faq ? JSON.stringify(one.faq, null, 2) : '',
    isFaqText,
    error: asText(one.error_msg) || asText(one.processing_error_msg),
    upload_source_missing: !!one.upload_source_missing,
    source_text_chars: asNumber(one.source_text_chars),
    transcription_duration_seconds: asNumber(one.transcription_duration_seconds),
    transcription_cost_usd: countIn(one.transcription_cost_usd),
  };
}

export function overviewOf(answer: Record<string, unknown>): Overview {
  return {
    text:
      asText(answer.overview_text) || asText(answer.overview) || asText(asRecord(answer.overview).overview),
    isGenerating: answer.status === 'generating' || !!answer.is_stale,
    error: asText(answer.error_msg),
    ready_count: countIn(answer.ready_count),
    processing_count: countIn(answer.processing_count),
    failed_count: countIn(answer.failed_count),
    updated_at: asText(answer.updated_at),
    cost_usd: asNumber(answer.cost_usd),
  };
}

/** Undefined, not 0, if the platform sent no count. */
const countIn = (value: unknown) => (typeof value === 'number' ? value : undefined);

function readUpload(answer: unknown): UploadAnswer {
  const whole = asRecord(answer);
  const first = asRecord(asList(whole.results)[0]);
  return { duplicate: !!(whole.duplicate || first.duplicate), source: asText(first.doc_id) };
}
