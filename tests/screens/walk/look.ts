// What a machine can see to be wrong in the open screen and its dialogs.
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import axe from 'axe-core';
import type { Page } from 'playwright-core';
import { namesakes } from '../../support/namesakes.ts';

/** Given the whole window, axe would report the window's own findings, and take seconds. */
export const SHOWN = '#embed-host, dialog[open]';
/** A screen's width beside the chat. */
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
/** Of the making screens, also before a table has such a key. */
const making = ['w:', 'c:', 'a:', 'cr_'];

/** How the keys of all word tables begin: "apiKeysPage.", "acc_". A key that was never written begins so too. */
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

/** Runs in the page, like the two below. Code, and what people wrote, may look like anything. */
function findWrongTexts({ within, families }: { within: string; families: string[] }) {
  const texts = [...document.querySelectorAll(`:is(${within}), :is(${within}) *`)].flatMap((element) => {
    const isLiteral = element.closest('code, pre, textarea, bdi, [dir=auto]');
    const own = [...element.childNodes].filter((node) => node instanceof Text && !isLiteral);
    const names = ['aria-label', 'placeholder', 'data-tip', 'title', 'alt'];
    return [...own.map((node) => node.textContent), ...names.map((name) => element.getAttribute(name))];
  });
  return texts.flatMap((found) => {
    const text = found?.trim() ?? '';
    // a sentence can be a key too
    if (/^[\w.:]+\w$|^c:\S/.test(text) && families.some((family) => text.startsWith(family)))
      return `raw key "${text}"`;
    // {{first_name}} is what the owner types for a contact's own value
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
  // colours on their way would be judged too
  for (const motion of document.getAnimations()) if (motion instanceof CSSTransition) motion.finish();
  const { violations } = await (Reflect.get(window, 'axe') as typeof axe).run(within, {
    resultTypes: ['violations'],
    preload: false,
    elementRef: true,
  });
  // a button that is named by itself first says its own words, though axe now and then finds others in it than in its name
  const saysItself = (element?: Element) => !!element && element.ariaLabelledByElements?.[0] === element;
  return violations.flatMap(({ id, help, nodes }) =>
    nodes
      .filter(({ element }) => id !== 'label-content-name-mismatch' || !saysItself(element))
      .slice(0, 3)
      .map(({ html }) => `${id}: ${help}: ${html}`),
  );
}
