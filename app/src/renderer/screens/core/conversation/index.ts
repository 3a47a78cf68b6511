// Sends the owner's words to the agent manager and shows the answers.
import { noAnswerIn } from '../../../../shared/no-answer.ts';
import { storeChoice, storedChoice } from '../../../shared/stored-choices.ts';
import { errorText, readFailure, type ScreenContext } from '../../host/index.ts';
import type { Approvals } from '../approvals.ts';
import type { CoreNews } from '../news.ts';
import type { Calls, Manager, Message } from '../routes.ts';
import type { Team } from '../team.ts';
import { asSent, keepLines, plain } from '../text.ts';
import type { Voice } from '../voice/voice.ts';
import { t } from '../words.ts';
import { CLOCKS_APART_MS, runFollower, type FollowOptions } from './follow-run.ts';
import { openingQuestions } from './opening-questions.ts';
import { openPlans, type Plans } from './plan.ts';
import type { Thread } from './thread.ts';

const CONVERSATION_KEY = 'core.conversation:';

interface SendOptions {
  /** Shown in the log instead of the sent words. For recorded speech, this is what was heard. */
  shown?: string;
  /** Whether the owner said the request in a live voice conversation. */
  isLive?: boolean;
  /** Whether the log already shows the owner's words. */
  isShown?: boolean;
}

/** The work on the owner's request. */
interface Work {
  runs(): ReadonlySet<string>;
  since(): number;
  begin(run: string, since: number): void;
  join(run: string): void;
  restore(runs: string[], since: number): void;
  poll(): void;
  onEachPoll(read: () => Promise<unknown>): void;
  end(): void;
}

interface Parts {
  ctx: ScreenContext;
  calls: Calls;
  thread: Thread;
  team: Team;
  approvals: Approvals;
  voice: Voice;
  work: Work;
  manager: { now(): Manager | undefined; found: Promise<Manager | undefined> };
}

export type Conversation = ReturnType<typeof openConversation>;

/** The conversation with the agent manager, which hands work on to the other agents. */
export function openConversation(parts: Parts, news: CoreNews) {
  const { ctx, calls, thread, voice, work, manager } = parts;
  const key = CONVERSATION_KEY + ctx.business;
  /** The open conversation. Each opening makes a new object, so that what the platform sends too late is dropped. */
  let current = { id: storedChoice(key) ?? '' };
  /** While a new conversation is being made, the next message waits for its id. */
  let beginning: Promise<unknown> | undefined;
  let reading: object | undefined;
  const said = new Set<string>();

  const plans: Plans = openPlans(news.changed.tell);
  const questions = openingQuestions(thread.questions, {
    say: sayAnswers,
    shown: thread.toEnd,
    copyOf: ctx.copyOf,
  });
  const follower = runFollower(
    { ...parts, plans, manager: manager.now, conversation: () => current.id },
    {
      handedOut: () => void ctx.later(300, work.poll),
      questions: questions.show,
      systemNamed: news.systemNamed.tell,
    },
  );

  function remember(id: string) {
    current.id = id;
    storeChoice(key, id || null);
  }

  /** Sends the owner's words, if there are any. Resolves to false if that failed or no answer came. */
  async function send(words: string, options: SendOptions = {}): Promise<boolean> {
    const message = asSent(words);
    if (!message) return true;
    const { isLive = false, isShown = false, shown = message } = options;
    if (voice.isReady() && !isLive) {
      if (!isShown) thread.add('you', message, { full: message });
      voice.tell({ type: 'text', text: message });
      return true;
    }

    const own = current;
    const bringBack = questions.putAside();
    const since = Date.now();
    thread.requestLeft(since);
    if (!isLive) {
      voice.quiet();
      follower.holdBack();
      thread.say('');
      if (!isShown) thread.add('you', shown, { full: shown });
      thread.setMode('thinking');
    }
    const planned = plans.now();
    plans.begin();
    try {
      const { receipt, run } = await start(message, own);
      if (own !== current) return true;
      const line = plain(receipt);
      if (line && !isLive) thread.say(line, true);
      if (line) plans.change({ text: line });
      if (run) {
        work.begin(run, since);
        void follower.follow(run, since, { isLive });
      } else if (!voice.isLive()) {
        follower.leave();
        thread.setMode('idle');
      }
      return true;
    } catch (failure) {
      if (own !== current) {
        ctx.toastFailure(failure); // the owner has opened another conversation meanwhile
        return false;
      }
      const { status, code } = readFailure(failure);
      plans.drop();
      const goesOn = !isLive && follower.resume(); // if an earlier request is still in work, its progress shows again
      if (goesOn && planned) {
        plans.begin();
        plans.change(planned);
      }
      const general = status ? `${t('error')} (${status})` : t('error');
      const isLost = noAnswerIn({ code }) !== undefined;
      thread.add('error', isLost ? errorText(failure) : general);
      thread.setMode(goesOn ? 'thinking' : isLost ? 'idle' : 'error'); // the mode 'error' shows "Try again"
      bringBack();
      return false;
    }
  }

  async function start(message: string, own: typeof current) {
    while (!own.id && beginning) await beginning.catch(() => {});
    const started = startIn(message, own);
    if (!own.id) {
      const settled = (beginning = started
        .catch(() => {})
        .then(() => void (beginning === settled && (beginning = undefined))));
    }
    return started;
  }

  async function startIn(message: string, own: typeof current) {
    const { id } = manager.now() ?? (await manager.found) ?? {};
    if (!id) throw new Error('no manager');
    const asked = own.id;
    const started = await calls.startChat(id, message, asked).catch((failure: unknown) => {
      // 404 means that the conversation belonged to an earlier manager: then a new conversation begins
      if (!asked || readFailure(failure).status !== 404) throw failure;
      if (own === current && own.id === asked) remember('');
      return calls.startChat(id, message, '');
    });
    if (started.conversation && own === current) remember(started.conversation);
    return started;
  }

  function sayAnswers(text: string) {
    if (!voice.isReady()) return send(text);
    thread.add('you', text, { full: text });
    return send(text, { isLive: true });
  }

  /** Reads the conversation again, and adds the manager's new answers, whichever run wrote them. */
  async function sync() {
    const own = current;
    const agent = manager.now()?.id;
    if (!agent || !own.id || reading || voice.isReady()) return;
    const read = (reading = {});
    const wasEmpty = !thread.rows().length;
    try {
      const messages = await calls.messages(agent, own.id, 30);
      if (own !== current) return;
      const rows = messages.filter(
        ({ role, isNote, content }) =>
          (role === 'assistant' || (wasEmpty && role === 'user')) && !isNote && plain(content),
      );
      if (!wasEmpty) addNew(rows);
      else if (!thread.rows().length) showHistory(rows);
    } catch (failure) {
      if (own === current && readFailure(failure).status === 404) goTo('');
    } finally {
      if (reading === read) reading = undefined;
    }
  }

  function showHistory(rows: Message[]) {
    for (const { id } of rows) said.add(id);
    thread.begin(
      rows.map(({ id, role, content, at }) => ({
        kind: role === 'user' ? 'you' : 'answer',
        full: role === 'user' ? content.trim() : keepLines(content),
        at,
        message: id,
      })),
    );
    if (rows.length) void askAgain();
  }

  function addNew(rows: Message[]) {
    const isWorkOn = work.runs().size > 0;
    const oldest = work.since() - CLOCKS_APART_MS;
    // once the owner has approved something or an agent has reported, the manager goes on with the request in a new run
    if (isWorkOn) for (const { run, at } of rows) if (run && at >= oldest) work.join(run);
    for (const { id, at, content } of rows) {
      if (said.has(id)) continue;
      said.add(id);
      if (isWorkOn && at < oldest) continue;
      const line = plain(content);
      const { text, isPassing } = thread.saying();
      thread.add('answer', content, { message: id });
      // `add` has emptied the bubble in progress, but its text belongs to a newer request: put it back
      if (thread.isBusy() && text && plain(text) !== line) thread.say(text, isPassing);
    }
  }

  async function askAgain() {
    const own = current;
    const requestAt = thread.requestAt();
    const opening = await calls.openingQuestions(own.id).catch(() => []);
    // don't show the questions if the owner has sent another message meanwhile: it counts as the answer
    if (own !== current || thread.requestAt() !== requestAt) return;
    if (opening.length && !questions.isOpen() && !plans.now()) questions.show(opening);
  }

  /** Opens another conversation, or a new one if `id` is empty. Agents at work for the current one go on. */
  function goTo(id: string) {
    current = { id: '' };
    remember(id);
    beginning = reading = undefined;
    follower.leave();
    said.clear();
    questions.show([]);
    plans.drop();
    thread.clear();
    if (!voice.isLive() && manager.now()) thread.setMode('idle');
    news.left.tell();
    work.end();
  }

  async function reopen(id: string) {
    goTo(id);
    const own = current;
    const agent = manager.now()?.id ?? '';
    thread.setOpening(true);
    try {
      const messages = await calls.messages(agent, id, 100);
      if (own !== current) return;
      await sync();
      if (own !== current) return;
      const runs = [...new Set(messages.map(({ run }) => run).filter(Boolean))];
      if (runs.length && !work.runs().size) work.restore(runs, Math.min(...messages.map(({ at }) => at)));
    } catch (failure) {
      if (own === current) ctx.toastFailure(failure);
    } finally {
      if (own === current) thread.setOpening(false);
    }
  }

  work.onEachPoll(sync);
  return {
    id: () => current.id,
    plans,
    send,
    sync,
    goTo,
    reopen,
    follow: (run: string, options: FollowOptions) => follower.follow(run, Date.now(), options),
  };
}
