// The library: what the owner has filed, saved and noted about conversations and results of the build room. It exists
// only on this computer. Names that the owner chooses are keys of a `Map`, not of an object, so that a project may be
// called "constructor".
import { asList, asNumber, asRecord, asText } from '../../host/index.ts';

export interface Filing {
  folder: string;
  pinned: boolean;
  archived: boolean;
}

export interface SavedRequest {
  id: string;
  title: string;
  text: string;
}

export interface Task {
  id: string;
  text: string;
  done: boolean;
}

interface Notebook {
  notes: string;
  tasks: Task[];
}

export const reviewStatuses = ['unreviewed', 'changes', 'reviewed'] as const;
export type ReviewStatus = (typeof reviewStatuses)[number];

export interface Cue {
  id: string;
  seconds: number;
  text: string;
}

export interface Review {
  title: string;
  collection: string;
  favorite: boolean;
  status: ReviewStatus;
  /** If the result is an app: the id of the app's build that the review is about. Otherwise empty. */
  revision: string;
  notes: string;
  updatedAt: string;
  cues: Cue[];
}

export interface Library {
  /** Where the owner has filed each conversation, by conversation id. */
  conversations: Map<string, Filing>;
  /** The ids of bookmarked messages, by conversation id. */
  bookmarks: Map<string, string[]>;
  templates: SavedRequest[];
  /** The notes and tasks of each conversation, by conversation id. */
  notebooks: Map<string, Notebook>;
  /** The brief of each project, by the project's name. The project's conversations are in a folder of the same name. */
  briefs: Map<string, string>;
  /** The reviews of results, by the `key` of the result. */
  reviews: Map<string, Review>;
}

const MOST_REVIEWS = 2000;
export const MOST_REQUESTS = 100;
export const MOST_TASKS = 100;
export const MOST_CUES = 100;
export const LONGEST_TEXT = 20_000;

const mapOf = <Value>(given: unknown, read: (value: unknown) => Value, most = Infinity) =>
  new Map(
    Object.entries(Array.isArray(given) ? {} : asRecord(given))
      .slice(0, most)
      .map(([key, value]) => [key, read(value)]),
  );

/** Fields with unexpected values are read as empty. */
export function readLibrary(stored: unknown): Library {
  const { conversations, bookmarks, templates, notebooks, briefs, reviews } = asRecord(stored);
  return {
    conversations: mapOf(conversations, (entry) => {
      const { folder, pinned, archived } = asRecord(entry);
      return { folder: asText(folder), pinned: pinned === true, archived: archived === true };
    }),
    bookmarks: mapOf(bookmarks, (entry) => asList(entry).map(asText).filter(Boolean)),
    templates: asList(templates)
      .flatMap((entry) => {
        const { id, title, text } = asRecord(entry);
        return typeof id === 'string' && typeof text === 'string' ? [{ id, title: asText(title), text }] : [];
      })
      .slice(0, MOST_REQUESTS),
    notebooks: mapOf(notebooks, (entry) => {
      const { notes, tasks } = asRecord(entry);
      return {
        notes: asText(notes),
        tasks: asList(tasks).flatMap((task) => {
          const { id, text, done } = asRecord(task);
          return asText(text)
            ? [{ id: asText(id) || crypto.randomUUID(), text: asText(text), done: done === true }]
            : [];
        }),
      };
    }),
    briefs: mapOf(briefs, asText),
    reviews: mapOf(reviews, readReview, MOST_REVIEWS),
  };
}

export function readReview(stored?: unknown): Review {
  const { title, collection, favorite, status, revision, notes, updatedAt, cues } = asRecord(stored);
  return {
    title: asText(title).slice(0, 160),
    collection: asText(collection).slice(0, 80),
    favorite: favorite === true,
    status: reviewStatuses.find((one) => one === status) ?? 'unreviewed',
    revision: asText(revision).slice(0, 200),
    notes: asText(notes).slice(0, LONGEST_TEXT),
    updatedAt: asText(updatedAt),
    cues: asList(cues)
      .flatMap((entry) => {
        const { id, seconds, text } = asRecord(entry);
        const isCue = typeof id === 'string' && typeof text === 'string' && typeof seconds === 'number';
        return isCue && asNumber(seconds) >= 0 && Number.isFinite(seconds) ? [{ id, seconds, text }] : [];
      })
      .slice(0, MOST_CUES),
  };
}

/** Whether a review can be stored. A full library still takes changes to the reviews that it has. */
export const hasRoomFor = (reviews: Library['reviews'], key: string) =>
  reviews.has(key) || reviews.size < MOST_REVIEWS;

export const libraryText = (library: Library) =>
  JSON.stringify(library, (_, value: unknown) => (value instanceof Map ? Object.fromEntries(value) : value));

/** Whether the review is about an earlier build of the app than `current`. */
export const isOutdated = ({ revision }: Review, current: string) => !!current && current !== revision;

export const reviewState = (review: Review, current: string): ReviewStatus =>
  isOutdated(review, current) ? 'unreviewed' : review.status;
