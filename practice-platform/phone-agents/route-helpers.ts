// Shared by the routes of voice agents: finding the owner's data, and refusing outdated changes.
import type { Ground } from '../ground.ts';
import { found, lostAnswer, refuse, type Call, type Reply } from '../server/routes.ts';
import type { Profile, VoiceWork } from './records.ts';
import { openVoiceStore } from './store.ts';

export const BASE = '/api/voice-flows';

export type RouteHelpers = ReturnType<typeof routeHelpers>;
type Answer = (work: VoiceWork, call: Call) => unknown;

export function routeHelpers({ accounts: { accountOf }, shared }: Ground) {
  const { workOf } = shared(openVoiceStore);
  const state = { enabled: true, hasPhone: true, losesNext: false };

  const read =
    (answer: Answer) =>
    async (call: Call): Promise<Reply> => {
      const { id } = accountOf(call);
      if (!state.enabled) throw refuse(403, 'voice_agents_disabled');
      return { body: await answer(workOf(id), call) };
    };
  const write = (change: Answer) => async (call: Call) => {
    const answer = await read(change)(call);
    if (!state.losesNext) return answer;
    state.losesNext = false;
    return lostAnswer;
  };
  /** Wraps a handler, so that it gets the profile of the phone agent that the route names. */
  const ofProfile = (answer: (profile: Profile, work: VoiceWork, call: Call) => unknown) =>
    ((work, call) => answer(found(work.profiles, call.ids.profile), work, call)) satisfies Answer;

  return { state, read, write, ofProfile, workOf };
}

/** Refuses a change that was made to the version `sent` if another version has been saved since. */
export function expectVersion(current: number, sent: unknown) {
  if (sent !== current) throw refuse(409, 'version_conflict');
}
