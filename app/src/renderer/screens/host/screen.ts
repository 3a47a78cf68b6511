// What the window uses of a screen, and what a screen uses of the window.
import type { DestinationId } from '../../commands.ts';
import type { AccountPlanSummary } from '../../../shared/records/basics.ts';
import type { OAuthAttempt } from '../../../shared/records/connection.ts';
import type { WordKey } from '../../words/lookup.ts';
import type { ScreenName } from '../names.ts';
import type { ScreenPaths } from './paths.ts';

export interface MountedScreen {
  /** Ends what the signal of the screen's context doesn't end. Runs after that signal, before the nodes are removed. */
  destroy?(): void;
  /** Loads the screen's data again. A screen without `refresh` is built anew when the owner presses "Refresh". */
  refresh?(): unknown;
  /** Tells an agent in a few words where in the screen the owner is. */
  placeOf?(): string | Promise<string>;
}

/** All that a screen may ask of the window around it. Implemented in `screen-window.ts`. */
export interface ScreenWindow {
  /** Leaves this screen and opens another screen, which finds `argument` in its context. */
  openScreen(name: ScreenName, argument?: unknown): Promise<void>;
  /** Builds this screen from the start, with this argument. */
  buildAnew(argument?: unknown): Promise<void>;
  /**
   * Opens a path of the platform's website, such as "/billing": in the screen that shows it, or else as a web page in a
   * window that is signed in there.
   */
  openPath(path: string): Promise<void>;
  /** Leaves this screen and gives the whole window to the chat. */
  backToChat(): void;
  /** Returns the function behind one of the window's commands, such as "Credits". Undefined if it isn't offered. */
  wayTo(id: DestinationId): (() => unknown) | undefined;
  /** Returns the id of the agent in the chat, or opens an agent there first. Empty if the owner has no agent. */
  ensureChatAgent(): Promise<string>;
  /** Leaves this screen and opens the agent's latest conversation, or the one with the given id. */
  selectAgent(agentId: string, conversationId?: string): Promise<void>;
  signIns: OutsideSignIns;
  /** The text in the composer. */
  boxDraft(): { text: string };
  /** Puts a text into the composer as if it were typed. Nothing is sent. */
  editBox(change: { text: string }): void;
  /** Suggests in gray, after the text of any box, how the text could go on. */
  attachComposerGhost(box: HTMLTextAreaElement, options: GhostOptions): GhostHandle | undefined;
  previewPane: PreviewPane;
  /** Call this after a change of the owner's subscription: updates the plan in the sidebar. Never rejects. */
  paintPlan(): Promise<void>;
  /** Like `paintPlan`, but shows a plan that this screen has just read, without reading it again. */
  showPlan(summary: AccountPlanSummary): void;
  /** Turns a plan's id into words, for a plan without a label. */
  planLabel(plan: string): string;
  /** Call this once the platform has taken the owner's new name. */
  renameOwner(name: string): void;
  /** Call this after this screen has created a business. */
  rereadBusinesses(): Promise<void>;
  /** Shows the sign-in over the window. For when the app's sign-in has ended, such as by a change of the password. */
  signInAgain(): void;
}

interface GhostOptions {
  agentId(): string;
  /** The last messages between the owner and this agent, oldest first. The suggestions are based on them. */
  recent(): { role: string; content: string }[];
  lang(): string;
  surface: '' | 'core';
  wrapClass?: string;
  signal: AbortSignal;
  afterAccept?(): void;
}

export interface GhostHandle {
  /** Call this after an agent has answered: suggests the owner's next message, if the box is empty. */
  askNext(): void;
}

/** Shows web pages and documents in the place of an element. */
interface PreviewPane {
  /** Resolves to true once the page is visible over the element; to false if it failed, or was closed or replaced. */
  attach(element: HTMLElement, url: string): Promise<boolean>;
  /** Hides the page. With an element, only if the page is shown over that element. */
  detach(element?: HTMLElement): void;
  docView(url: string, options?: { title?: string; small?: boolean }): HTMLElement;
  openFile(url: string, title?: string): Promise<boolean>;
  loader(): HTMLElement;
}

/** Sign-ins at other services, which the main process follows. `qv2.connectOauth` starts one. */
interface OutsideSignIns {
  /**
   * Calls `run` when the attempt has connected an account, or `otherwise` when it has ended without one. A later call
   * for the same attempt replaces this one. The screen may have been left by then, so check its `signal` first.
   */
  whenConnected(
    attemptId: string,
    run: (attempt: OAuthAttempt) => void,
    otherwise?: (attempt: OAuthAttempt) => void,
  ): void;
  checkSignIn(attemptId: string): Promise<void>;
  cancelSignIn(attemptId: string): Promise<void>;
  /** The state or the result of an attempt, in a sentence. */
  signInWords(attempt: OAuthAttempt, service: string): string;
}

/** What a screen is mounted with. */
export interface ScreenOpening {
  name: ScreenName;
  title: WordKey;
  owner: string;
  business: string;
  /** What `openScreen` or `buildAnew` has passed. Undefined after a rebuild for another language or business. */
  argument: unknown;
  /** The paths of the platform's website that this screen shows. */
  paths?: ScreenPaths;
  /** The platform's public origin, for addresses that the owner sees or passes on. */
  webBase: string;
  window: ScreenWindow;
}
