import { expect, test } from 'vitest';
import { findApps } from './app-rules.ts';

test('apps are found by name, tagline or description, newest first, and those without a time last', () => {
  const apps = [
    { id: 'timeless', name: 'Bread' },
    { id: 'old', tagline: 'Fresh BREAD', updated_date: '2026-01-01T00:00:00' },
    { id: 'new', description: 'bread and cake', updated_at: '2026-03-01T00:00:00' },
    { id: 'other', name: 'Shifts', updated_date: '2026-02-01T00:00:00' },
  ];
  const found = (text: string) => findApps(apps, text).map(({ id }) => id);
  expect(found(' Bread ')).toEqual(['new', 'old', 'timeless']);
  expect(found('')).toEqual(['new', 'other', 'old', 'timeless']);
  expect(found('undefined')).toEqual([]);
});
