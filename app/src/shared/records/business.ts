// Where each business of the owner stands. Each record names the fields we read; more may be there.
import type { BusinessItem, WaitingQuestion } from './waiting.ts';

export interface AllBusinessesAnswer {
  /** In the owner's order. */
  businesses?: BusinessStanding[];
  /** Newest first. */
  waiting?: BusinessWaitingItem[];
}

/** What the owner and the agents noted about a business. */
export interface BusinessFile {
  about?: string;
  review?: BusinessReview | null;
  goals?: BusinessGoal[];
  matters?: BusinessMatter[];
}

export interface BusinessStanding extends BusinessFile {
  id: string;
  name?: string;
  /** The platform failed to read it for this answer. */
  unread?: boolean;
  lead?: { id: string; name?: string } | null;
  /** `missing` holds the codes of figures that were not read. */
  numbers?: { numbers?: BusinessNumber[]; missing?: string[] } | null;
  app_ids?: string[];
}

export interface BusinessReview {
  on?: boolean;
  /** It carries out by itself whatever needs no approval. */
  autonomous?: boolean;
  next_at?: string;
  last_at?: string;
  said?: { text?: string; at?: string } | null;
  conversation_id?: string;
}

/** Merged into the stored review. */
export interface ReviewChanges extends Pick<BusinessReview, 'on' | 'autonomous'> {
  timezone?: string;
  language?: string;
}

export interface BusinessGoal {
  title?: string;
  target?: number | null;
  current?: number | null;
  /** 0 to 100, for a goal that isn't counted. */
  progress?: number;
  due?: string;
  whole_account?: boolean;
}

/** The last seven days, and the seven before. */
export interface BusinessNumber {
  key: string;
  now?: number;
  before?: number;
  /** A currency code, for money. */
  unit?: string;
  table?: string;
  /** The linked app that it comes from. */
  of?: string;
}

export interface BusinessMatter {
  id: string;
  title?: string;
  due_at?: string;
  next_step?: string;
}

export interface BusinessWaitingItem extends BusinessItem, WaitingQuestion {
  /** An approval's explanation. */
  detail?: string;
  at?: string;
}
