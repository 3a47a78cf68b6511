// Keeps one draft for each conversation: in memory while the page lives, and in the store across restarts. The owner's
// text is never overwritten: if a conversation gets a second text, the two are joined.
import type { Renamed } from '../../ground/place/index.ts';
import { emptyDraft, type Draft } from './outgoing-text.ts';

/**
 * The place of a draft. `conversationId` is the conversation's key: its id or, until the platform has given it one, our
 * own name for it. Empty for a new conversation that hasn't begun.
 */
export interface DraftPlace {
  agentId: string;
  conversationId: string;
}

interface DraftSurroundings {
  read(place: DraftPlace): Promise<Draft>;
  write(place: DraftPlace, draft: Draft): Promise<{ persistent: boolean }>;
  /** Tells the store that the draft is being sent as the message `id`. The store keeps it until `hasLeft` is called. */
  leaves(place: DraftPlace, id: string, sent: Draft): Promise<void>;
  hasLeft(id: string): Promise<void>;
  /** Shows a draft in the text box. */
  show(draft: Draft): void;
  /** Warns the owner that the open draft couldn't be saved to disk. */
  warn(trouble: 'draft_session_only' | 'draft_save_failed'): void;
}

/** A draft that was sent. The store keeps it until `delivered` or `giveBack` is called. */
export interface Leaving {
  delivered(): void;
  giveBack(): void;
  /** Whether the draft was written in the conversation that is open now. */
  isShown(): boolean;
}

/** A second text box in the window, for the draft of another conversation. */
export interface SecondBox {
  changed(text: string): void;
  /** Empties the box, whose text the caller sends as the message with this id. */
  take(id: string): Leaving;
  leave(): void;
}

const savePause = 350;

export function makeDraftKeeper({ read, write, leaves, hasLeft, show, warn }: DraftSurroundings) {
  const memory = new Map<string, Draft>();
  const reading = new Map<string, Promise<void>>();
  /** Drafts whose stored text couldn't be read yet. The stored text is read before anything is saved over it. */
  const unread = new Set<string>();
  /** Maps the old key of a conversation to its new one, which it gets when the platform has given it an id. */
  const names = new Map<string, string>();
  let open: DraftPlace = { agentId: '', conversationId: '' };
  /**
   * Maps each agent's id to its new conversation, which has no key yet. The key is later written into the same
   * `DraftPlace`.
   */
  const unnamed = new Map<string, DraftPlace>();
  /** True if the open draft has changes that aren't in the store. */
  let unsaved = false;
  let typedHere = false;
  /** The draft that the open conversation already had when the owner opened it. */
  let found = emptyDraft;
  /** Agents whose new conversation still had a draft when the owner left it. */
  const begunWith = new Set<string>();
  let saidSessionOnly = false;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let second: { place: DraftPlace; show(text: string): void; unsaved?: boolean } | undefined;

  const nameNow = (conversation: string): string => {
    const name = names.get(conversation);
    return name === undefined ? conversation : nameNow(name);
  };
  const keyOf = ({ agentId, conversationId }: DraftPlace) =>
    JSON.stringify([agentId, nameNow(conversationId)]);
  const draftAt = (place: DraftPlace) => memory.get(keyOf(place)) ?? emptyDraft;
  const isKnown = (place: DraftPlace) => memory.has(keyOf(place)) && !unread.has(keyOf(place));

  function enter(place: DraftPlace) {
    void saveNow();
    if (!open.conversationId && hasContent(draftAt(open))) begunWith.add(open.agentId);
    else begunWith.delete(open.agentId);
    open = samePlace(place);
    typedHere = saidSessionOnly = false;
    found = draftAt(open);
    show(found);
    if (open.agentId && !isKnown(open)) void restore(open);
  }

  function samePlace(place: DraftPlace): DraftPlace {
    const same = (!place.conversationId && unnamed.get(place.agentId)) || { ...place };
    if (!place.conversationId) unnamed.set(place.agentId, same);
    return same;
  }

  function restore(place: DraftPlace) {
    const key = keyOf(place);
    const done = reading.get(key) ?? takeStored({ ...place }).finally(() => reading.delete(key));
    reading.set(key, done);
    return done;
  }

  async function takeStored(place: DraftPlace) {
    const key = keyOf(place);
    try {
      const stored = await read(place);
      unread.delete(key);
      if (key === keyOf(open)) found = stored;
      const typedMeanwhile = memory.get(key);
      if (!typedMeanwhile) put(place, stored);
      else if (hasContent(stored)) keep(place, joined(stored, typedMeanwhile));
    } catch (failure) {
      console.error('A draft was not read', failure);
      unread.add(key); // read again when the draft is next opened or saved
    }
  }

  /** Moves the draft to the conversation's new key. Code that still uses the old key finds the draft too. */
  async function renamed({ agentId, from, to }: Renamed) {
    const before = { agentId, conversationId: from };
    const after = { agentId, conversationId: to };
    const isOpen = keyOf(before) === keyOf(open);
    if (!isOpen && !isKnown(before)) await restore(before);
    const moving = draftAt(before);
    memory.set(keyOf(before), emptyDraft);
    void save(before);
    if (from) names.set(from, to);
    else Object.assign(unnamed.get(agentId) ?? {}, after);
    if (!from) unnamed.delete(agentId);
    if (isOpen) open = samePlace(after);
    if (!isKnown(after)) unread.add(keyOf(after));
    // the box already shows this text, and rewriting it would disturb the owner's typing
    if (isOpen && !hasContent(draftAt(after))) memory.set(keyOf(after), moving);
    else put(after, joined(draftAt(after), moving));
    void save(after);
  }

  function changed(draft: Draft) {
    if (!open.agentId) return;
    memory.set(keyOf(open), { ...draft, message: messageOf(open, draft) });
    typedHere = unsaved = true;
    saveSoon();
  }

  /** The id of a message that couldn't be sent and is a draft again. Text typed into an emptied box gets a new id. */
  const messageOf = (place: DraftPlace, draft: Draft) =>
    hasContent(draft) ? draftAt(place).message : undefined;

  /** The id for sending the draft. A message that couldn't be sent keeps its id for the next try. */
  const idAt = (place: DraftPlace) => draftAt(place).message ?? crypto.randomUUID();

  function saveSoon() {
    clearTimeout(timer);
    timer = setTimeout(saveNow, savePause);
  }

  async function saveNow() {
    clearTimeout(timer);
    const places = [unsaved && open, second?.unsaved && second.place];
    unsaved = false;
    delete second?.unsaved;
    await Promise.all(places.map((place) => place && save(place)));
  }

  /** Empties the text box, whose draft is being sent as the message `id`. */
  const take = (id: string): Leaving => takeFrom(open, draftAt(open), emptyDraft, id);

  function takeFrom(place: DraftPlace, sent: Draft, rest: Draft, id: string): Leaving {
    const left = leaves(place, id, sent).catch(unsafe);
    keep(place, rest);
    const isOver = () => void left.then(() => hasLeft(id)).catch(unsafe);
    return {
      delivered: isOver,
      giveBack() {
        keep(place, joined({ ...sent, message: id }, draftAt(place)));
        isOver();
      },
      isShown: () => keyOf(place) === keyOf(open),
    };
  }

  /** Shows another conversation's draft in a second text box, without attachments. There is only one such box. */
  function secondBox(place: DraftPlace, showText: (text: string) => void): SecondBox {
    const own: typeof second = (second = { place, show: showText });
    showText(draftAt(place).text);
    if (!isKnown(place)) void restore(place);
    return {
      changed(text) {
        const draft = { ...draftAt(place), text };
        memory.set(keyOf(place), { ...draft, message: messageOf(place, draft) });
        own.unsaved = true;
        saveSoon();
      },
      take(id) {
        const { text, attachments } = draftAt(place);
        return takeFrom(place, { ...emptyDraft, text }, { ...emptyDraft, attachments }, id);
      },
      leave() {
        void saveNow();
        second = undefined;
      },
    };
  }

  /** Whether there is a draft, in memory or in the store. */
  async function hasDraft(place: DraftPlace) {
    if (!isKnown(place)) await restore(place);
    return hasContent(draftAt(place));
  }

  /** Whether the agent has a new conversation with an unsent draft, either open or left by the owner. */
  const hasUnsentNewConversation = (agentId: string) =>
    begunWith.has(agentId) || (open.agentId === agentId && !open.conversationId && hasContent(draftAt(open)));

  /** The `conversationId` (see `DraftPlace`) of each of the agent's conversations that has a draft. */
  const placesWithWords = (agentId: string): string[] =>
    [...memory].flatMap(([key, draft]) => {
      const [agent = '', conversation = ''] = JSON.parse(key) as string[];
      return agent === agentId && hasContent(draft) ? [conversation] : [];
    });

  /** Adds text to a draft, whether it is open or not. */
  function add(place: DraftPlace, text: string, more: Partial<Draft> = {}) {
    if (!isKnown(place)) unread.add(keyOf(place));
    keep(place, joined(draftAt(place), { ...emptyDraft, ...more, text }));
  }

  /** Returns functions that change a draft later, even if its conversation has got a new key by then. */
  function draftOf(place = open) {
    return {
      isShown: () => keyOf(place) === keyOf(open),
      edit(change: (draft: Draft) => Partial<Draft>) {
        if (!place.conversationId) begunWith.add(place.agentId);
        keep(place, { ...draftAt(place), ...change(draftAt(place)) });
      },
    };
  }

  /**
   * True if the open conversation is a new one with an older draft: the owner has left this draft and come back to it,
   * or has found it there and added to it.
   */
  const hasBegunNew = () =>
    !open.conversationId && (begunWith.has(open.agentId) || (typedHere && hasContent(found)));

  /** Runs `move`, by which the app itself opens another conversation. What the owner has just typed moves there too. */
  function moveWithTypedText<Result>(move: () => Result): Result {
    const [before, typed] = [open, typedHere && draftAt(open)];
    if (typed) keep(open, emptyDraft);
    if (!open.conversationId) unnamed.delete(open.agentId);
    const result = move();
    Object.assign(before, open);
    if (typed) keep(open, joined(draftAt(open), typed));
    return result;
  }

  function put(place: DraftPlace, draft: Draft) {
    memory.set(keyOf(place), draft);
    if (keyOf(place) === keyOf(open)) show(draft);
    if (second && keyOf(place) === keyOf(second.place)) second.show(draft.text);
  }

  function keep(place: DraftPlace, draft: Draft) {
    put(place, draft);
    void save(place);
  }

  async function save(place: DraftPlace) {
    if (unread.has(keyOf(place))) await restore(place);
    const draft = draftAt(place);
    const stillInBox = () => hasContent(draft) && keyOf(place) === keyOf(open) && hasContent(draftAt(place));
    try {
      if (unread.has(keyOf(place))) throw new Error('the stored one could not be read');
      const { persistent } = await write(
        { agentId: place.agentId, conversationId: nameNow(place.conversationId) },
        draft,
      );
      if (persistent || saidSessionOnly || !stillInBox()) return;
      saidSessionOnly = true;
      warn('draft_session_only');
    } catch (failure) {
      console.error('A draft was not saved', failure);
      if (!stillInBox()) return;
      unsaved = true;
      warn('draft_save_failed');
    }
  }

  return {
    enter,
    renamed,
    changed,
    saveNow,
    take,
    idAt,
    secondBox,
    hasDraft,
    hasUnsentNewConversation,
    placesWithWords,
    add,
    draftOf,
    hasBegunNew,
    moveWithTypedText,
  };
}

/** Logs that a draft couldn't be stored while it is sent: if the app is killed before it arrives, its text is lost. */
const unsafe = (failure: unknown) => console.error('A message on its way was not noted', failure);

const hasContent = ({ text, attachments }: Draft) => text.trim() !== '' || attachments.length > 0;

function joined(first: Draft, second: Draft): Draft {
  const texts = new Set([first.text, second.text].filter((text) => text.trim()));
  return {
    text: [...texts].join('\n\n'),
    attachments: [...new Set([...first.attachments, ...second.attachments])],
    message: first.message ?? second.message,
  };
}
