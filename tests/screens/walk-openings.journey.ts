import { expect, test } from 'vitest';
import { sharedApp } from '../support/journey.ts';
import { builtScreens } from '../support/screens.ts';
import { startWalk } from './walk/walk.ts';

test.each(builtScreens())(
  'dialogs and menus over %s take the keyboard focus and give it back',
  { timeout: 300_000 },
  async (name) => {
    const walk = await startWalk(await sharedApp(), name);
    await walk.opened();
    expect(walk.findings).toEqual([]);
  },
);
