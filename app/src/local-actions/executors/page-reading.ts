/** Reads a page for an agent, with a script that changes nothing. */
import { cut } from '../../shared/cut.ts';
import type { HiddenPage } from '../../shell/index.ts';

export interface PageReading {
  title: string;
  text: string;
  page_height: number;
  scrolls_sideways: boolean;
  /** Elements wider than the page, as "tag#id.class". */
  too_wide: string[];
  broken_images: string[];
}

const MOST_TEXT = 20_000;
/** The most characters of a title, an element's name or an image's address, which may contain the whole picture. */
const LONGEST_NAME = 300;

const script = `(() => {
  const { body, documentElement } = document;
  const { scrollWidth, scrollHeight, clientWidth } = document.scrollingElement ?? documentElement;
  const sideways = scrollWidth > clientWidth + 2;
  const rightToLeft = getComputedStyle(body ?? documentElement).direction === 'rtl';
  const sticksOut = (element) => {
    const { left, right, width, height } = element.getBoundingClientRect();
    const beyond = rightToLeft ? -left : right - clientWidth;
    return beyond > 2 && width > 0 && height > 0 && getComputedStyle(element).visibility !== 'hidden';
  };
  const nameOf = (element) => {
    const [id, firstClass] = [element.getAttribute('id'), element.classList[0]];
    return element.tagName.toLowerCase() + (id ? '#' + id : '') + (firstClass ? '.' + firstClass : '');
  };
  const broken = [...document.images].filter((image) => image.complete && !image.naturalWidth);
  return {
    title: document.title,
    text: (body?.innerText ?? '').slice(0, ${MOST_TEXT + 1}),
    page_height: scrollHeight,
    scrolls_sideways: sideways,
    too_wide: sideways && body ? [...body.querySelectorAll('*')].filter(sticksOut).slice(0, 5).map(nameOf) : [],
    broken_images: broken.slice(0, 10).map((image) => image.getAttribute('src') ?? ''),
  };
})()`;

export async function readPage(page: HiddenPage): Promise<PageReading> {
  const reading = (await page.run(script)) as PageReading;
  const short = (name: string) => cut(name, LONGEST_NAME);
  return {
    ...reading,
    title: short(reading.title),
    text: cut(reading.text, MOST_TEXT),
    too_wide: reading.too_wide.map(short),
    broken_images: reading.broken_images.map(short),
  };
}
