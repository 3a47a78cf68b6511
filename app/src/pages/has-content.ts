// Whether a page has anything to show yet, and on what colour.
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

/** Resolves when it has, when it is no longer wanted, or after some ten seconds: a page may stay empty for ever. */
export async function untilContent(page: ShellPage, isWanted: () => boolean) {
  for (let round = 0; round < rounds && isWanted(); round++) {
    if ((await ask(page, contentTest)) === true) return;
    await new Promise((resolve) => setTimeout(resolve, betweenRoundsMs));
  }
}

/** A CSS colour. */
export const backgroundOf = async (page: ShellPage) => textOrJson(await ask(page, backgroundTest)) || 'white';

/** A page that hangs or goes away meanwhile answers nothing. */
const ask = (page: ShellPage, script: string) => inTime(answerMs, page.run(script)).catch(() => undefined);
