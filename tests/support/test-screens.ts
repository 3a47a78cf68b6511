// Small screens in place of real ones. They are sent into the page as text: they can't use the rest of this file.
import { screenNames, type LoadScreen, type ScreenName } from '../../app/src/renderer/screens/registry.ts';
import type { PracticeApp } from './practice-app.ts';

type App = Pick<PracticeApp, 'page'>;

/**
 * A screen that shows how often it was built and in which language. If the owner gives an agent a task about it, the
 * message names "Recipes" as the part that is open.
 */
const notes: LoadScreen = async () => ({
  mount(root) {
    const { dataset, lang } = document.documentElement;
    dataset.built = String(Number(dataset.built ?? 0) + 1);
    dataset.standing = String(Number(dataset.standing ?? 0) + 1);
    const line = root.appendChild(document.createElement('p'));
    line.className = 'empty';
    line.textContent = `Built ${dataset.built} in ${lang}`;
    return {
      placeOf: () => 'Recipes',
      refresh: () => line.append(', refreshed'),
      destroy: () => void (dataset.standing = String(Number(dataset.standing) - 1)),
    };
  },
});

const failsOnce: LoadScreen = async () => {
  const { dataset } = document.documentElement;
  if (dataset.tried) return { mount: (root) => root.append('Here after all') };
  dataset.tried = 'once';
  throw new TypeError('Failed to fetch dynamically imported module');
};

/** Replaces four screens: `social` and `phone` open beside the chat, `core` in its place, and `brain` fails once. */
export async function offerTestScreens({ page }: App) {
  const offered = { social: notes, phone: notes, core: notes, brain: failsOnce };
  for (const [name, load] of Object.entries(offered))
    await page.evaluate(`screens.offer('${name}', ${load})`);
}

/** The number of test screens that were built and not yet destroyed. */
export const standingScreens = async ({ page }: App) =>
  Number(await page.locator('html').getAttribute('data-standing'));

export const unofferedScreens = ({ page }: App): Promise<ScreenName[]> =>
  page.evaluate(`${JSON.stringify(screenNames)}.filter((name) => !screens.has(name))`);
