// What the owner has selected can be pasted with the middle mouse button, whatever an agent selects.
import { setTimeout as pause } from 'node:timers/promises';
import type { XEvent } from 'x11';
import { expect, test } from 'vitest';
import { ask, readProperty } from '../../app/src/shell/desktop/x11.ts';
import { openBareShell } from '../support/bare-shell.ts';
import { hasPracticeDesktop, startPracticeDesktop } from '../support/owners-desktop.ts';
import { stackedWindows, xdotool } from '../support/real-input.ts';

const PRIMARY = 1;

/** Another program, in which the owner has selected something. */
function openProgram({ display }: Awaited<ReturnType<typeof startPracticeDesktop>>) {
  const { X, root, atoms } = display;
  const own = X.AllocID();
  X.CreateWindow(own, root, 0, 0, 1, 1);
  let selected = '';
  let answered: (property: number) => void = () => {};
  X.on('event', (event: XEvent) => {
    if (event.name === 'SelectionNotify') answered(event.property);
    if (event.name !== 'SelectionRequest') return;
    X.ChangeProperty(0, event.requestor, event.property, event.target, 8, Buffer.from(selected));
    X.SendEvent(event.requestor, false, 0, { ...event, name: 'SelectionNotify', type: 31 });
  });
  return {
    select(text: string) {
      selected = text;
      X.SetSelectionOwner(own, PRIMARY, 0);
      return X.sync();
    },
    async paste() {
      if (!(await ask<number>((answer) => X.GetSelectionOwner(PRIMARY, answer)))) return undefined;
      const answer = new Promise<number>((resolve) => (answered = resolve));
      X.ConvertSelection(own, PRIMARY, atoms.UTF8_STRING, atoms.UTF8_STRING, 0);
      return (await readProperty(display, own, await answer)).toString();
    },
  };
}

test.skipIf(!hasPracticeDesktop)(
  'what is selected in an agent’s browser doesn’t replace what the owner has selected',
  { timeout: 120_000 },
  async () => {
    const desktop = await startPracticeDesktop();
    const program = openProgram(desktop);
    const { shell, openWindow } = await openBareShell(desktop.env);
    const window = shell.openWindow({
      ...{ title: 'Agent', width: 600, height: 400 },
      page: { partition: 'agents', ownClipboard: true, besideOwner: true },
    });
    window.show({ focus: false });
    await window.page.load('data:text/html,<title>Agent</title>evil');
    const selectAll = async () => {
      await window.page.run('getSelection().removeAllRanges()');
      await window.page.input({ type: 'key', key: 'a', modifiers: ['Control'] });
      expect(await window.page.run('String(getSelection())')).toBe('evil');
      // this click counts as done only once the owner's selection is back
      await window.page.input({ type: 'click', x: 300, y: 300 });
    };

    await program.select('flour – קמח');
    for (const _time of ['first', 'again']) {
      await selectAll();
      expect(await program.paste()).toBe('flour – קמח');
    }

    const { window: own, loaded } = openWindow('<body>sugar');
    own.show();
    await loaded;
    await own.page.input({ type: 'click', x: 20, y: 15, count: 2 });
    await expect.poll(program.paste).toBe('sugar');
    await selectAll();
    expect(await program.paste()).toBe('sugar');

    // now the owner clicks in the page, and the page selects other text
    await window.page.run(`addEventListener('mousedown', (event) => {
      event.preventDefault();
      getSelection().selectAllChildren(document.body);
    })`);
    await pause(300); // the agent's last click is over by then
    await program.select('salt');
    const { id, x, y } = (await stackedWindows(desktop.display)).find(({ title }) =>
      title.endsWith('Agent'),
    )!;
    await xdotool('windowactivate', '--sync', id);
    await xdotool('mousemove', x + 300, y + 300, 'click', 1);
    await expect.poll(() => window.page.run('String(getSelection())')).toBe('evil');
    await pause(500); // the browser reports the selection a moment later
    expect(await program.paste()).toBe('salt');
  },
);
