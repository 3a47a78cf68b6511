// The window's shortcuts while a foreign page in it has the keyboard focus. Only real clicks and keys can test that.
import { expect, test } from 'vitest';
import { hasPracticeDesktop } from '../support/owners-desktop.ts';
import { xdotool } from '../support/real-input.ts';
import { openWithForeignPage } from './foreign-page.ts';

test.skipIf(!hasPracticeDesktop)(
  'what is typed right after a shortcut goes where that leads, and closing the palette returns the focus',
  { timeout: 120_000 },
  async () => {
    const { fields, click } = await openWithForeignPage({ DRIVEN_REAL_FOCUS: '1' });
    const [own, foreign] = fields;
    const hasKeys = ([page]: typeof own | typeof foreign) =>
      expect.poll(() => page.evaluate(() => document.hasFocus())).toBe(true);
    const values = () =>
      expect.poll(() => Promise.all(fields.map(([page, field]) => page.inputValue(field))));

    await click(...foreign, 1);
    await hasKeys(foreign);
    await xdotool('key', 'ctrl+l', 'sleep', 0.2, 'type', '--delay', 60, 'flour'); // types as fast as a person
    await values().toEqual(['flour', '']);

    await click(...foreign, 1);
    await hasKeys(foreign);
    await xdotool('key', 'ctrl+k');
    await own[0].locator('.command-palette input:focus').waitFor();
    await hasKeys(own);
    await xdotool('key', 'Escape');
    await hasKeys(foreign);
    await xdotool('type', 'sugar');
    await values().toEqual(['flour', 'sugar']);
  },
);
