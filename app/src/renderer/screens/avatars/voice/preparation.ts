// The avatar provider takes a while to prepare a personal voice. While the editor shows an avatar that was saved with
// such a voice, the app asks how far the provider is: often at first, then more seldom, for ten minutes.
import { asRecord, asText, partOf } from '../../host/index.ts';
import type { Editor } from '../editor/editor.ts';

const WAITS = [5000, 10_000, 20_000, 30_000];
const WINDOW = 10 * 60_000;

export type VoiceState = 'checking' | 'pending' | 'ready' | 'failed' | 'unavailable';

const states: Record<string, VoiceState> = {
  completed: 'ready',
  error: 'failed',
  failed: 'failed',
  started: 'pending',
  training: 'pending',
  queued: 'pending',
  processing: 'pending',
  pending: 'pending',
};

export const voiceState = (word: string): VoiceState =>
  Object.hasOwn(states, word) ? states[word]! : 'unavailable';

/** Milliseconds until the next check, when `checks` checks are done. Undefined once the time is up. */
export const nextCheck = (checks: number, sinceStart: number): number | undefined =>
  sinceStart >= WINDOW ? undefined : WAITS[Math.min(checks, WAITS.length) - 1];

interface Observed {
  voiceId: string;
  state: VoiceState;
  /** The provider's own word for the state. */
  status: string;
  name: string;
  createdAt: string;
  /** When the platform last told the state. */
  checkedAt?: number;
  hasFailed: boolean;
  isChecking: boolean;
  isPaused: boolean;
}

export type Preparation = ReturnType<typeof watchPreparation>;

export function watchPreparation(editor: Editor) {
  const { ctx, routes, library } = editor;
  const { memory } = library;
  let key = '';
  let current: ReturnType<typeof observe> | undefined;

  /** Follows the voice that was saved with the avatar, not one that is only chosen. */
  function sync() {
    const { avatar, saved } = memory.open ?? {};
    const voiceId = avatar?.config.source === 'image' ? asText(avatar.config.voice_id) : '';
    const isSaved = !!avatar?.id && !!voiceId && saved?.voice_id === voiceId && memory.isConnected;
    const wanted = isSaved ? `${avatar.id}:${voiceId}` : '';
    if (wanted === key) return;
    key = wanted;
    current?.end();
    current = isSaved ? observe(avatar.id, voiceId) : undefined;
  }

  function observe(avatarId: string, voiceId: string) {
    const { ctx: life, leave } = partOf(ctx.host);
    const observed: Observed = {
      voiceId,
      state: 'checking',
      status: '',
      name: '',
      createdAt: '',
      hasFailed: false,
      isChecking: false,
      isPaused: false,
    };
    let checks = 0;
    let since = Date.now();
    let stopWaiting = () => {};

    async function check() {
      if (observed.isChecking) return;
      observed.isChecking = true;
      checks++;
      life.later(0, editor.paint); // painted later, since the first check begins during a paint
      try {
        const answer = asRecord(await routes.voice(avatarId));
        if (life.signal.aborted) return;
        if (asText(answer.value) !== voiceId) throw new Error('another voice');
        const status = asText(answer.status);
        Object.assign(observed, {
          state: voiceState(status),
          status,
          name: asText(answer.name),
          createdAt: asText(answer.created_at),
          checkedAt: Date.now(),
          hasFailed: false,
          isPaused: false,
        });
        if (observed.state === 'ready' && memory.open?.problem?.code === 'voice_not_ready')
          editor.clearProblem();
        // removes the notice that the voice is being prepared
        if (observed.state !== 'pending' && memory.open) memory.open.voice.notice = undefined;
      } catch {
        if (life.signal.aborted) return;
        observed.hasFailed = true;
      }
      observed.isChecking = false;
      plan();
      editor.paint();
    }
    function plan() {
      const isOver = !observed.hasFailed && ['ready', 'failed'].includes(observed.state);
      if (isOver) return;
      const wait = nextCheck(checks, Date.now() - since);
      observed.isPaused = wait === undefined;
      if (wait !== undefined) stopWaiting = life.later(wait, check);
    }
    void check();
    return {
      observed,
      end: leave,
      recheck() {
        if (observed.isChecking) return undefined;
        stopWaiting();
        [checks, since, observed.isPaused] = [0, Date.now(), false];
        return check();
      },
    };
  }

  const observed = () => current?.observed;
  return {
    sync,
    observed,
    /** Checks at once, when the owner asks for it. */
    recheck: () => current?.recheck(),
    /** Whether the voice isn't ready yet. Until it is, the avatar can't be published. */
    isAwaited() {
      const { recording, avatar } = memory.open!;
      const seen = observed();
      return (
        !!seen && !recording.file && !avatar.runtime.faceId && (seen.state !== 'ready' || seen.hasFailed)
      );
    },
  };
}
