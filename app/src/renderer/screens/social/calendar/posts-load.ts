// Loads the posts and suggested times for the days that are shown, and for a week before and after them.
import { DAY_MS } from '../../../../shared/durations.ts';
import { errorText, type ScreenContext } from '../../host/index.ts';
import type { Hub } from '../hub.ts';
import type { Slot, Suggestion } from '../post-records.ts';
import { t } from '../words.ts';
import type { ShownDay } from './window.ts';

const QUIET_MS = 150;
const MOST_DAYS = 31;

interface Wanted {
  days: ShownDay[];
  rows: string[];
  withSuggestions: boolean;
}

const isWithin = (days: ShownDay[], start: number, end: number) =>
  days[0]!.start.getTime() >= start && days.at(-1)!.start.getTime() < end;

export type PostsLoad = ReturnType<typeof postsLoad>;
export function postsLoad(ctx: ScreenContext, hub: Hub, onLoad: () => void) {
  const begin = ctx.newest();
  let loadedFor = '';
  let stopWaiting = () => {};
  let wanted: Wanted | undefined;
  const state = {
    slots: [] as Slot[],
    suggestions: [] as Suggestion[],
    /** Why the last load failed. What was loaded before stays. */
    trouble: '',
    /** When the last finished load was begun. */
    begunAt: 0,
  };

  async function load() {
    stopWaiting();
    if (!wanted) return;
    const isLatest = begin();
    const begunAt = performance.now();
    const { days, rows, withSuggestions } = wanted;
    const zone = hub.zone();
    const { businesses } = hub.filter;
    const start = days[0]!.start.getTime() - 7 * DAY_MS;
    const end = days.at(-1)!.start.getTime() + 8 * DAY_MS;
    /** Whether the answer still counts. If the owner has gone to other dates, the next load brings them. */
    const isWanted = () => isLatest() && isWithin(wanted!.days, start, end);
    const from = Math.max(Date.now(), start);
    const count = Math.min(MOST_DAYS, Math.ceil((end - from) / DAY_MS));
    const only = businesses.length === 1 ? businesses[0]! : '';
    const suggesting =
      withSuggestions && count >= 1
        ? hub.calls
            .suggestions(new Date(from).toISOString(), count, rows, only, zone)
            .catch((): Suggestion[] => []) // the posts show without suggestions, too
        : [];
    try {
      const [slots, suggestions] = await Promise.all([
        hub.calls.calendar(new Date(start).toISOString(), new Date(end).toISOString(), businesses),
        suggesting,
      ]);
      if (!isWanted()) return;
      Object.assign(state, { slots, suggestions, trouble: '', begunAt });
    } catch (failure) {
      if (!isWanted()) return;
      state.trouble = errorText(failure, t('genericError'));
    }
    onLoad();
  }

  return {
    state,
    load,
    /** Loads the posts of these days after a short pause, unless the last load was for the same days and filters. */
    want(next: Wanted) {
      wanted = next;
      const { days, rows, withSuggestions } = next;
      const span = [days[0]!.key, days.at(-1)!.key];
      const key = JSON.stringify([
        span,
        rows,
        withSuggestions,
        hub.filter.businesses,
        hub.zone(),
        hub.state.turn,
      ]);
      if (key === loadedFor) return;
      loadedFor = key;
      stopWaiting();
      stopWaiting = ctx.later(QUIET_MS, load);
    },
  };
}
