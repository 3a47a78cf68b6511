// The table of contents over the transcript: a chip with the name of the current chapter, and the list of all chapters.
import { iconEl } from '../../../look/icons.ts';
import { walkByArrows } from '../../../shared/arrow-keys.ts';
import { $, el } from '../../../shared/element.ts';
import { localize } from '../../../words/bound-texts.ts';
import { t } from '../../../words/lookup.ts';
import { transcript } from '../transcript/index.ts';
import { prefersStillness } from '../../../shared/prefers-stillness.ts';

export interface Chapter {
  /** The id of the message that begins the chapter. */
  request: string;
  /** Where the chapter begins: its divider, a row, or the placeholder of messages that have left the page. */
  element: Element;
  /** The chapter's name; empty if the first chapter has none. */
  topic: string;
}

/** Pixels below the transcript's top edge. The current chapter is the last one that begins above this line. */
const readingLine = 24;
/** A chapter up to this many view heights away is reached by smooth scrolling, one further away by a jump. */
const scrolledThrough = 8;

let toc: ReturnType<typeof makeToc> | undefined;

/** Shows the table of contents, or removes it if there are no chapters. */
export function paintChapterToc(chapters: Chapter[]) {
  if (chapters.length) return (toc ??= makeToc($('messages'))).show(chapters);
  toc?.remove();
  toc = undefined;
}

function makeToc(scroller: HTMLElement) {
  const nav = localize(el('nav', 'chapter-toc'), () => t('chapters_toc'), 'ariaLabel');
  const chip = el('button', 'chapter-toc-chip');
  const current = el('bdi', 'chapter-toc-current');
  const list = el('ol', 'chapter-toc-list');
  let chapters: Chapter[] = [];
  let buttons: HTMLElement[] = [];
  let frame = 0;

  function show(next: Chapter[]) {
    const isSame = ({ request, topic }: Chapter, at: number) =>
      request === chapters[at]?.request && topic === chapters[at].topic;
    const isSameList = next.length === chapters.length && next.every(isSame);
    chapters = next;
    if (!isSameList) {
      list.replaceChildren();
      buttons = chapters.map((chapter) => list.appendChild(el('li')).appendChild(buttonFor(chapter)));
    }
    followSoon();
  }

  function buttonFor(chapter: Chapter) {
    const button = el('button', 'list-row');
    button.append(el('bdi', '', () => labelOf(chapter)));
    button.onclick = () => {
      list.hidePopover();
      goTo(chapter);
    };
    return button;
  }

  function goTo({ request }: Chapter) {
    transcript().bringBack(request);
    const { element } = chapters.find((chapter) => chapter.request === request)!;
    const isFar = Math.abs(element.getBoundingClientRect().top) > scrolledThrough * scroller.clientHeight;
    element.scrollIntoView({ behavior: isFar || prefersStillness() ? 'instant' : 'smooth' });
  }

  function followSoon() {
    frame ||= requestAnimationFrame(followReader);
  }

  function followReader() {
    frame = 0;
    const line = scroller.getBoundingClientRect().top + readingLine;
    const at = Math.max(
      chapters.findLastIndex(({ element }) => element.getBoundingClientRect().top <= line),
      0,
    );
    const chapter = chapters[at];
    if (!chapter || buttons[at]?.matches('.current')) return;
    localize(current, () => labelOf(chapter));
    for (const [index, button] of buttons.entries()) {
      button.classList.toggle('current', index === at);
      button.ariaCurrent = index === at ? 'true' : null;
      button.autofocus = index === at;
    }
  }

  list.popover = 'auto';
  chip.popoverTargetElement = list;
  chip.append(iconEl('list', 13), current);
  walkByArrows(list, 'button');
  nav.append(chip, list);
  scroller.before(nav);
  scroller.addEventListener('scroll', followSoon);

  return {
    show,
    remove() {
      scroller.removeEventListener('scroll', followSoon);
      cancelAnimationFrame(frame);
      nav.remove();
    },
  };
}

const labelOf = ({ topic }: Chapter) => topic || t('chapter_start');
