// Reads the opening of each answer aloud, if the owner wants that.
import { iconEl } from '../../../look/icons.ts';
import { playSpeech, type Spoken } from '../../../shared/speech-player.ts';
import { storeChoice, storedChoice } from '../../../shared/stored-choices.ts';
import { h, type ScreenContext } from '../../host/index.ts';
import { t } from '../words.ts';
import { spokenPart } from './spoken-part.ts';

const KEY = 'core.voice';

export function spokenAnswers(ctx: ScreenContext, isLive: () => boolean, silenced: () => void) {
  let isOn = (storedChoice(KEY) ?? '1') === '1';
  let playing: Spoken | undefined;
  /** Replaced by a new object for each answer and when the voice is silenced: sound for an older `wish` is dropped. */
  let wish = {};
  const button = h('button.ghost', { type: 'button', dataset: { act: 'voice' } });

  function paint() {
    const name = t(isOn ? 'voiceOn' : 'voiceOff');
    Object.assign(button, { title: name, ariaLabel: name, ariaPressed: String(isOn) });
    button.replaceChildren(iconEl(isOn ? 'sound' : 'soundOff', 18));
  }

  function quiet() {
    wish = {};
    playing?.stop();
    playing = undefined;
    silenced();
  }

  async function speak(text: string) {
    const part = spokenPart(text);
    if (!part || !isOn || isLive()) return;
    quiet();
    const own = wish;
    const speech = await ctx.qv2.screen.coreSpeak(part, ctx.lang).catch(() => undefined);
    if (speech && own === wish && isOn && !isLive() && !ctx.signal.aborted) playing = playSpeech(speech);
  }

  button.onclick = () => {
    isOn = !isOn;
    storeChoice(KEY, isOn ? '1' : '0');
    if (!isOn) quiet();
    paint();
  };
  ctx.onLeave(quiet);
  paint();
  return { button, speak, quiet, isOn: () => isOn };
}
