// For development: if the page shows a data file in place of the platform (`?fixture=`), answers every command with the
// sample run in that file.
import type { Mission } from '../live-model/mission-records.ts';
import { fieldsOf, readEvents } from '../live-model/records.ts';
import { S } from '../live-model/store.ts';
import { ingest } from '../missions/missions.ts';
import { clip } from '../page/text.ts';
import { serverMs } from '../../shared/platform-time.ts';
import { playAnswer } from './demo.ts';
import { Sched, type Step } from './step-clock.ts';

const TITLE =
  '**Fixture replay.** The fixture has no conversation, so these are the sub-agent results from the sample run:';

export function replayFixture(mission: Mission) {
  Object.assign(mission, { convId: 'fixture', userAt: Date.now() - 500 });
  const events = readEvents(fieldsOf(S.fixture?.sample_run_events));
  const isThere = () => S.missions.has(mission.id);
  let at = 700;
  const steps: Step[] = events.map((event, place) => {
    const gap = place ? serverMs(event.created_at) - serverMs(events[place - 1]!.created_at) : 0;
    at += Math.min(1500, Math.max(0, gap)) * 0.7 + 80;
    return {
      at,
      run() {
        const now = { ...event, id: event.id || `fx_${place}`, created_at: new Date().toISOString() };
        if (isThere() && !mission.finished) ingest(mission, [now]);
      },
    };
  });
  const results = events
    .filter(({ event_type }) => event_type === 'delegation_completed')
    .map(({ message }) => `- ${clip(message, 220)}`);
  const answer = [TITLE, '', ...(results.length ? results : ['- (none)'])].join('\n');
  new Sched([
    ...steps,
    { at: at + 1600, run: () => isThere() && playAnswer(mission, 'fx_answer', answer) },
  ]).start();
}
