// Keeps a recording until it has arrived in a notebook: in memory, and piece by piece on the disk, so that it is still
// there after the window was closed. Signing out deletes the recording; closing the window during a meeting loses the
// rest of that meeting.
import {
  forgetRecording,
  storedRecording,
  storeRecordingFacts,
  storeRecordingPiece,
} from '../../../shared/stored-recordings.ts';
import { holdWork, releaseWork, type UnsavedWork } from '../../../shared/unsaved-work.ts';
import type { ScreenContext } from '../../host/index.ts';
import type { Brain, NotebookLink } from '../brain.ts';
import type { ProgressRow } from '../intake/batch.ts';
import { asFileName } from '../intake/file-rules.ts';
import { uploadFile } from '../intake/upload.ts';
import { t } from '../words.ts';
import { PIECE_MS, type Sound } from './sound-recorder.ts';

const KEY = 'recording';
const POLL_MS = 4000;
const MOST_POLLS = 180;

export interface Recording {
  sound: Sound;
  /** The length, which the file itself doesn't state. */
  ms: number;
  title: string;
  /** The notebook for the recording. If undefined, the first upload creates one and sets it here, for a retry. */
  notebook: NotebookLink | undefined;
  /** True if an upload was tried. The recording may have arrived, even if the platform didn't confirm it. */
  wasTried?: boolean;
  /** True if a piece of the recording couldn't be written to the disk. */
  isMissingOnDisk?: boolean;
  /** True while a recorder panel shows this recording. If none does, the owner is asked whether to save it. */
  isInRecorder: boolean;
}

export const waitingRecording = (ctx: ScreenContext) => ctx.kept<Recording>(KEY);

const placeOf = ({ owner, business }: ScreenContext) => `${owner}|${business}`;
const works = new Map<string, UnsavedWork>();

/** Keeps a recording. Without `recording`, deletes the kept one. `isOver` is false while recording goes on. */
export function keepRecording(ctx: ScreenContext, recording?: Recording, { isOver = true } = {}) {
  const place = placeOf(ctx);
  ctx.keep(KEY, recording);
  const before = works.get(place);
  if (before) releaseWork(before);
  works.delete(place);
  if (!recording) return void forgetRecording(place).catch(notStored);
  const work: UnsavedWork = {
    name: () => recording.title,
    outlivesScreens: true,
    outlivesWindow: isOver && !recording.isMissingOnDisk,
  };
  works.set(place, work);
  holdWork(work);
  const { title, ms, notebook, sound } = recording;
  storeRecordingFacts(place, { title, ms, notebook, type: sound.type }).catch(notStored);
}

/** Stores the newest piece on the disk. */
export function keepPiece(ctx: ScreenContext, recording: Recording) {
  const { pieces } = recording.sound;
  storeRecordingPiece(placeOf(ctx), pieces.length - 1, pieces.at(-1)!).catch((failure: unknown) => {
    recording.isMissingOnDisk = true;
    notStored(failure);
  });
}

const notStored = (failure: unknown) => console.warn('A recording was not kept on the disk', failure);

/** Looks for a recording that an earlier window left on the disk. */
export async function findRecording(ctx: ScreenContext): Promise<void> {
  if (waitingRecording(ctx)) return;
  const found = await storedRecording(placeOf(ctx)).catch(notStored);
  if (!found || waitingRecording(ctx)) return;
  const { facts, pieces } = found;
  if (!pieces.length) return keepRecording(ctx);
  const { title, type, notebook, ms } = facts;
  const sound = { type, pieces: pieces.map((bytes) => new Blob([bytes], { type })) };
  // every upload has a notebook: if there is one here, an upload may have arrived before the window closed
  const wasTried = !!notebook;
  keepRecording(ctx, {
    sound,
    title,
    notebook,
    ms: ms || pieces.length * PIECE_MS,
    wasTried,
    isInRecorder: false,
  });
}

const endings: Record<string, string> = {
  'audio/webm': 'webm',
  'audio/mp4': 'm4a',
  'audio/mpeg': 'mp3',
  'audio/ogg': 'ogg',
};

export function recordedFile({ sound, title }: Pick<Recording, 'sound' | 'title'>) {
  const type = sound.type.split(';', 1)[0]!;
  return new File(sound.pieces, `${asFileName(title)}.${endings[type] ?? 'webm'}`, { type });
}

export const clockText = (ms: number) =>
  [Math.floor(ms / 60_000), Math.floor(ms / 1000) % 60]
    .map((part) => String(part).padStart(2, '0'))
    .join(':');

/** Saves a recording in a notebook, or goes on after a failed try. Returns the notebook and the new source's id. */
export async function saveRecording({ ctx, routes }: Brain, recording: Recording, row: ProgressRow) {
  const title = asFileName(recording.title);
  row.set(0, t('uploading'));
  recording.notebook ??= { id: await routes.createNotebook(title), title };
  const { notebook } = recording;
  if (waitingRecording(ctx) === recording) keepRecording(ctx, recording);
  const checkDuplicate = recording.wasTried ?? false;
  recording.wasTried = true;
  const { source } = await uploadFile(ctx, routes, {
    notebook: notebook.id,
    file: recordedFile(recording),
    checkDuplicate,
    onProgress: (share) => row.set(share * 0.7),
  });
  if (waitingRecording(ctx) === recording) keepRecording(ctx);
  return { notebook, source };
}

/** Waits until the platform has transcribed the recording or has failed to. */
export async function whenTranscribed(
  { ctx, routes }: Brain,
  notebook: string,
  source: string,
  row: ProgressRow,
) {
  row.set(0.75, t('transcribing'));
  for (let poll = 0; poll < MOST_POLLS; poll++) {
    const sources = await routes.readSources(notebook).catch(() => []); // the next poll may succeed
    const own = source ? sources.find(({ id }) => id === source) : sources.at(-1);
    if (own?.status === 'ready') return row.set(1, t('ready'));
    if (own?.status === 'failed') return row.fail(own.error || t('doc_failed'));
    await ctx.pause(POLL_MS);
  }
  row.set(1, t('still_processing'));
}
