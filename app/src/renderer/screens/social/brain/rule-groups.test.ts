import { expect, test } from 'vitest';
import { readBrain } from '../records.ts';
import { groupRules, splitByStatus } from './rule-groups.ts';

test('rules stand where they hold, from the widest place to the narrowest', () => {
  const { rules } = readBrain({
    rules: [
      { id: 1, scope: 'style', business_id: 'b', style_id: 's' },
      { id: 2, scope: 'business', business_id: 'b', status: 'active' },
      { id: 3, scope: 'channel', business_id: 'b', platform: 'myspace' },
      { id: 4, scope: 'account', status: 'retired' },
      { id: 5, scope: 'business', business_id: 'a', status: 'later' },
      { id: 6, scope: 'business', business_id: 'b', status: 'proposed' },
    ],
  });
  const names = {
    businessOf: (id: string) => ({ label: { a: 'Bakery', b: 'Café' }[id] ?? '' }),
    styleName: () => 'Calm',
  };
  const groups = groupRules(rules, names).map(({ label, rules: own }) => [label, ...own.map(({ id }) => id)]);
  expect(groups).toEqual([
    ['Every business', '4'],
    ['Bakery', '5'],
    ['Café', '2', '6'],
    ['Café · myspace', '3'],
    ['Café · style Calm', '1'],
  ]);
  const ids = Object.values(splitByStatus(rules)).map((own) => own.map(({ id }) => id));
  expect(ids).toEqual([['6'], ['2'], ['4']]);
});
