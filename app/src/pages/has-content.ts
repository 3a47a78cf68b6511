// Waits until a page has something to show, and reads its background colour.
import { inTime } from '../foundation/in-time.ts';
import { textOrJson } from '../foundation/outside-values.ts';
import type { ShellPage } from '../shell/index.ts';

const rounds = 40;
const betweenRoundsMs = 250;
const answerMs = 1500;

const contentTest = `Boolean(document.body) && (
  document.body.innerText.trim().length > 1 ||
  document.contentType === 'application/pdf' ||
  document.querySelector('img, video, canvas, svg, iframe, embed, object') !== null
)`;

const backgroundTest = `(() => {
  const styles = [document.documentElement, document.body].filter(Boolean).map((node) => getComputedStyle(node));
  const painted = styles.map((style) => style.backgroundColor).find((colour) => colour !== 'rgba(0, 0, 0, 0)');
  const scheme = styles[0].colorScheme;
  const isDark = /dark/.test(scheme) && (!/light/.test(scheme) || matchMedia('(prefers-color-scheme: dark)').matches);
  return painted ?? (isDark ? 'rgb(18, 18, 18)' : 'rgb(255, 255, 255)');
})()`;

/** Resolves when the page has content, when `isWanted` is false, or after ten seconds, since a page may stay empty. */
export async function untilContent(page: ShellPage, isWanted: () => boolean) {
  for (let round = 0; round < rounds && isWanted(); round++) {
    if ((await ask(page, contentTest)) === true) return;
    await new Promise((resolve) => setTimeout(resolve, betweenRoundsMs));
  }
}

/** The page's background as a CSS colour. */
export const backgroundOf = async (page: ShellPage) => textOrJson(await ask(page, backgroundTest)) || 'white';

/** The result of a script in the page; undefined if the page hangs or is closed. */
const ask = (page: ShellPage, script: string) => inTime(answerMs, page.run(script)).catch(() => undefined);
