// Every business screen, at full width and beside the chat, in a language with long words and in a right-to-left one.
// `QV_LANGUAGE=ru,ja` tests these instead, `QV_SCREENS=api_keys,ideas` only these screens, and `QV_PICTURES=folder`
// saves pictures.
import { expect, test } from 'vitest';
import type { Screen } from '../../app/src/renderer/screens/registry.ts';
import { speak } from '../support/frame.ts';
import { sharedApp } from '../support/journey.ts';
import { builtScreens, openScreen } from '../support/screens.ts';
import { walkInLanguages } from './walk/walk.ts';

const languages = process.env.QV_LANGUAGE?.split(',') ?? ['de', 'ar'];

test.each(builtScreens())('%s speaks every language that is walked', { timeout: 600_000 }, async (name) => {
  expect(await walkInLanguages(await sharedApp(), name, languages)).toEqual([]);
});

/** A screen with faults to find. It is sent into the page as text, so it can't use the rest of this file. */
const careless: Screen['mount'] = (root) => {
  root.innerHTML = `
    <p style="overflow: hidden; inline-size: 20px; white-space: nowrap">إغلاق</p>
    <p style="overflow: hidden; inline-size: 20px; white-space: nowrap">Northside Mill</p>
    <button>Show hidden items</button><button title="A sentence nobody translates">إغلاق</button>`;
  return {};
};

test('the walk tells words that are cut off, and English that was left', async () => {
  const app = await sharedApp();
  await app.page.evaluate(`screens.offer('core', async () => ({ mount: ${careless} }))`);
  expect(await walkInLanguages(app, 'core', ['ar'])).toEqual([
    'core (ar): cut off beside the chat: "إغلاق"',
    'core (ar): English text "Show hidden items"',
    'core (ar): English text "A sentence nobody translates"',
  ]);
});

test('an open screen changes its language at once, and reads the words of no other', async () => {
  const app = await sharedApp();
  const { page } = app;
  const read = new Set<string>();
  page.on('request', (request) => {
    const [, language] = /\/([a-z]{2}(?:-br)?)-\w+\.js$/.exec(request.url()) ?? [];
    if (language) read.add(language);
  });
  const box = await openScreen(app, 'api_keys');
  await box.getByText('Your API Keys').waitFor();
  expect([...read]).toEqual([]);

  const seen = await page.evaluateHandle(() => {
    const states: string[] = [];
    const pane = document.getElementById('embed-pane')!;
    new MutationObserver(() => states.push(pane.innerText)).observe(pane, { childList: true, subtree: true });
    return states;
  });
  await speak(app, 'de');
  await box.getByText('Ihre API-Schlüssel').waitFor();
  const states = await seen.jsonValue();
  const changed = states.slice(states.findIndex((text) => !text.includes('Your API Keys')));
  expect(changed.join('\n')).toContain('API-Schlüssel');
  expect(changed.join('\n')).not.toMatch(/API Keys|New Key|Loading|acc_|apiKeysPage/);
  await (await openScreen(app, 'webhooks')).getByText('Neuer Webhook').first().waitFor();
  expect([...read]).toEqual(['de']);
});
