// Speaks the lines of a meeting, one after the other.
import { playSpeech, type Spoken } from '../../../shared/speech-player.ts';
import type { ScreenContext } from '../../host/index.ts';

export function openSpeaker({ qv2 }: Pick<ScreenContext, 'qv2'>) {
  let last = Promise.resolve();
  let playing: Spoken | undefined;

  async function sayNow(text: string, voice: string, isWanted: () => boolean) {
    if (!text || !isWanted()) return;
    try {
      const speech = await qv2.screen.meetingTts(text, voice);
      if (!isWanted()) return;
      playing = playSpeech(speech);
      await playing.ended;
    } catch (failure) {
      console.warn('A line could not be spoken', failure); // the line can still be read in the log
    } finally {
      playing = undefined;
    }
  }

  return {
    /** Resolves when the line was spoken or is no longer wanted. Never rejects. */
    say: (text: string, voice: string, isWanted: () => boolean) =>
      (last = last.then(() => sayNow(text, voice, isWanted))),
    /** Stops the line that is being spoken. */
    hush: () => playing?.stop(),
  };
}
