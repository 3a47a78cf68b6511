// Which kept texts a press has sent. Small drawings stand for what screens do with their fields around a call.
import { expect, test } from 'vitest';
import type { ScreenContext } from '../../app/src/renderer/screens/host/index.ts';
import { sharedApp, type Journey } from '../support/journey.ts';
import { leaveScreen, openScreen } from '../support/screens.ts';

type Draw = (root: HTMLElement, ctx: ScreenContext) => void;

/** The drawing travels into the page as text, so it uses nothing of this file. */
async function openDrawn(app: Journey, draw: Draw) {
  const mount = `mount(root, ctx) { (${draw})(root, ctx); }`;
  await app.page.evaluate(`screens.offer('core', async () => ({ ${mount} }))`);
  await openScreen(app, 'core');
  const field = (label: string) => app.page.getByRole('textbox', { name: label, exact: true });
  return {
    field,
    press: (name: string) => app.page.getByRole('button', { name, exact: true }).click(),
    holds: (label: string) => expect.poll(() => field(label).inputValue()),
    async comeBack() {
      await leaveScreen(app);
      await openScreen(app, 'core');
    },
  };
}

const kept = ({ page }: Journey) =>
  expect.poll(() => page.evaluate('Object.keys(localStorage).filter((key) => key.startsWith("typed:"))'));

test('what is written on after a save, or in the place of what was sent, is there again', async () => {
  const app = await sharedApp();
  let answer = () => {};
  const until = new Promise<void>((go) => (answer = go));
  app.platform.answer('PUT /api/notes/name', { body: {}, until });
  app.platform.answer('POST /api/notes/comment', { body: {} });
  const { field, press, holds, comeBack } = await openDrawn(app, (root, ctx) => {
    root.innerHTML = `<section><input aria-label="Name"><button>Save</button></section>
      <section><input aria-label="Comment"></section>`;
    const [name, comment] = root.querySelectorAll('input');
    name!.value = document.documentElement.dataset.stored ?? 'Old name';
    root.querySelector('button')!.onclick = async () => {
      const { value } = name!;
      await ctx.api('PUT', '/api/notes/name', { value });
      document.documentElement.dataset.stored = value;
    };
    comment!.onkeydown = async ({ key }) => {
      if (key !== 'Enter') return;
      await ctx.api('POST', '/api/notes/comment', { text: comment!.value });
      comment!.value = '';
    };
  });
  await field('Name').fill('New name');
  await press('Save');
  await field('Name').fill('New name of it');
  answer();
  await field('Comment').fill('The first');
  await field('Comment').press('Enter');
  await holds('Comment').toBe('');
  await app.page.keyboard.type('The second');
  await comeBack();
  await holds('Name').toBe('New name of it');
  await holds('Comment').toBe('The second');
});

test('a save takes nothing of another record or section with it, and a try takes nothing', async () => {
  const app = await sharedApp();
  app.platform.answer('POST /api/notes/{rest*}', { body: {} });
  const { field, press, holds, comeBack } = await openDrawn(app, (root, ctx) => {
    root.innerHTML = `<section><input aria-label="Subject"><button>Send test</button></section>
      <section><input aria-label="Amount"><button>Save amount</button></section>
      <section><input aria-label="Title"><button>Save title</button></section>
      <button>Maya</button><button>Yael</button><form data-record="Maya"><p></p><input aria-label="Reply"></form>`;
    const [test, , title, ...people] = root.querySelectorAll('button');
    const [subject, , name, reply] = root.querySelectorAll('input');
    const form = root.querySelector('form')!;
    test!.onclick = () => ctx.api('POST', '/api/notes/test', { text: subject!.value });
    title!.onclick = () => ctx.api('POST', '/api/notes/title', { text: name!.value });
    for (const one of people)
      one.onclick = () => {
        form.dataset.record = form.firstElementChild!.textContent = one.textContent;
        reply!.value = '';
      };
    form.onsubmit = async (event) => {
      event.preventDefault();
      await ctx.api('POST', '/api/notes/reply', { text: reply!.value });
      reply!.value = '';
    };
  });
  await field('Subject').fill('Fresh bread');
  await press('Send test');
  await field('Amount').fill('250');
  await field('Title').fill('Olive press');
  await press('Save title');
  await field('Reply').fill('Yes');
  await press('Yael');
  await holds('Reply').toBe('');
  await field('Reply').fill('Yes');
  await field('Reply').press('Enter');
  await holds('Reply').toBe('');
  await comeBack();
  await holds('Subject').toBe('Fresh bread');
  await holds('Amount').toBe('250');
  await holds('Title').toBe('');
  await holds('Reply').toBe('Yes');
});

test('a part that is drawn anew beside a half-written text gives it back, but not what was added from there', async () => {
  const app = await sharedApp();
  const { field, press, holds, comeBack } = await openDrawn(app, (root, ctx) => {
    const tags: string[] = [];
    const rows = ['One', 'Two'];
    const state = { title: '' };
    function draw() {
      root.innerHTML = `<button>Newest first</button>
        <ul>${rows.map((row) => `<li data-id="${row}"><input aria-label="Note on ${row}"><button>Delete ${row}</button></li>`).join('')}</ul>
        <form><input aria-label="New tag"><button>Add</button> ${tags.join()}</form>
        <form><input aria-label="Title" value="${state.title}"><button type="button">Add signer</button></form>`;
      const [tag, title] = root.querySelectorAll<HTMLInputElement>('form input');
      title!.oninput = () => (state.title = title!.value);
      root.querySelector('form')!.onsubmit = (event) => {
        event.preventDefault();
        tags.push(tag!.value);
        draw();
      };
      for (const button of root.querySelectorAll<HTMLElement>('li button'))
        button.onclick = async () => {
          if (!(await ctx.confirm('Delete it?', { danger: true }))) return;
          rows.shift();
          draw();
        };
      root.querySelector('button')!.onclick = draw;
      root.querySelector<HTMLElement>('[type=button]')!.onclick = draw;
    }
    draw();
  });
  await field('Note on Two').fill('Call her');
  await press('Newest first');
  await holds('Note on Two').toBe('Call her');
  await press('Delete One');
  await app.page.locator('dialog.confirm-dialog button.danger').click();
  await expect.poll(() => field('Note on One').count()).toBe(0);
  await holds('Note on Two').toBe('Call her');
  await field('Title').fill('Daily bread');
  await press('Add signer');
  await field('New tag').fill('Rye');
  await press('Add');
  await holds('New tag').toBe('');
  await comeBack();
  await holds('Note on Two').toBe('Call her');
  await holds('Title').toBe('Daily bread');
  await holds('New tag').toBe('');
});

test('what a dialog took with it is there again once the platform has refused it', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  platform.answer('POST /api/notes/change', { body: {} });
  platform.answer('POST /api/notes/change', { status: 500, body: {}, times: 1 });
  const { field, press, holds } = await openDrawn(app, (root, ctx) => {
    root.innerHTML = '<button>Revise</button>';
    root.querySelector('button')!.onclick = async () => {
      const text = document.createElement('textarea');
      text.ariaLabel = 'What to change';
      const send = document.createElement('button');
      send.textContent = 'Send';
      const dialog = ctx.dialog({ title: 'Revise', body: text, actions: send });
      send.onclick = dialog.close;
      await dialog.closed;
      await ctx.api('POST', '/api/notes/change', { text: text.value }).catch(() => {});
    };
  });
  await press('Revise');
  await field('What to change').fill('More sun, less rain');
  await press('Send');
  await kept(app).toHaveLength(1);
  await press('Revise');
  await holds('What to change').toBe('More sun, less rain');
  await press('Send');
  await kept(app).toEqual([]);
  await expect.poll(() => platform.requests('POST /api/notes/change').length).toBe(2);
  await page.waitForTimeout(400);
  await kept(app).toEqual([]);
});
