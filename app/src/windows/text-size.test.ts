import { expect, test } from 'vitest';
import { loadConfig, openSettings, saveConfig } from '../settings/settings-record.ts';
import { makeShellInMemory } from '../shell/in-memory.ts';
import { followTextSize, stepTextSize } from './text-size.ts';

test('the level moves in halves within its bounds, for every page that follows it', () => {
  const shell = makeShellInMemory();
  openSettings(shell.app.folder('profile'));
  for (const [stored, level] of [
    [7, 5],
    ['abc', 0],
    [0.3, 0.5],
    [-0.25, 0],
    [-9, -3],
    [4, 4],
  ]) {
    saveConfig({ zoomLevel: stored as number });
    expect(stepTextSize('get')).toBe(level);
  }

  const window = shell.openWindow({ title: '', width: 1, height: 1, page: 'main-window' });
  const view = window.addView({ partition: 'any' });
  [window.page, view].forEach(followTextSize);
  view.remove();
  expect([stepTextSize('in'), stepTextSize('in'), stepTextSize('in')]).toEqual([4.5, 5, 5]);
  expect([window.page.zoom, view.zoom, loadConfig().zoomLevel]).toEqual([1.2 ** 5, 1.2 ** 4, 5]);
  expect([stepTextSize('reset'), stepTextSize('out')]).toEqual([0, -0.5]);
});
