// A turn that begins a new topic gets a divider above the owner's request.
import { el } from '../../../shared/element.ts';
import { keptFor, onPlace } from '../../ground/place/index.ts';
import { transcript, turnTail } from '../transcript/index.ts';
import { paintChapterToc, type Chapter } from './chapter-toc.ts';
import { nextStepOf, requestBefore } from './turn-close.ts';

/** By the row of the request. */
const dividers = keptFor('conversation', () => new Map<HTMLElement, Chapter>());

export function startChapters() {
  turnTail.fill('chapters', paintChapters);
  onPlace('entered', () => paintChapterToc([]));
}

function paintChapters() {
  const topics = topicsByRequest();
  const drawn = dividers();
  for (const [request, { topic, element }] of drawn) {
    if (topics.get(request) === topic) continue;
    element.remove();
    drawn.delete(request);
  }
  const chapters = [...topics].map(([request, topic]) => {
    const chapter = drawn.get(request) ?? { topic, element: divider(topic) };
    drawn.set(request, chapter);
    transcript().keepBetween(chapter.element, request);
    return chapter;
  });
  paintChapterToc(chapters.length ? [...beginning(), ...chapters] : []);
}

/** The very first request of a conversation divides nothing. */
function topicsByRequest() {
  const rows = transcript().rows();
  const topics = new Map<HTMLElement, string>();
  for (const [at, { message }] of rows.entries()) {
    const { new_chapter, topic } = nextStepOf(message) ?? {};
    if (!new_chapter || !topic) continue;
    const request = requestBefore(rows, at);
    if (request && (request !== rows[0] || transcript().hasEarlier())) topics.set(request.element, topic);
  }
  return topics;
}

/** What stands above the first divider, if anything does. */
function beginning(): Chapter[] {
  const rows = transcript().rows();
  const [first] = rows;
  if (!first || dividers().has(first.element)) return [];
  const reply = rows.find(({ message }) => message.role !== 'user');
  return [{ element: first.element, topic: (reply && nextStepOf(reply.message)?.topic) ?? '' }];
}

function divider(topic: string) {
  const element = el('div', 'chapter-divider');
  element.role = 'separator';
  element.ariaLabel = topic;
  element.append(el('bdi', '', topic));
  return element;
}
