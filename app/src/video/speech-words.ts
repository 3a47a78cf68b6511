/** Gets the spoken words of a file with their times from the platform. Only the sound is sent. */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { asNumber, textOrJson, type Fields } from '../foundation/outside-values.ts';
import { apiUpload } from '../platform/client.ts';
import type { EncoderInfo } from './encoder/encoder.ts';
import { asPlainMedia } from './encoder/media.ts';
import { run } from './encoder/run.ts';
import { cleanWords } from './plan/normalize-plan.ts';
import type { CaptionWord } from './plan/video-plan.ts';

interface VideoWords {
  words: CaptionWord[];
  cost_usd: number;
  /** How the service found the words. */
  mode: string;
}

interface SpeechOptions {
  /** The spoken text, if it is known. The service then only finds out when each word is said. */
  text?: string;
  language?: string;
  agentId?: string;
  signal?: AbortSignal;
}

let files = 0;

export async function wordsFor(
  ff: EncoderInfo,
  file: string,
  folder: string,
  { text, language, agentId = '', signal }: SpeechOptions = {},
): Promise<VideoWords> {
  const speech = await extractSpeech(ff, file, join(folder, `speech-${Date.now()}-${files++}.mp3`), signal);
  const fields = { agent_id: agentId, ...(text && { text }), ...(language && { language }) };
  const answer = await apiUpload<Fields>(
    '/api/desktop/video/words',
    'speech.mp3',
    await readFile(speech),
    'audio/mpeg',
    fields,
    { signal },
  );
  return {
    words: cleanWords(answer.words, 'captions.words'),
    cost_usd: asNumber(answer.cost_usd),
    mode: textOrJson(answer.mode),
  };
}

async function extractSpeech({ ffmpeg }: EncoderInfo, file: string, output: string, signal?: AbortSignal) {
  const form = ['-vn', '-ac', '1', '-ar', '16000', '-c:a', 'libmp3lame', '-b:a', '48k'];
  await run(ffmpeg, ['-y', ...asPlainMedia, '-i', file, ...form, output], { signal });
  return output;
}
