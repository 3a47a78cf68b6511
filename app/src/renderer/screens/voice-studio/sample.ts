// The file that a voice is made from. It waits while the owner looks elsewhere; only the window's end would lose it.
import type { ScreenContext } from '../host/index.ts';
import { t } from './words.ts';

export const LARGEST_SAMPLE = 50_000_000;
const KEY = 'sample';

/** "voice." with the ending of what the recorder makes. */
export const recordingName = (type: string) =>
  `voice.${type.includes('mp4') ? 'm4a' : type.includes('ogg') ? 'ogg' : 'webm'}`;

export const waitingSample = (ctx: ScreenContext) => ctx.kept<File>(KEY);

/** Without a file nothing waits any more. */
export function keepSample(ctx: ScreenContext, file?: File) {
  ctx.keep(KEY, file);
  ctx.asksAbout(KEY, () => t('w:voiceStudio.newVoice'), !!file);
}
