import { expect, test } from 'vitest';
import { LANGUAGES } from '../shared/languages.ts';
import { packages } from './missing-fonts.mjs';

test('each language whose letters our own fonts lack has a package that brings them', () => {
  const others = LANGUAGES.filter(({ script }) => !['latin', 'cyrillic', 'hebrew'].includes(script));
  expect([...packages.keys()].sort()).toEqual(others.map(({ code }) => code).sort());
});
