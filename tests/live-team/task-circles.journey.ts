import type { Locator } from 'playwright-core';
import { expect, test } from 'vitest';
import { sharedApp } from '../support/journey.ts';
import { card, director, fromMenu, openLiveTeam, openSchool } from '../support/live-team.ts';
import { switchTo } from '../support/sidebar.ts';

const agentId = 'agent-school-18';

test('tasks pulled out of a card run side by side, keep their places, end with picture and cost, and come back', async () => {
  const app = await sharedApp();
  await openSchool(app);
  const canvas = await openLiveTeam(app);
  const press = (name: string) => canvas.getByRole('button', { name, exact: true }).click();
  const circle = (words: string) => canvas.locator('.orb', { hasText: words });
  const own = card(canvas, agentId);
  /** Resolves once all agents' cards have arrived at their places, and with them the circles that show their tasks. */
  const cardsArrived = () =>
    canvas.evaluate(async () => {
      const all = [...document.querySelectorAll('.wc')].flatMap((one) => one.getAnimations());
      await Promise.all(all.filter((one) => one.constructor === Animation).map((glide) => glide.finished));
    });

  await canvas.locator('.w-fold').click();
  await cardsArrived();
  await own.scrollIntoViewIfNeeded();
  const box = (await own.boundingBox())!;
  await own.hover();
  const plus = (await canvas.locator('.orb-handle').boundingBox())!;
  const spot = { x: box.x + box.width / 2, y: box.y - 70 };
  await canvas.mouse.move(plus.x + 13, plus.y + 13);
  await canvas.mouse.down();
  await canvas.mouse.move(spot.x, spot.y, { steps: 8 });
  await canvas.mouse.up();
  const write = async (words: string) => {
    await canvas.locator('.task-picker textarea').fill(words);
    await canvas.keyboard.press('Enter');
    await circle(words).waitFor();
  };
  await write('Poster #picture 25'); // goes on until the other two run too
  const ring = (await circle('Poster').locator('.orb-btn-round').boundingBox())!;
  expect(Math.hypot(ring.x + ring.width / 2 - spot.x, ring.y + ring.height / 2 - spot.y)).toBeLessThan(6);

  for (const words of ['Wait for me #slow 3000', 'Count slowly #slow 50']) {
    await own.focus();
    await canvas.keyboard.press('Shift+Enter');
    await write(words);
  }
  await expect.poll(() => canvas.locator('.orb.o-run').count()).toBe(3);
  await circle('Poster').locator('img.in').waitFor({ timeout: 40_000 });
  await expect.poll(() => circle('Poster').innerText(), { timeout: 30_000 }).toContain('credits');

  await circle('Wait for me').hover();
  await circle('Wait for me').getByRole('button', { name: 'Stop the task' }).click();
  await expect.poll(() => circle('Wait for me').innerText()).toContain('Canceled');
  /** How many circles lie over a card. */
  const covering = () =>
    canvas.evaluate(() => {
      const boxes = (parts: string) =>
        [...document.querySelectorAll(parts)].map((part) => part.getBoundingClientRect());
      const cards = boxes('.wc').filter(({ width }) => width > 0);
      return boxes('.orb-btn-round').filter((circle) =>
        cards.some(
          (one) =>
            circle.left < one.right &&
            circle.right > one.left &&
            circle.top < one.bottom &&
            circle.bottom > one.top,
        ),
      ).length;
    });
  // keeps the page busy, so that the cards begin to move late: their circles must still move with them to the end
  await canvas.getByRole('button', { name: 'Grid', exact: true }).evaluate((grid: HTMLElement) => {
    grid.click();
    const end = performance.now() + 300;
    while (performance.now() < end);
  });
  await expect.poll(covering).toBe(0);

  // a circle stays where the owner puts it, even after a dragged card has ended the automatic arrangement
  const middle = async (part: Locator) => {
    const { x, y, width, height } = (await part.boundingBox())!;
    return { x: x + width / 2, y: y + height / 2 };
  };
  /** The middle of a part in whole pixels, as the mouse moves. */
  const pixel = async (part: Locator) => {
    const { x, y } = await middle(part);
    return { x: Math.round(x), y: Math.round(y) };
  };
  await cardsArrived();
  const stopped = circle('Wait for me').locator('.orb-btn-round');
  const before = await middle(stopped);
  const [from, over, other] = [
    await pixel(stopped),
    await pixel(card(canvas, director)),
    await pixel(card(canvas, 'agent-school-4')),
  ];
  await canvas.mouse.move(from.x, from.y);
  await canvas.mouse.down();
  await canvas.mouse.move(over.x, over.y, { steps: 5 });
  await canvas.mouse.up();
  await canvas.mouse.move(other.x, other.y);
  await canvas.mouse.down();
  await canvas.mouse.move(other.x + 12, other.y + 12, { steps: 4 });
  await canvas.mouse.up();
  await canvas.getByRole('button', { name: 'My layout' }).waitFor();
  const pulled = { x: before.x + over.x - from.x, y: before.y + over.y - from.y };
  await expect
    .poll(async () => {
      const { x, y } = await middle(stopped);
      return Math.hypot(x - pulled.x, y - pulled.y);
    })
    .toBeLessThan(0.3);
  await press('Grid');
  await expect.poll(covering).toBe(0);

  await switchTo(app, 'Levi Garden Design');
  await expect
    .poll(() =>
      canvas
        .locator('.orb')
        .count()
        .catch(() => -1),
    )
    .toBe(0);
  await switchTo(app, 'Lumen Online School');
  await circle('Poster').waitFor({ state: 'attached', timeout: 20_000 });
  await expect.poll(() => canvas.locator('.orb').count()).toBe(3);
  await expect
    .poll(() => circle('Count slowly').getAttribute('class'), { timeout: 70_000 })
    .toContain('o-done');
  await canvas.locator('.w-fold').click(); // shows the idle agents; the circles of hidden ones are hidden too
  await cardsArrived();
  await circle('Poster').locator('.orb-btn-round').hover();
  await circle('Poster').getByRole('button', { name: 'Run it again' }).click();
  await expect.poll(() => canvas.locator('.orb').count()).toBe(4);
}, 180_000);

test('a task that waits for an approval goes on in its circle once the owner has decided', async () => {
  const app = await sharedApp();
  await openSchool(app);
  const canvas = await openLiveTeam(app);
  await fromMenu(canvas, 'agent-school-4', 'New task for this agent');
  await canvas.locator('#cmd textarea').fill('Write to the hotel #approval');
  await canvas.keyboard.press('Enter');
  const circle = canvas.locator('.orb', { hasText: 'Write to the hotel' });
  await circle.getByText('Waiting for your approval').waitFor({ timeout: 30_000 });
  await canvas.locator('.wait-btn').click();
  const approval = canvas.locator('.wait-row.ap', { hasText: 'Harbor Hotel' });
  await approval.getByRole('button', { name: 'Approve' }).click();
  await circle.getByText('Answer ready').waitFor({ timeout: 60_000 });
}, 120_000);
