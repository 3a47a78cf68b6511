// With the largest text and in a small window, every screen, the chat and the agents stay usable.
import { expect, test } from 'vitest';
import { sharedApp } from '../support/journey.ts';
import { builtScreens, leaveScreen, openScreen } from '../support/screens.ts';

// in CSS pixels: the larger the text, the fewer of them fit into the window
const sizes = [
  { what: 'the largest text in 1440 × 900', width: 578, height: 361 },
  { what: 'text at 120 % in 900 × 600', width: 750, height: 500 },
];

test.each(sizes)('with $what nothing is out of sight', { timeout: 300_000 }, async ({ width, height }) => {
  const app = await sharedApp();
  const { page } = app;
  await page.setViewportSize({ width, height });
  await page.evaluate(() => window.framePainted()); // until then, the sidebar may still have its old size
  const findings: string[] = [];
  const look = async (where: string) =>
    findings.push(...(await page.evaluate(outOfSight)).map((what) => `${where}: ${what}`));
  const picture = async (name: string) => {
    if (process.env.QV_PICTURES)
      await page.screenshot({ path: `${process.env.QV_PICTURES}/${width}-${name}.png` });
  };
  await look('chat');
  await picture('chat');
  for (const name of builtScreens()) {
    await openScreen(app, name);
    await look(name);
    await picture(name);
  }
  await leaveScreen(app);
  expect(findings).toEqual([]);
});

/** Runs in the page: finds the parts that can't be seen or reached. */
function outOfSight() {
  const all = new DOMRect(0, 0, innerWidth, innerHeight);
  const isWithin = (one: DOMRect, { left, right, top, bottom }: DOMRect) =>
    one.left >= left - 1 && one.right <= right + 1 && one.top >= top - 1 && one.bottom <= bottom + 1;
  function canScroll(part: Element | null): boolean {
    if (!part) return false;
    const { overflowX, overflowY } = getComputedStyle(part);
    const scrolls = (way: string) => way === 'auto' || way === 'scroll';
    return (
      (scrolls(overflowY) && part.scrollHeight > part.clientHeight) ||
      (scrolls(overflowX) && part.scrollWidth > part.clientWidth) ||
      canScroll(part.parentElement)
    );
  }
  const found = [...document.querySelectorAll<HTMLElement>('#view-main :is(button, input, select, textarea)')]
    .filter((part) => part.checkVisibility({ visibilityProperty: true }) && !part.closest('.grip'))
    .filter(
      (part) => part.offsetWidth > 1 && !isWithin(part.getBoundingClientRect(), all) && !canScroll(part),
    )
    .map((part) => `${part.id || part.ariaLabel || part.textContent || part.className} is out of reach`);
  const list = document.getElementById('agent-list')!.getBoundingClientRect();
  const rows = [...document.querySelectorAll('.agent-item')].filter((row) =>
    isWithin(row.getBoundingClientRect(), list),
  );
  if (rows.length < 3 || !isWithin(list, all)) found.push(`${rows.length} agents are seen`);
  return found;
}
