// Finds all views of a screen.
import type { Page } from 'playwright-core';
import type { ScreenName } from '../../../app/src/renderer/screens/registry.ts';

/** For views without a tab: what has to be pressed, in this order. */
const furtherViews: Partial<Record<ScreenName, string[]>> = {
  avatars: [
    '.av-figures button',
    '.av-work .av-choice button',
    '.av-case-head',
    '.av-card h3 + button',
    ...['behavior', 'experience', 'interactions', 'live', 'activity', 'embed', 'review'].map(
      (tab) => `[data-tab=${tab}]`,
    ),
    '.av-head button',
  ],
  contracts: [
    '[data-tab=contracts]',
    '[data-tab=draft]',
    '.ct-link',
    '.ct-status .primary',
    '[data-tab=delivery]',
  ],
  phone: [
    '[data-tab=leads]',
    '.voice-leads .web-row',
    '.back-button + button', // the lead's conversation
    '.back-button',
    '.back-button',
    '.segmented button:last-child', // insights
    '[data-tab=service]',
    '.voice-advanced > summary',
    '.voice-part .ns-row button', // an example goal
    '.voice-part > button', // the steps proposed for it
  ],
};

/** Returns functions that call `visit` in each view. `atPlace` gets the tab or selector that opens a view. */
export function placesOf(
  page: Page,
  name: ScreenName,
  painted: () => Promise<unknown>,
  atPlace: (place: string) => void,
) {
  const box = page.locator('#embed-host');

  /**
   * Visits each tab, those inside a panel first, and each view in `chooser`: a select that some screens have beside
   * their tabs, or in place of them where there is no room.
   */
  async function eachTab(visit: () => Promise<void>) {
    const seen = new Set<string>();
    const chooser = box.locator('select:is(.web-places, [data-places]):visible');
    const tabs = box.locator(':is([role=tab]:enabled, a.ns-tab):visible');
    for (;;) {
      await visit();
      await painted(); // `visit` may have made the screen narrow, which hides the tabs: waits until they are back
      const choices = await chooser
        .locator('option')
        .evaluateAll((found) =>
          (found as HTMLOptionElement[]).map((one) => ({ id: one.value, isOpen: one.selected })),
        );
      const all = await tabs.evaluateAll((found) =>
        found.map((tab) => ({
          id: tab.dataset.tab ?? tab.textContent,
          isOpen: tab.ariaSelected === 'true' || tab.ariaCurrent === 'page',
        })),
      );
      for (const { id, isOpen } of [...choices, ...all]) if (isOpen) seen.add(id);
      const next = all.findLastIndex(({ id }) => !seen.has(id));
      const choice = choices.findLast(({ id }) => !seen.has(id));
      if (next < 0 && !choice) return;
      const place = next < 0 ? choice!.id : all[next]!.id;
      seen.add(place);
      atPlace(place);
      if (next < 0) await chooser.selectOption(place);
      else await tabs.nth(next).click();
    }
  }

  async function eachFurtherView(visit: () => Promise<void>) {
    for (const step of furtherViews[name] ?? []) {
      const way = box.locator(`${step}:visible`).first();
      if (!(await way.count())) return; // an empty account has no such view
      await way.click();
      atPlace(step);
      await visit();
    }
  }

  return { eachTab, eachFurtherView };
}
