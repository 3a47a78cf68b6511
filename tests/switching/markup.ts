// Small pages to test the crawler's page functions.
import { expect, onTestFinished } from 'vitest';
import type { PageFunction } from '../../app/src/switching/core/host.ts';
import { loadCore } from '../../app/src/switching/crawler-core.ts';
import { buildFolder } from '../support/build-folder.ts';
import { openBareShell } from '../support/bare-shell.ts';

export async function openMarkup() {
  const { page } = await loadCore(buildFolder);
  const { openWindow } = await openBareShell();
  const { window } = openWindow('<body>', { width: 1000, height: 700 });
  window.show();
  const view = window.addView({ partition: 'pages' });
  view.show({ x: 0, y: 0, width: 1000, height: 700 });
  onTestFinished(() => view.remove());
  await expect.poll(() => view.run('innerWidth')).toBe(1000); // until then, pages are laid out for another size
  return {
    page,
    async show(markup: string) {
      await view.load('about:blank');
      await view.run(`document.write(${JSON.stringify(`<!doctype html>${markup}`)}); document.close()`);
    },
    look: (script: string) => view.run(script),
    run: async <Function extends PageFunction>(func: Function, ...args: Parameters<Function>) =>
      (await view.run(`(${String(func)})(...${JSON.stringify(args)})`)) as Awaited<ReturnType<Function>>,
  };
}
