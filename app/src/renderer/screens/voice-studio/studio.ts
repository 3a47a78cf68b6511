// The state of the voice studio: the owner's voices, the chosen one, and the calls that change them.
import { route } from '../../../shared/platform-path.ts';
import { reportLateFailure } from '../../controls/late-failures.ts';
import { listeners } from '../../shared/listeners.ts';
import { newIn, orFound } from '../../shared/unanswered.ts';
import { asRecord, asText, listIn, openOrder, readUpToDate, texts } from '../host/index.ts';
import type { MakingContext, Segment } from '../kits/making/index.ts';
import { keepSample } from './sample.ts';
import { failureWords, t } from './words.ts';

export const MAX_VOICES = 5;

export interface Voice {
  id: string;
  name: string;
  /** "ready" or "verification_required". Any other status means that the voice is still being made. */
  status: string;
}

interface Voices {
  voices: Voice[];
  /** Whether the platform can make and use voices at the moment. */
  isConfigured: boolean;
}

interface VoiceSettings {
  stability: number;
  similarity_boost: number;
}

const readVoice = (entry: unknown): Voice => texts(entry, 'id', 'name', 'status');

export type Studio = ReturnType<typeof openStudio>;

export function openStudio(ctx: MakingContext) {
  const painters = listeners();
  const known = ctx.kept<Voices>('voices');
  const state = {
    ...(known ?? { voices: [], isConfigured: true }),
    isLoading: !known,
    selected: '',
    /** The voice that the owner has chosen. `selected` may also be chosen automatically. */
    chosenByOwner: '',
    failure: undefined as unknown,
  };
  const paint = () => ctx.alive && painters.tell();
  const chosen = () => state.voices.find(({ id }) => id === state.selected);

  async function read(): Promise<Voices> {
    const answer = await ctx.get(route`/api/voice-studio/voices`);
    return {
      voices: listIn(answer, 'voices').map(readVoice),
      isConfigured: asRecord(answer).configured !== false,
    };
  }
  const begin = ctx.newest();
  async function load() {
    const isWanted = begin();
    try {
      const { voices, isConfigured } = await ctx.fresh('voices', () => readUpToDate(read, isWanted));
      if (!isWanted()) return;
      Object.assign(state, { voices, isConfigured, failure: undefined });
      if (!chosen()) state.selected = voices.find(({ status }) => status === 'ready')?.id ?? '';
    } catch (failure) {
      if (!isWanted()) return;
      state.failure = failure;
    }
    state.isLoading = false;
    paint();
  }

  const sayRefused = (failure: unknown) =>
    reportLateFailure(t('w:voiceStudio.newVoice'), failureWords(failure), failure);
  let onRefused = sayRefused;
  /** Makes one voice at a time, even if the dialog or the screen was left meanwhile. */
  const creation = openOrder<Voice>(ctx.host, 'voice', {
    changed: paint,
    done(voice) {
      state.voices = [voice, ...state.voices.filter(({ id }) => id !== voice.id)];
      state.selected = voice.id;
      paint();
      void load();
    },
    failed: (failure) => onRefused(failure),
  });

  return {
    ctx,
    state,
    paint,
    isCreating: () => creation.isUnderWay(),
    /** Lets a dialog show why no voice was made, until the returned function is called. */
    hearRefused(told: typeof sayRefused) {
      onRefused = told;
      return () => void (onRefused = sayRefused);
    },
    onPaint: painters.add,
    load,
    chosen,
    /** The chosen voice, if it can speak. */
    speaker: () => (state.isConfigured && chosen()?.status === 'ready' ? chosen() : undefined),
    choose(id: string) {
      state.selected = state.chosenByOwner = id;
      paint();
    },
    /** Returns whether the voice was made. */
    async create(sample: File, name: string, segment?: Segment) {
      const path = route`/api/voice-studio/voices`;
      const fields = {
        name,
        consent: 'true',
        ...(segment && { start_seconds: segment.start, end_seconds: segment.end }),
      };
      const known = state.failure ? undefined : state.voices;
      let isMade = false;
      await creation.place(async () => {
        const voice = await orFound(
          path,
          async () =>
            readVoice(await ctx.upload(path, sample, fields, { fieldName: 'sample', method: 'POST' })),
          newIn(
            known,
            async () => (await read()).voices,
            (one) => one.name === name,
          ),
        );
        keepSample(ctx.host);
        isMade = true;
        return voice;
      });
      return isMade;
    },
    async remove({ id }: Voice) {
      try {
        await ctx.del(route`/api/voice-studio/voices/${id}`);
        await load();
      } catch (failure) {
        ctx.host.toastFailure(failure, failureWords(failure));
      }
    },

    price: async (voice: Voice, text: string) =>
      asText(
        asRecord(await ctx.call('ASK', route`/api/voice-studio/quote`, { voice_id: voice.id, text })).credits,
      ),
    direct: async (text: string, instructions: string) =>
      asText(
        asRecord(await ctx.call('ASK', route`/api/voice-studio/direction`, { text, instructions })).text,
      ),
    speak: (voice: Voice, text: string, voice_settings?: VoiceSettings) =>
      ctx.binary('POST', route`/api/voice-studio/speech`, {
        voice_id: voice.id,
        text,
        ...(voice_settings && { voice_settings }),
      }),
  };
}
