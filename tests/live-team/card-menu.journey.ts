import { expect, test } from 'vitest';
import { sharedApp } from '../support/journey.ts';
import { card, fromMenu, openLiveTeam, openSchool, toastsOf } from '../support/live-team.ts';

async function openBoard() {
  const app = await sharedApp();
  await openSchool(app);
  const canvas = await openLiveTeam(app);
  await card(canvas, 'agent-school-4').waitFor();
  return { ...app, canvas, toasts: toastsOf(canvas) };
}

test('by right click or by keys an agent gets another parent or none; one from below it is refused unsent', async () => {
  const { canvas, platform, toasts } = await openBoard();
  const links = () => platform.requests('PUT /api/agents/{agent}/manager').map(({ body }) => body);

  await fromMenu(canvas, 'agent-school-4', 'Link to a parent agent');
  await card(canvas, 'agent-school-7').click();
  await expect.poll(toasts).toContain('Parent agent of Email campaigns: Head of sales');
  expect(links()).toEqual([{ manager_agent_id: 'agent-school-7' }]);

  await card(canvas, 'agent-school-2').focus();
  await canvas.evaluate("wallMain.scrollTo({ top: 0, behavior: 'smooth' })"); // the menu stays open while cards move
  await canvas.keyboard.press('Shift+F10');
  for (const key of ['ArrowDown', 'ArrowDown', 'Enter']) await canvas.keyboard.press(key);
  await canvas.getByText('Choose the parent agent of Head of marketing').waitFor();
  await card(canvas, 'agent-school-3').focus();
  await canvas.keyboard.press('Enter');
  await expect.poll(toasts).toContain('An agent cannot report to an agent below it');
  await canvas.keyboard.press('Escape');
  await expect.poll(() => canvas.evaluate('document.activeElement.dataset.id')).toBe('agent-school-2');
  expect(links()).toHaveLength(1);

  await fromMenu(canvas, 'agent-school-4', 'Remove from its parent agent');
  await expect.poll(toasts).toContain('Email campaigns has no parent agent now and reports to you');
  expect(links()).toHaveLength(2);
});

test('files are chosen, pasted and dropped; a message waits for the one that is read, and a refusal gives all back', async () => {
  const { canvas, platform, toasts } = await openBoard();
  async function open() {
    await fromMenu(canvas, 'agent-school-4', 'New task for this agent');
    // the box gets the keys a moment after it appears
    await expect.poll(() => canvas.evaluate('document.activeElement.tagName')).toBe('TEXTAREA');
  }
  const chips = canvas.locator('#cmd .box-chip');
  /** Drops files on the agent's card, each given by its name and perhaps its size. */
  const drop = (...files: [name: string, size?: number][]) =>
    canvas.evaluate((dropped) => {
      const data = new DataTransfer();
      for (const [name, size = 9] of dropped)
        data.items.add(new File([new Uint8Array(size)], name, { type: 'text/plain' }));
      const target = document.querySelector('.wc[data-id="agent-school-4"]')!;
      target.dispatchEvent(new DragEvent('drop', { dataTransfer: data, bubbles: true, cancelable: true }));
    }, files);
  await open();
  const choosing = canvas.waitForEvent('filechooser');
  await canvas.getByRole('button', { name: 'Attach a file' }).click();
  const chosen = { name: 'prices.txt', mimeType: 'text/plain', buffer: Buffer.from('Rye 4.20') };
  await (await choosing).setFiles([chosen]);
  await drop(['scan.txt'], ['large.txt', 25 * 1024 * 1024 + 1], ['4.txt'], ['5.txt'], ['6.txt'], ['7.txt']);
  await expect.poll(toasts).toContain('Up to 6 files in one message');
  await expect
    .poll(() => chips.allInnerTexts())
    .toEqual([
      'prices.txt',
      'scan.txt\nThe file could not be read',
      'large.txt\nThe file is too large (up to 25 MB)',
      '4.txt',
      '5.txt',
      '6.txt',
    ]);
  platform.answer('POST /api/agents/{agent}/chat/start', {
    status: 402,
    body: { detail: 'No credits' },
    times: 1,
  });
  await canvas.locator('#cmd .acts-list button').first().click();
  await canvas.locator('#cmd textarea').fill('Compare them');
  await canvas.keyboard.press('Enter');
  await expect.poll(toasts).toContain("Couldn't send: No credits");
  await open();
  await expect.poll(() => chips.count()).toBe(7);
  await expect.poll(() => canvas.locator('#cmd textarea').inputValue()).toBe('Compare them');
  await canvas.keyboard.press('Enter');
  const messages = () =>
    platform.requests('POST /api/agents/{agent}/chat/start').map(({ body }) => String(Object(body).message));
  await expect.poll(() => messages().length).toBe(2);
  expect(messages()[1]).toContain(
    'Compare them\n\n\u{1f4c4} Attached file ("prices.txt") - the content:\nThe file prices',
  );

  await open();
  for (const name of ['scan.txt', 'large.txt'])
    await canvas.getByRole('button', { name: `Remove the file: ${name}` }).click();
  await drop(['slow.txt']);
  await expect.poll(() => chips.allInnerTexts()).toEqual(['slow.txt\nReading the file']);
  await canvas.locator('#cmd textarea').fill('First');
  await canvas.keyboard.press('Enter');
  await expect.poll(toasts).toContain('In line');
  await open();
  await canvas.locator('#cmd textarea').fill('Second');
  await canvas.keyboard.press('Enter');
  await expect.poll(() => messages().length, { timeout: 20_000 }).toBe(4);
  expect(
    messages()
      .slice(2)
      .map((message) => message.split('\n')[0]),
  ).toEqual(['First', 'Second']);
}, 60_000);
