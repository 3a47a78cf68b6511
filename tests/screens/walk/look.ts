// Checks the open screen and its dialogs for faults that a program can find.
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import axe from 'axe-core';
import type { Page } from 'playwright-core';
import { namesakes } from '../../support/namesakes.ts';

/** The parts that are checked. On the whole window, axe takes seconds and finds faults outside the screen. */
export const SHOWN = '#embed-host, dialog[open]';
/** The width of a screen beside the chat. */
export const NARROW = 480;

export async function prepareLook(page: Page) {
  await page.evaluate(axe.source);
  return async (): Promise<string[]> => [
    ...(await wrongTexts(page)),
    ...(await page.evaluate(sidewaysScroll, NARROW)),
    ...(await page.evaluate(barriers, SHOWN)),
    ...(await page.evaluate(namesakes, SHOWN)),
  ];
}

let families: string[] | undefined;
/**
 * Beginnings of text keys in the screens for making pictures, videos and apps. They are looked for even if no key in
 * the word tables begins like this.
 */
const making = ['w:', 'c:', 'a:', 'cr_'];

/** The beginnings of all keys in the word tables, such as "acc_", to notice a shown key even if it has no text. */
function keyFamilies() {
  const renderer = join(process.cwd(), 'app', 'src', 'renderer');
  return (families ??= [
    ...making,
    ...new Set(
      readdirSync(renderer, { recursive: true, encoding: 'utf8' })
        .filter((file) => /\ben\.json$/.test(file))
        .flatMap((file) => Object.keys(JSON.parse(readFileSync(join(renderer, file), 'utf8'))))
        .flatMap((key) => /^[a-z\d]+[._:]/i.exec(key) ?? []),
    ),
  ]);
}

export const wrongTexts = (page: Page) =>
  page.evaluate(findWrongTexts, { within: SHOWN, families: keyFamilies() });

/** Runs in the page, like the next two functions. Code and texts that people wrote aren't checked. */
function findWrongTexts({ within, families }: { within: string; families: string[] }) {
  const texts = [...document.querySelectorAll(`:is(${within}), :is(${within}) *`)].flatMap((element) => {
    const isLiteral = element.closest('code, pre, textarea, bdi, [dir=auto]');
    const own = [...element.childNodes].filter((node) => node instanceof Text && !isLiteral);
    const names = ['aria-label', 'placeholder', 'data-tip', 'title', 'alt'];
    return [...own.map((node) => node.textContent), ...names.map((name) => element.getAttribute(name))];
  });
  return texts.flatMap((found) => {
    const text = found?.trim() ?? '';
    // keys that begin with "c:" can be whole sentences
    if (/^[\w.:]+\w$|^c:\S/.test(text) && families.some((family) => text.startsWith(family)))
      return `raw key "${text}"`;
    // the owner types {{first_name}} for a value of the contact, so it's no fault
    return /(?<!\{)\{\w+\}(?!\})|\b(undefined|NaN|Invalid Date)\b|\[object /.test(text)
      ? `unfilled text "${text}"`
      : [];
  });
}

export function sidewaysScroll(narrow: number) {
  const pane = document.getElementById('embed-pane')!;
  const box = document.getElementById('embed-host')!;
  return [`flex: none; inline-size: ${narrow}px`, ''].flatMap((style) => {
    pane.style.cssText = style;
    const beyond = box.scrollWidth - box.clientWidth;
    return beyond > 0 ? `scrolls sideways by ${beyond} px at a width of ${pane.offsetWidth}` : [];
  });
}

async function barriers(within: string) {
  // ends running transitions, since axe would check the colours in the middle of them
  for (const motion of document.getAnimations()) if (motion instanceof CSSTransition) motion.finish();
  const { violations } = await (Reflect.get(window, 'axe') as typeof axe).run(within, {
    resultTypes: ['violations'],
    preload: false,
    elementRef: true,
  });
  // if a button's label includes the button itself, axe sometimes reports wrongly that its name lacks its own text
  const saysItself = (element?: Element) => !!element && element.ariaLabelledByElements?.[0] === element;
  return violations.flatMap(({ id, help, nodes }) =>
    nodes
      .filter(({ element }) => id !== 'label-content-name-mismatch' || !saysItself(element))
      .slice(0, 3)
      .map(({ html }) => `${id}: ${help}: ${html}`),
  );
}
