// A turn that begins a new topic gets a divider above the owner's request.
import { el } from '../../../shared/element.ts';
import { stateOfVisit, onPlace } from '../../ground/place/index.ts';
import { besideRows, idOf, transcript } from '../transcript/index.ts';
import { paintChapterToc, type Chapter } from './chapter-toc.ts';
import { beginsTurn, nextStepOf } from './turn-close.ts';

/** The dividers, by the id of the request below each. */
const dividers = stateOfVisit('conversation', () => new Map<string, HTMLElement>());

export function startChapters() {
  besideRows.fill('chapters', paintChapters);
  onPlace('entered', () => paintChapterToc([]));
}

function paintChapters() {
  const topics = topicsByRequest();
  const drawn = dividers();
  const rows = new Map(topics.size ? rowsById() : []);
  for (const [request, element] of drawn) {
    if (topics.get(request) === element.ariaLabel && rows.has(request)) continue;
    element.remove();
    drawn.delete(request);
  }
  for (const [request, topic] of topics) {
    const row = rows.get(request);
    if (!row) continue;
    const element = drawn.get(request) ?? divider(topic);
    drawn.set(request, element);
    transcript().keepBetween(element, row);
  }
  if (!topics.size) return paintChapterToc([]);
  const places = transcript().places();
  const chapters = [...beginning(topics), ...topics].map(([request, topic]): Chapter => {
    return { request, topic, element: drawn.get(request) ?? places.get(request)! };
  });
  paintChapterToc(chapters);
}

const rowsById = () =>
  transcript()
    .rows()
    .map(({ message, element }) => [idOf(message), element] as const);

/** The topics for the dividers, by the id of the request below each. A conversation's first request gets none. */
function topicsByRequest() {
  const messages = transcript().messages();
  const topics = new Map<string, string>();
  let request = -1;
  for (const [at, message] of messages.entries()) {
    if (beginsTurn(message) && idOf(message)) request = at;
    const { new_chapter, topic } = nextStepOf(message) ?? {};
    if (!new_chapter || !topic || request < 0) continue;
    if (request > 0 || transcript().hasEarlier()) topics.set(idOf(messages[request]!), topic);
  }
  return topics;
}

/**
 * The chapter above the first divider: the id of its first message, and its topic. Empty if nothing is above the
 * divider.
 */
function beginning(topics: Map<string, string>): [string, string][] {
  const messages = transcript().messages();
  const [first] = messages;
  if (!first || topics.has(idOf(first))) return [];
  const reply = messages.find(({ role }) => role !== 'user');
  return [[idOf(first), (reply && nextStepOf(reply)?.topic) ?? '']];
}

function divider(topic: string) {
  const element = el('div', 'chapter-divider');
  element.role = 'separator';
  element.ariaLabel = topic;
  element.append(el('bdi', '', topic));
  return element;
}
