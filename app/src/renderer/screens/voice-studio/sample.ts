// The recording that a voice is made from, which is kept when the screen is left, and lost when the window closes.
import type { ScreenContext } from '../host/index.ts';
import { t } from './words.ts';

export const LARGEST_SAMPLE = 50_000_000;
const KEY = 'sample';

/** "voice." with the ending for the recorder's format. */
export const recordingName = (type: string) =>
  `voice.${type.includes('mp4') ? 'm4a' : type.includes('ogg') ? 'ogg' : 'webm'}`;

export const waitingSample = (ctx: ScreenContext) => ctx.kept<File>(KEY);

/** Keeps a recording. Without `file`, the kept recording is dropped. */
export function keepSample(ctx: ScreenContext, file?: File) {
  ctx.keep(KEY, file);
  ctx.asksAbout(KEY, () => t('w:voiceStudio.newVoice'), !!file);
}
