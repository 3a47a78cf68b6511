// The types of records about the state of the owner's businesses. Each type has only the fields that the app reads.
import type { BusinessItem, WaitingQuestion } from './waiting.ts';

export interface AllBusinessesAnswer {
  /** In the order that the owner has chosen. */
  businesses?: BusinessStanding[];
  /** The approvals, requests and questions that wait for the owner, newest first. */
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
  /** Whether the platform couldn't read this business. Then some fields are missing. */
  unread?: boolean;
  lead?: { id: string; name?: string } | null;
  /** Figures about the business. `missing` lists the codes of figures that couldn't be read. */
  numbers?: { numbers?: BusinessNumber[]; missing?: string[] } | null;
  app_ids?: string[];
}

export interface BusinessReview {
  on?: boolean;
  /** Whether the agent that regularly reviews the business then also takes steps that need no approval, unasked. */
  autonomous?: boolean;
  next_at?: string;
  last_at?: string;
  said?: { text?: string; at?: string } | null;
  conversation_id?: string;
}

/** The changed settings of a business's regular review. The platform keeps all others. */
export interface ReviewChanges extends Pick<BusinessReview, 'on' | 'autonomous'> {
  timezone?: string;
  language?: string;
}

export interface BusinessGoal {
  title?: string;
  target?: number | null;
  current?: number | null;
  /** The progress from 0 to 100, for a goal without `target`. */
  progress?: number;
  due?: string;
  whole_account?: boolean;
}

/** A figure: `now` for the last seven days, `before` for the seven days before them. */
export interface BusinessNumber {
  key: string;
  now?: number;
  before?: number;
  /** A currency code if the figure is a sum of money. */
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

export interface BusinessWaitingItem extends BusinessItem, WaitingQuestion {}
