// The open chat of a notebook: what was said, and how a question gets its answer.
import { cut } from '../../../../shared/cut.ts';
import { errorText } from '../../host/index.ts';
import type { Brain } from '../brain.ts';
import type { OpenNotebook } from '../notebook/open-notebook.ts';
import { isReady } from '../notebook/source-facts.ts';
import type { Answer, Chat, Reference } from '../routes/index.ts';
import { t } from '../words.ts';

const FIRST_POLL_MS = 1200;
const POLL_MS = 2500;
const MOST_POLLS = 720;

export interface ChatMessage {
  isQuestion: boolean;
  state: 'done' | 'pending' | 'failed';
  /** The message's text. While an answer is pending, it tells the progress; after a failure, the reason. */
  text: string;
  references: Reference[];
}

export const LENGTHS = ['brief', 'standard', 'detailed', 'long'] as const;
export const EFFORTS = ['quick', 'balanced', 'deep', 'exhaustive'] as const;

/** The chosen options apply to all notebooks until the screen is left. */
const chosenOptions = new WeakMap<Brain, { answer_length: string; search_effort: string }>();

export type Conversation = ReturnType<typeof conversation>;

export function conversation(brain: Brain, book: OpenNotebook) {
  const { routes } = brain;
  const options = chosenOptions.get(brain) ?? { answer_length: 'standard', search_effort: 'balanced' };
  chosenOptions.set(brain, options);
  const listeners = new Set<() => void>();
  const tell = () => listeners.forEach((hear) => hear());

  /**
   * Maps the messages of a new chat to the chat's id, which the platform gives when the first question is asked. A
   * second question in quick succession waits for the same id.
   */
  const beginnings = new WeakMap<ChatMessage[], Promise<string>>();

  function chatOf(said: ChatMessage[], question: string) {
    const begun = beginnings.get(said) ?? routes.beginChat(book.id, cut(question, 80));
    beginnings.set(said, begun);
    begun.catch(() => beginnings.delete(said));
    return begun;
  }

  /** The messages of chats that still wait for an answer, by chat id. The platform may not list the questions yet. */
  const waiting = new Map<string, ChatMessage[]>();

  const state = {
    said: [] as ChatMessage[],
    /** The id of the open chat; empty before its first question. */
    chat: '',
    chats: [] as Chat[],
    /** The ids of the sources that questions use; undefined for all that are ready. */
    sources: undefined as string[] | undefined,
  };

  const beginChats = book.life.newest();
  async function loadChats() {
    const isWanted = beginChats();
    const chats = await routes.listChats(book.id);
    if (!isWanted()) return;
    state.chats = chats;
    tell();
  }

  const begin = book.life.newest();

  async function readTalk(id: string) {
    const messages = await routes.readChat(book.id, id);
    return messages.map(({ role, content, references }): ChatMessage => ({
      isQuestion: role === 'user',
      state: 'done',
      text: content,
      references,
    }));
  }

  /** Returns false if the owner has opened or begun another chat meanwhile. */
  async function openChat(id: string): Promise<boolean> {
    const isWanted = begin();
    const said = waiting.get(id) ?? (await readTalk(id));
    if (!isWanted()) return false;
    Object.assign(state, { chat: id, said });
    tell();
    return true;
  }

  function beginNew() {
    begin(); // a chat that is still being opened isn't shown any more
    state.chat = '';
    state.said = [];
    tell();
  }

  /** Returns whether the question has reached the platform, without waiting for its answer. */
  const ask = (query: string) =>
    new Promise<boolean>((resolve) => {
      void follow(query, () => resolve(true)).then(() => resolve(false));
    });

  async function follow(query: string, hasArrived: () => void) {
    begin();
    const history = historyOf(state.said);
    const answer: ChatMessage = { isQuestion: false, state: 'pending', text: '', references: [] };
    const said = state.said;
    said.push({ isQuestion: true, state: 'done', text: query, references: [] }, answer);
    tell();
    const isShown = () => state.said === said && !book.signal.aborted;
    const source_ids = state.sources ?? book.data.sources.filter(isReady).map(({ id }) => id);
    let chat = state.chat;
    try {
      chat ||= await chatOf(said, query);
      waiting.set(chat, said);
      if (isShown()) state.chat ||= chat;
      const sent = { chat_session_id: chat, ...options, conversation_history: history };
      const first = await routes.ask(book.id, { query, chat_session_id: chat, source_ids, options: sent });
      hasArrived();
      const { text, references, chat: named } = first.job ? await later(first.job, answer) : first;
      Object.assign(answer, { state: 'done', text, references });
      if (isShown() && named) state.chat = named;
    } catch (failure) {
      Object.assign(answer, { state: 'failed', text: errorText(failure, t('answer_failed')) });
    }
    if (!said.some(({ state }) => state === 'pending')) waiting.delete(chat);
    tell();
    void loadChats().catch(() => {}); // if this fails, the known list stays
  }

  /** Polls the job of a thorough search until it ends. */
  async function later(job: string, answer: ChatMessage): Promise<Answer> {
    let pause = FIRST_POLL_MS;
    for (let poll = 0; poll < MOST_POLLS; poll++) {
      await book.life.pause(pause);
      const { status, result, error, progress } = await routes.readJob(book.id, job);
      if (status === 'completed') return result;
      if (status === 'failed') throw new Error(error || t('answer_failed'));
      const percent = progress.percent === undefined ? '' : `${Math.round(progress.percent)}%`;
      answer.text = [progress.message, percent].filter(Boolean).join(' · ');
      tell();
      pause = POLL_MS;
    }
    throw new Error(t('answer_never_came'));
  }

  async function start() {
    const isWanted = begin();
    await loadChats();
    const [newest] = state.chats;
    if (newest && isWanted()) await openChat(newest.id); // unless the owner has begun a new chat or opened another
  }
  void start().catch(() => {}); // if this fails, the list of chats is missing, but questions can be asked

  return {
    state,
    options,
    ask,
    beginNew,
    openChat,
    changed: tell,
    /** `hear` is called after each change, until the notebook is closed. */
    onChange: (hear: () => void) => void listeners.add(hear),
  };
}

const MOST_MESSAGES = 16;
const LONGEST_MESSAGE = 1800;
const LONGEST_HISTORY = 12_000;

/** The latest messages, as many as may accompany a question. */
export function historyOf(said: readonly ChatMessage[]) {
  const history: { role: string; content: string }[] = [];
  let length = 0;
  const whole = said.filter(({ state, text }) => state === 'done' && text).slice(-MOST_MESSAGES);
  for (const { isQuestion, text } of whole.toReversed()) {
    const content = cut(text, LONGEST_MESSAGE);
    length += content.length;
    if (length > LONGEST_HISTORY) break;
    history.unshift({ role: isQuestion ? 'user' : 'assistant', content });
  }
  return history;
}
