import { expect, test } from 'vitest';
import { sharedApp } from '../support/journey.ts';
import { builtScreens, leaveScreen, openScreen } from '../support/screens.ts';
import { openPanel } from '../support/work-panels.ts';
import { walkTyping } from './walk/typing.ts';

/** The fields that may lose their text, by their labels. */
const mayForget = new RegExp(
  [
    'Secret value', // secrets are never kept
  ].join('|'),
);

/** What the walk has met; each kind of form is tried once. */
const forms = new Set<string>();
/** Those that the walk has gone through so far. */
const walked = builtScreens().filter((name) =>
  ['app_hub', 'feature_request', 'workspace', 'webhooks'].includes(name),
);
const long = { timeout: 240_000 };

test.each(walked)('what was typed in %s is there after a look elsewhere', long, async (name) => {
  const app = await sharedApp();
  const place = { open: () => openScreen(app, name), leave: () => leaveScreen(app), box: '#embed-host' };
  expect(await walkTyping(app, place, forms, mayForget)).toEqual([]);
});

const panels = ['btn-mailbox', 'btn-goals', 'btn-flows', 'btn-skills'] as const;

test.each(panels)('what was typed behind %s is there after a look elsewhere', long, async (id) => {
  const app = await sharedApp();
  const place = {
    open: () => openPanel(app, id),
    leave: () => app.page.locator('#btn-workspace-back:visible').click(),
    box: '#workspace-body',
  };
  expect(await walkTyping(app, place, forms, mayForget)).toEqual([]);
});
