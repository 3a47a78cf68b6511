import type { Locator } from 'playwright-core';

/** By its own words or name. In a row, a screen reader also hears what the row is about. */
export function buttonOf(within: Locator, name: string | RegExp): Locator {
  const buttons = within.getByRole('button');
  const named = within.getByRole('button', { name, exact: true });
  if (typeof name !== 'string') return named;
  const words = new RegExp(`^\\s*${name.replace(/[.*+?^${}()|[\]\\]/g, '\\$&')}\\s*$`);
  const labelled = within.locator(`[aria-label=${JSON.stringify(name)}]`);
  return named.or(buttons.filter({ hasText: words })).or(buttons.and(labelled));
}
