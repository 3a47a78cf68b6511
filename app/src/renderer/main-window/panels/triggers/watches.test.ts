import { expect, test } from 'vitest';
import { BLANK_WATCH, watchTrigger, type TypedWatch } from './watches.ts';

test.each<[Partial<TypedWatch>, object]>([
  [
    { provider: ' PipeDrive ' },
    { name: 'pipedrive watch', instructions: 'Tell me', metadata: { watch: { provider: 'pipedrive' } } },
  ],
  [{ interval_minutes: '0' }, { schedule: { interval_minutes: 5 } }],
  [
    { interval_minutes: '-3' },
    { schedule: { interval_minutes: 1 }, metadata: { watch: { interval_minutes: 1 } } },
  ],
  [
    { fire_when: 'time_before', lead_minutes: '', dedup_path: ' ' },
    { metadata: { watch: { time_field: 'start.dateTime', lead_minutes: 10, dedup_path: 'id' } } },
  ],
])('a watch typed as %o', (typed, sent) => {
  expect(watchTrigger({ ...BLANK_WATCH, ...typed }, 'Tell me')).toMatchObject(sent);
});
