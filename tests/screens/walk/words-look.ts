// Checks the open screen in another language for words that are cut off and for remaining English.
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { familiesOf, wordsOf, type Words } from '../../../tools/words/families.ts';
import { NARROW, SHOWN, sidewaysScroll, wrongTexts } from './look.ts';

/** Checks only the app's own texts: long names may be cut off, and the practice data is English in any language. */
export async function prepareWordsLook(page: Page, language: string) {
  const spoken = spokenIn(language);
  await page.evaluate(keepAnswers);
  return async (place: string): Promise<string[]> => {
    if (process.env.QV_PICTURES) await savePictures(page, join(process.env.QV_PICTURES, place));
    const shown = await page.evaluate(readTexts, { within: SHOWN, narrow: NARROW });
    return [
      ...(await wrongTexts(page)),
      ...(await page.evaluate(sidewaysScroll, NARROW)),
      ...shown.cut.filter(spoken.isOwn).map((text) => `cut off beside the chat: "${text}"`),
      ...shown.unheard
        .flatMap(([whole, parts]) =>
          spoken.isLeftInEnglish(whole) ? parts.filter(spoken.isLeftInEnglish) : [],
        )
        .map((text) => `English text "${text}"`),
    ];
  };
}

/** Saves the whole view, first in a narrow pane and then in a wide one, with one picture for each screenful. */
async function savePictures(page: Page, place: string) {
  const pane = page.locator('#embed-pane');
  for (const style of [`flex: none; inline-size: ${NARROW}px`, '']) {
    await pane.evaluate((element, css) => (element.style.cssText = css), style);
    const clip = (await pane.boundingBox())!;
    for (let part = 1, isMore = true; isMore; part++) {
      const path = `${place} ${Math.round(clip.width)} ${part}.png`;
      await page.screenshot({ path, clip, animations: 'disabled' });
      isMore = await pane.evaluate(scrollOn);
    }
  }
}

/**
 * Runs in the page: scrolls the largest part of `pane` by one screenful. At the end it scrolls back and returns false.
 */
function scrollOn(pane: HTMLElement) {
  const [largest] = [...pane.querySelectorAll('*')]
    .filter(
      (part) =>
        part.scrollHeight > part.clientHeight + 8 && /auto|scroll/.test(getComputedStyle(part).overflowY),
    )
    .sort((one, other) => other.clientHeight * other.clientWidth - one.clientHeight * one.clientWidth);
  if (!largest) return false;
  const before = largest.scrollTop;
  largest.scrollTop += largest.clientHeight - 40;
  if (largest.scrollTop > before + 8) return true;
  largest.scrollTop = 0;
  return false;
}

const renderer = join(process.cwd(), 'app', 'src', 'renderer');
const readJson = (file: string): Words => (existsSync(file) ? JSON.parse(readFileSync(file, 'utf8')) : {});

/** English texts with their translations. Untranslated ones show in English, and `npm run words` lists them. */
function textsIn(language: string): [english: string, text: string | undefined][] {
  const ofTables = familiesOf(process.cwd()).flatMap((family) => {
    const words = wordsOf(family, language);
    return Object.entries(family.english).map(([key, text]) => [text, words[key]] as [string, string]);
  });
  const copy = readJson(join(renderer, 'web-screens', 'copy', `${language}.json`));
  const ofWebScreens = readdirSync(join(renderer, 'web-screens')).flatMap((folder) =>
    Object.keys(readJson(join(renderer, 'web-screens', folder, 'words', 'he.json'))),
  );
  return [...ofTables, ...ofWebScreens.map((text) => [text, copy[text]] as [string, string | undefined])];
}

function spokenIn(language: string) {
  const texts = textsIn(language);
  const isOneOf = matcher([...NAMES, ...texts.map(([english, text]) => text || english)]);
  const isTranslated = matcher(texts.flatMap(([english, text]) => (text && text !== english ? english : [])));
  const isEnglish = matcher(texts.map(([english]) => english));
  const isLatin = /[a-z]/i.test(new Intl.DisplayNames(language, { type: 'language' }).of(language) ?? '');
  const isLeft = (text: string) =>
    / /.test(text) && // a single English word may be a name
    !isOneOf(text) &&
    (isTranslated(text) || (!isLatin && isSentence.test(text) && !isEnglish(text)));
  const isSpoken = matcher(texts.flatMap(([, text]) => text || []));
  return { isOwn: isSpoken, isLeftInEnglish: isLeft };
}

/** Names that are the same in every language. */
const NAMES = ['Done For You'];
const isSentence = /^\P{L}*[A-Z][a-z]*([ ,’']+[A-Za-z]{2,}){2}/u;

/**
 * Returns a function that tells whether a text is one of these, also with the placeholders filled in, or is a part
 * between placeholders.
 */
function matcher(texts: string[]) {
  const pieces = texts.flatMap((text) => text.split(PLACEHOLDER).filter((piece) => lettersOf(piece) > 7));
  const whole = new Set([...texts, ...pieces].map((text) => text.trim()));
  const patterns = texts
    .filter((text) => PLACEHOLDER.test(text) && lettersOf(text.split(PLACEHOLDER).join('')) > 7)
    .map((text) =>
      text
        .split(PLACEHOLDER)
        .map((piece) => piece.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&'))
        .join('.*'),
    );
  const filled = new RegExp(`^(${patterns.join('|')})$`, 's');
  return (text: string) => whole.has(text) || filled.test(text);
}

const PLACEHOLDER = /\{+\w+\}+/;
const lettersOf = (text: string) => text.replace(/\P{L}/gu, '').length;

/** Runs in the page, like the next function: remembers all answers that the page gets from the main process. */
function keepAnswers() {
  if ('answers' in window) return;
  const answers: string[] = [];
  Object.assign(window, { answers });
  Response.prototype.json = async function () {
    return JSON.parse(await this.text()) as unknown;
  };
  const parse = JSON.parse;
  JSON.parse = (text: string, ...rest) => {
    if (String(text).length > 40) answers.push(String(text).replace(/\\[nrt]|[\s\\]+/g, ''));
    return parse(text, ...rest) as unknown;
  };
}

/**
 * `unheard` are texts that no answer of the platform contained, `cut` those that don't fit their box beside the chat.
 */
function readTexts({ within, narrow }: { within: string; narrow: number }) {
  const pane = document.getElementById('embed-pane')!;
  const answers = (Reflect.get(window, 'answers') as string[]).join('\n');
  const unheard = new Map<string, string[]>();
  const cut = new Set<string>();
  const pen = document.createElement('canvas').getContext('2d')!;
  pane.style.cssText = `flex: none; inline-size: ${narrow}px`;
  for (const element of document.querySelectorAll<HTMLElement>(`:is(${within}), :is(${within}) *`)) {
    if (!element.checkVisibility() || element.closest('code, pre, textarea, bdi, [dir=auto], svg, option'))
      continue;
    const names = ['aria-label', 'placeholder', 'data-tip', 'title', 'alt'];
    const texts = [...element.childNodes].filter((node) => node instanceof Text);
    for (const text of [
      ...texts.map(({ data }) => data),
      ...names.map((name) => element.getAttribute(name)),
    ]) {
      // a name from the platform often follows a word of the app, possibly in another script: "Edit: Spring tasting"
      const parts = text?.split(/[·:()“”\n\u200e\u200f\u2066-\u2069]|(?!\p{Script=Latin})\p{L}+/u) ?? [];
      const own = parts.filter((part) => part.trim() && !answers.includes(part.replace(/\s+/g, '')));
      if (own.length)
        unheard.set(
          text!.trim(),
          own.map((part) => part.trim()),
        );
    }
    for (const text of texts)
      if (text.data.trim().length > 2 && isCut(text, element)) cut.add(text.data.trim());
    if (element instanceof HTMLSelectElement && isChoiceCut(element))
      cut.add(element.selectedOptions[0]!.label.trim());
  }
  pane.style.cssText = '';
  return { unheard: [...unheard], cut: [...cut] };

  function isChoiceCut(select: HTMLSelectElement) {
    const { font, paddingLeft, paddingRight } = getComputedStyle(select);
    pen.font = font;
    const { width } = pen.measureText(select.selectedOptions[0]?.label.trim() ?? '');
    return width > select.clientWidth - parseFloat(paddingLeft) - parseFloat(paddingRight) + 1;
  }

  /** Whether a text is cut off, or is wider than its place and covers what is beside it. */
  function isCut(node: Node, element: HTMLElement) {
    const range = document.createRange();
    range.selectNodeContents(node);
    const { left, right } = range.getBoundingClientRect();
    let isOwnPlace = true;
    let isBeyond = false;
    for (let box: HTMLElement | null = element; box && box.id !== 'embed-pane'; box = box.parentElement) {
      const { overflowX, display } = getComputedStyle(box);
      if (/^(inline|contents)$/.test(display)) continue;
      const edge = box.getBoundingClientRect();
      // not checked: texts for screen readers only, and graphs, which the owner can move inside their frame
      if (edge.width < 3 || box.matches('.react-flow')) return false;
      if (/auto|scroll/.test(overflowX)) break;
      if (isOwnPlace || overflowX !== 'visible') isBeyond ||= left < edge.left - 1 || right > edge.right + 1;
      isOwnPlace = false;
    }
    return isBeyond;
  }
}
