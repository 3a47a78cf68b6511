// What a screen is to the window, and what the window is to a screen.
import type { DestinationId } from '../../commands.ts';
import type { AccountPlanSummary } from '../../../shared/records/basics.ts';
import type { OAuthAttempt } from '../../../shared/records/connection.ts';
import type { WordKey } from '../../words/lookup.ts';
import type { ScreenName } from '../names.ts';
import type { ScreenPaths } from './paths.ts';

export interface MountedScreen {
  /** Runs after the signal has fired and before the nodes go. Only for what the signal doesn't end. */
  destroy?(): void;
  /** Loads its data again. Without it the screen is built anew. */
  refresh?(): unknown;
  /** Where the owner is inside it, in a few words for an agent. */
  placeOf?(): string | Promise<string>;
}

/** All that a screen may ask of the window around it. The window hands it over in `screen-window.ts`. */
export interface ScreenWindow {
  /** The calling screen leaves. The other one finds `argument` in its context. */
  openScreen(name: ScreenName, argument?: unknown): Promise<void>;
  /** The calling screen is built from the start, with this argument. */
  buildAnew(argument?: unknown): Promise<void>;
  /** For a path of the platform's website, such as "/billing": opens the screen that shows it, else the platform's page. */
  openPath(path: string): Promise<void>;
  /** The calling screen leaves, and the chat has the window to itself. */
  backToChat(): void;
  /** Nothing while nobody offers the destination; its button is left out then. */
  wayTo(id: DestinationId): (() => unknown) | undefined;
  /** The id of the agent in the chat, opened if none is. Empty when the owner has no agent. */
  ensureChatAgent(): Promise<string>;
  /** Opens the agent's latest conversation, or the one named; the calling screen leaves. */
  selectAgent(agentId: string, conversationId?: string): Promise<void>;
  signIns: OutsideSignIns;
  /** What stands in the composer. */
  boxDraft(): { text: string };
  /** Puts a text into the composer as if it were typed. Nothing is sent. */
  editBox(change: { text: string }): void;
  /** A gray continuation behind the text of any box. */
  attachComposerGhost(box: HTMLTextAreaElement, options: GhostOptions): GhostHandle | undefined;
  previewPane: PreviewPane;
  /** Reads the plan for the sidebar's card again, after it may have changed. It never fails. */
  paintPlan(): Promise<void>;
  /** The sidebar's card shows the plan that the calling screen has just read. */
  showPlan(summary: AccountPlanSummary): void;
  /** The id of a plan in words, for one that has no label. */
  planLabel(plan: string): string;
  /** Once the platform has taken the owner's new name. */
  renameOwner(name: string): void;
  /** After the calling screen has made a business. */
  rereadBusinesses(): Promise<void>;
  /** Leads to the sign-in, for a session that the owner has just ended. */
  signInAgain(): void;
}

export interface GhostOptions {
  agentId(): string;
  /** The last turns, oldest first. */
  recent(): { role: string; content: string }[];
  lang(): string;
  surface: '' | 'core';
  wrapClass?: string;
  signal: AbortSignal;
  afterAccept?(): void;
}

export interface GhostHandle {
  clear(): void;
  /** With an empty box after an answer, guesses the owner's next message. */
  askNext(): void;
}

/** Pages and documents in the place of an element. */
export interface PreviewPane {
  /** True once the page can be seen over the element; false when it fails or is wanted elsewhere first. */
  attach(element: HTMLElement, url: string): Promise<boolean>;
  /** Takes the page away, from wherever it is. */
  detach(element?: HTMLElement): void;
  docView(url: string, options?: { title?: string; small?: boolean }): HTMLElement;
  openFile(url: string, title?: string): Promise<boolean>;
  loader(): HTMLElement;
}

/** The sign-ins at other services that the main process follows. `qv2.connectOauth` starts one. */
export interface OutsideSignIns {
  /**
   * Hears how the attempt ends: `run` when it has connected an account, else `otherwise`. The last caller is the only one
   * heard, and also after its screen has left, so that it asks its signal first.
   */
  whenConnected(
    attemptId: string,
    run: (attempt: OAuthAttempt) => void,
    otherwise?: (attempt: OAuthAttempt) => void,
  ): void;
  checkSignIn(attemptId: string): Promise<void>;
  cancelSignIn(attemptId: string): Promise<void>;
  /** Where it stands, or how it ended, in a sentence. */
  signInWords(attempt: OAuthAttempt, service: string): string;
}

/** For whom, and with what, a screen is mounted. */
export interface ScreenOpening {
  name: ScreenName;
  /** As the owner knows it. */
  title: WordKey;
  owner: string;
  business: string;
  /** What its opener passed. A screen that is built anew, for a language or a business, gets none. */
  argument: unknown;
  /** From its row in the registry, for a screen that has places of its own. */
  paths?: ScreenPaths;
  /** The platform's public origin, for addresses that are shown or handed out. */
  webBase: string;
  window: ScreenWindow;
}
