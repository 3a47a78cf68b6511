// Records with the state of each of the owner's businesses. Each type has only the fields that we read.
import type { BusinessItem, WaitingQuestion } from './waiting.ts';

export interface AllBusinessesAnswer {
  /** In the owner's order. */
  businesses?: BusinessStanding[];
  /** Newest first. */
  waiting?: BusinessWaitingItem[];
}

/** What the owner and the agents have written about a business. */
export interface BusinessFile {
  about?: string;
  review?: BusinessReview | null;
  goals?: BusinessGoal[];
  matters?: BusinessMatter[];
}

export interface BusinessStanding extends BusinessFile {
  id: string;
  name?: string;
  /** The platform couldn't read this business, so fields are missing. */
  unread?: boolean;
  lead?: { id: string; name?: string } | null;
  /** `missing` lists the codes of figures that couldn't be read. */
  numbers?: { numbers?: BusinessNumber[]; missing?: string[] } | null;
  app_ids?: string[];
}

export interface BusinessReview {
  on?: boolean;
  /** Whether the review carries out by itself what needs no approval. */
  autonomous?: boolean;
  next_at?: string;
  last_at?: string;
  said?: { text?: string; at?: string } | null;
  conversation_id?: string;
}

/** Changes that the platform merges into the stored review. */
export interface ReviewChanges extends Pick<BusinessReview, 'on' | 'autonomous'> {
  timezone?: string;
  language?: string;
}

export interface BusinessGoal {
  title?: string;
  target?: number | null;
  current?: number | null;
  /** 0 to 100, for a goal without `target`. */
  progress?: number;
  due?: string;
  whole_account?: boolean;
}

/** A figure of the last seven days (`now`) and of the seven days before. */
export interface BusinessNumber {
  key: string;
  now?: number;
  before?: number;
  /** A currency code, for money. */
  unit?: string;
  table?: string;
  /** The linked app that the figure comes from. */
  of?: string;
}

export interface BusinessMatter {
  id: string;
  title?: string;
  due_at?: string;
  next_step?: string;
}

export interface BusinessWaitingItem extends BusinessItem, WaitingQuestion {
  /** The explanation of an approval. */
  detail?: string;
  at?: string;
}
