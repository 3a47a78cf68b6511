import { expect, test } from 'vitest';
import { SCREENS } from '../../app/src/renderer/screens/registry.ts';
import { sharedApp } from '../support/journey.ts';
import { builtScreens, leaveScreen, openScreen } from '../support/screens.ts';
import { openPanel } from '../support/work-panels.ts';
import { formsOf, LONG, walkTyping } from './walk/typing.ts';

const screens = builtScreens().filter((name) => !SCREENS[name].paths);

test.each(screens)('what was typed in %s is there after a look elsewhere', LONG, async (name) => {
  const app = await sharedApp();
  const place = {
    open: () => openScreen(app, name),
    leave: () => leaveScreen(app),
    box: '#embed-host',
    ...formsOf(name),
  };
  expect(await walkTyping(app, place)).toEqual([]);
});

const panels = [
  'btn-waiting',
  'btn-mailbox',
  'btn-tasks',
  'btn-triggers',
  'btn-flows',
  'btn-skills',
  'btn-goals',
  'btn-switching',
  'btn-vault',
  'btn-budgets',
] as const;

test.each(panels)('what was typed behind %s is there after a look elsewhere', LONG, async (id) => {
  const app = await sharedApp();
  const place = {
    open: () => openPanel(app, id),
    leave: () => app.page.locator('#btn-workspace-back:visible').click(),
    box: '#workspace-body',
    asksFirst: id === 'btn-mailbox' ? ('and stays' as const) : undefined,
  };
  expect(await walkTyping(app, place)).toEqual([]);
});
