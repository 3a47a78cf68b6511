// What the app needs of the computer's desktop. State is read at once; actions return at once and run in the order
// in which they were called.
import type { SecretStorage } from '../foundation/secret-storage.ts';
import type { WantedFiles } from '../shared/chooser.ts';
import type { OwnPage } from '../shared/own-origin.ts';
import type { KeyPress } from '../shared/shortcut-keys.ts';
import type { Session } from './browser/pipe.ts';

export type Stop = () => void;

export interface Shell {
  readonly app: ShellApp;
  readonly channels: ShellChannels;
  readonly secrets: SecretStorage;
  readonly desktop: Desktop;
  openWindow(options: WindowOptions): ShellWindow;
  /** The browser's own lists of visits and downloads go when the app ends, or else with its next start. */
  forgetHistory(): void;
  /** Storage, cookies and permissions shared by all pages of one name. `ownPartition` holds the app's own pages. */
  partition(name: string): Partition;
  /** Scales and encodes a picture of any kind that a browser shows; rejects when the bytes are none. */
  fitPicture(bytes: Uint8Array, form: PictureForm): Promise<Picture>;
  /** Lays pictures of one width below each other, each with its top at `y`. What is cut off lies beyond `height`. */
  joinPictures(
    parts: { bytes: Uint8Array; y: number }[],
    height: number,
    form: PictureForm,
  ): Promise<Picture>;
  /**
   * Lends a page that nobody sees or hears, in an empty partition of its own; page and partition are gone when `use` is
   * done. It gets no permission, saves no download and opens no window. Rejects when the signal fires or the page crashes.
   */
  withHiddenPage<Result>(
    options: HiddenPageOptions,
    use: (page: HiddenPage) => Promise<Result>,
  ): Promise<Result>;
  /** The program that gives the owner's own keyboard and mouse their input. None on a desktop that lets no program do so. */
  inputHelper(): InputHelper | null;
  /**
   * `input` has the helper use the keyboard and mouse for an agent. Until it resolves, no choice in the tray, in a notice or
   * by a shortcut counts. It rejects while a dialog of the system waits for the owner, and `stop` is called when one comes.
   */
  giveAgentsInput<Result>(input: () => Promise<Result>, stop: () => void): Promise<Result>;
  /** The process to which the system counts the app's windows. */
  windowProcess(): Promise<number>;
}

/**
 * It reads a JSON request a line and answers each with a JSON line. Its last argument is `windowProcess`, whose windows get
 * none of its input.
 */
export interface InputHelper {
  program: string;
  args: string[];
}

export const ownPartition = 'persist:app';

export type Folder =
  'profile' | 'home' | 'documents' | 'downloads' | 'pictures' | 'videos' | 'temp' | 'assets';

export interface ShellApp {
  /** The browser's version, empty until the shell is ready. */
  readonly version: string;
  readonly locale: string;
  folder(name: Folder): string;
  /** Only before `claimInstance`. */
  moveProfile(folder: string): void;
  /** False when this profile's app runs already; that one has then been told of this launch. */
  claimInstance(): Promise<boolean>;
  /** Resolves when windows can be opened. */
  ready(): Promise<void>;
  quit(): void;
  exit(code: number): void;
  /** Starts the app anew once this process has ended. */
  relaunch(args: string[]): void;
  on<Name extends keyof AppEvents>(name: Name, listener: (...values: AppEvents[Name]) => void): Stop;
}

export interface Cancellable {
  cancel(): void;
}

export interface AppEvents {
  'second-launch': [args: string[]];
  /** The system ends the app. Whoever cancels it or the next one calls `quit` soon. */
  'end-signal': [event: Cancellable];
  'before-quit': [event: Cancellable];
  'will-quit': [];
  suspend: [];
  resume: [];
  unlock: [];
  /** Ctrl with "+", "-", "0" or the wheel, in any page of any window. The page itself never gets these keys. */
  'zoom-wish': [step: ZoomStep];
  /** One of `windowKeys`, in any page but an own one. That page never gets them. */
  shortcut: [press: KeyPress, page: ShellPage];
  /** Follows each of them once that page has lost the focus: what was pressed there meanwhile. */
  'late-keys': [presses: KeyPress[]];
  'process-gone': [gone: { type: string; reason: string; exitCode: number | null; address: string }];
}

export type ZoomStep = 'in' | 'out' | 'reset';

export interface Sender {
  readonly page: ShellPage;
  readonly isMainFrame: boolean;
  readonly address: string;
  /** For which it asks, when it isn't the open one. */
  readonly business?: string;
  /** The one opening of a screen that asks. */
  readonly visit?: string;
}

/** What a channel carries: copied plain data, byte buffers included. */
export interface ShellChannels {
  answer(channel: string, handler: (sender: Sender, ...values: unknown[]) => unknown): void;
  receive(channel: string, listener: (sender: Sender, ...values: unknown[]) => void): void;
}

export interface Bounds {
  x: number;
  y: number;
  width: number;
  height: number;
}

export interface WindowOptions {
  title: string;
  width: number;
  height: number;
  minWidth?: number;
  minHeight?: number;
  /** A panel has no frame and no taskbar button and stays above other windows. */
  kind?: 'normal' | 'panel';
  /** Windows open hidden. One that is filled with another page than an own one wears that page's title. */
  page: OwnPage | ViewOptions;
  /** It wears the host of its page before `title`, and nothing that the page says. */
  namesHost?: boolean;
  /** It stays above this one, and is closed with it. */
  parent?: ShellWindow;
}

/** A page that is not one of the app's own. It opens no window, saves no download and gets nothing that isn't named here. */
export interface ViewOptions {
  /** For good. "persist:name" is kept on disk, any other name lives in memory. */
  partition: string;
  /** A CSS colour behind the page; white when left out. */
  background?: string;
  /** Added to each of its documents. */
  style?: string;
  muted?: boolean;
  /** What is copied there can be pasted there alone, and the owner's clipboard is neither read nor written. */
  ownClipboard?: boolean;
  /** An agent drives it while the owner works elsewhere: no full screen, no chooser and no other dialog takes the keyboard. */
  besideOwner?: boolean;
  /** The one origin that gets camera and microphone when it asks. */
  mediaFor?: string;
  /**
   * For a page that the app serves itself: it may ask `origin`, and its top document there may send and hear messages.
   * `script` is a file of the built app; it runs first in every document and takes the raw function away (`shared/wire.ts`).
   */
  bridge?: { origin: string; script: string };
  /**
   * The view can be sealed. `script` is a file of the built app that the window's page runs. It defines
   * `judgeRequest(rule, request)`, which answers at once: with what is to be told of a refusal, or nothing. From its first
   * document on such a view has no service or shared worker and none of the roads on which nobody could judge it.
   */
  barrier?: { script: string };
}

/** In the window's pixels, counted from the left. */
export interface ViewPlace extends Bounds {
  radius?: number;
}

/** A page laid over a part of a window. It starts hidden. F6 moves the focus between the window's page and the top one. */
export interface ShellView extends ShellPage {
  /** Where it is in sight; null while it isn't. */
  readonly place: ViewPlace | null;
  /** A view that was out of sight comes to lie above all others. */
  show(place: ViewPlace): void;
  /** The page rests. Its focus goes back to the window's page. */
  hide(): void;
  /** Out of sight and out of reach, but drawn in this size: it can load as if it were seen, and be pictured. */
  drawUnseen(size: { width: number; height: number }): void;
  remove(): void;
}

export interface ShellWindow {
  readonly page: ShellPage;
  addView(options: ViewOptions): ShellView;
  isVisible(): boolean;
  isFocused(): boolean;
  isMinimised(): boolean;
  /** Asks the browser, which also knows of the window's own button. */
  isMinimisedByNow(): Promise<boolean>;
  isDestroyed(): boolean;
  bounds(): Bounds;
  show(options?: { focus?: boolean }): void;
  hide(): void;
  minimise(): void;
  maximise(): void;
  centre(): void;
  setBounds(bounds: Partial<Bounds>): void;
  /** Asks for attention without taking the focus. */
  flash(): void;
  /** While this window is in sight, the computer doesn't go to sleep by itself. */
  keepAwake(awake: boolean): void;
  /** As the close button does: may be cancelled. */
  close(): void;
  destroy(): void;
  on<Name extends keyof WindowEvents>(name: Name, listener: (...values: WindowEvents[Name]) => void): Stop;
}

export interface WindowEvents {
  shown: [];
  hidden: [];
  focused: [];
  blurred: [];
  placed: [bounds: Bounds];
  closing: [event: Cancellable];
  /** The process that drew the window itself has ended. It is closed next, with its page. */
  gone: [reason: string, exitCode: number];
  closed: [];
}

/** What a sealed view may still send. */
export interface Seal {
  /** Plain data for the barrier's script. */
  rule: unknown;
  /** Whatever goes to this origin is judged once more on its way out of the browser, workers included. */
  origin: string;
  mayLeave(request: LeavingRequest): boolean;
}

export interface LeavingRequest {
  method: string;
  url: string;
  headers: Record<string, string>;
  postData?: string;
  hasPostData?: boolean;
  resourceType: string;
}

/** A DevTools session apart from the shell's own: what is switched off here stays on there. */
export interface Inspector {
  send: Session['send'];
  on(listener: (event: string, values: unknown) => void): Stop;
  /** Told also when the page is gone, and when another tool has cut the session. */
  onEnd(listener: () => void): Stop;
  end(): Promise<void>;
}

export interface PageGuard {
  /** Asked for every address the page itself wants to go to, redirects included. A refusal is no failure: the page stays. */
  mayNavigate(address: string, method: string, isRedirect: boolean): boolean;
  /** The page wants a new window; none is ever made. */
  wantsWindow(address: string): void;
}

export interface ShellPage {
  /** Where the page is now; empty before its first document. */
  readonly address: string;
  readonly title: string;
  readonly isLoading: boolean;
  /** Never rejects, has no time limit, and nobody needs to wait for it. `from` is the page whose link leads there. */
  load(address: string, from?: string): Promise<LoadOutcome>;
  reload(): void;
  /** Ends whatever is loading; `load` then answers "ERR_ABORTED". */
  stopLoading(): void;
  /** Back or forward to an entry that the event "history" has named. */
  returnTo(entry: number): void;
  /** Of this page alone, and of all it loads later. 1 is the normal size. */
  setZoom(factor: number): void;
  /** In the page's partition. */
  setCookie(origin: string, cookie: Cookie): Promise<void>;
  /** Of all pages in its window, this one gets the keys. The window itself may be out of focus. */
  focus(): void;
  /** Reaches the page's bridge; dropped when no own page stands there. Messages of one channel keep their order. */
  send(channel: string, ...values: unknown[]): void;
  /**
   * In a foreign page it sees the document, but nothing that the page's own scripts have defined or changed. There only
   * `asGesture` counts as an act of the owner, which may open a window or play sound.
   */
  run(script: string, options?: { asGesture?: boolean }): Promise<unknown>;
  /** Resolves once the page has taken it. */
  input(event: PageInput): Promise<void>;
  /**
   * None comes while the page is hidden or its window minimised. The browser draws at most 1.3 times the window's size:
   * of a larger view, ask for a picture that is no larger than that.
   */
  picture(form?: PictureForm): Promise<Buffer>;
  guard(guard: PageGuard): void;
  /**
   * Only for a page with a barrier, and for good: once this resolves, nothing leaves that the rule refuses, however the page
   * ends. A second call brings another rule. Documents of before lose nothing that they had opened: replace them next.
   */
  seal(seal: Seal): Promise<void>;
  inspect(): Promise<Inspector>;
  /** Reads an address from here, with the page's cookies. A redirect fails it. */
  fetch(address: string, options?: { signal?: AbortSignal }): Promise<Response>;
  on<Name extends keyof PageEvents>(name: Name, listener: (...values: PageEvents[Name]) => void): Stop;
}

export type PageInput =
  /** A character, "F5", or a name such as "Return", "Up" or "PageDown". */
  | { type: 'key'; key: string; modifiers?: ('Alt' | 'Control' | 'Meta' | 'Shift')[] }
  /** Typed, a key for each character. */
  | { type: 'text'; text: string }
  | { type: 'click'; x: number; y: number; button?: 'left' | 'right'; count?: 1 | 2 }
  /** In pixels; upwards when negative. */
  | { type: 'wheel'; x: number; y: number; down: number };

export interface PageEvents {
  /** A new document has replaced the one before. */
  loading: [address: string];
  'document-ready': [];
  loaded: [];
  /** In place of the two before. `reason` is the browser's code, such as "ERR_CONNECTION_REFUSED". */
  failed: [failure: { address: string; reason: string }];
  /** Its address, its title or whether it is loading. */
  changed: [];
  /** After each move of a foreign page, also within one document. */
  history: [history: PageHistory];
  /** The page wanted to save this file. Nothing was saved. */
  download: [file: { address: string; name: string }];
  'console-error': [message: string];
  /** What `judgeRequest` told of a request that it refused. */
  refused: [refusal: unknown];
  /** A worker of the page, or a frame in a process of its own, whose requests and scripts its session doesn't tell. */
  'lives-beside': [];
  /** Its process has ended; `reload` gives it a new one. */
  gone: [reason: string, exitCode: number];
  closed: [];
}

export interface PageHistory {
  address: string;
  /** The entry at which the page stands. */
  current: number;
  /** Those it can return to, and the current one. */
  entries: number[];
}

/** One that is no film only reads: nothing but GET and HEAD leaves it, and no socket opens. */
export interface HiddenPageOptions {
  width: number;
  height: number;
  signal?: AbortSignal;
  /** Asked for each request of the page and its frames, redirects included; not for sockets and background workers. */
  mayRequest?(request: PageRequest): boolean | Promise<boolean>;
  /**
   * Cuts the page off from the network: what `mayRequest` allows is fetched by this function, and nothing else gets out.
   * The page then has no sockets, WebRTC or workers. Names that end in ".localhost" are still reached directly.
   */
  relay?(address: string, request: RelayedRequest): Promise<RelayedAnswer>;
  /**
   * For many pictures in a row, as fast as they come. Once loaded the page stays where it is, and its animations move
   * only as a script moves them. A transparent one shows through where it paints nothing.
   */
  film?: 'opaque' | 'transparent';
  onTrouble?(trouble: PageTrouble): void;
}

export interface RelayedRequest {
  method: string;
  headers: Record<string, string>;
  body?: Buffer<ArrayBuffer>;
}

/** A redirect is handed to the page, not followed. `body` is no longer compressed. */
export interface RelayedAnswer {
  status: number;
  headers: Headers;
  body: Buffer;
}

export interface PageRequest {
  address: string;
  /** What is loaded: the page itself, a frame's document, or anything else. */
  kind: 'page' | 'frame' | 'resource';
}

/** Each is told once. `file:` addresses are always refused; `line` is 0 when it isn't known. */
export type PageTrouble =
  | { kind: 'refused'; address: string }
  | { kind: 'status'; address: string; status: number }
  | { kind: 'failed'; address: string; reason: string }
  | { kind: 'console'; message: string; source: string; line: number };

/** Nothing here has a time limit: a page may load, or run a script, for ever. */
export interface HiddenPage {
  /** Resolves with a new origin that is answered here, and only to this page: the place to guard what it may read. */
  serve(answer: (request: Request) => Response | Promise<Response>): Promise<string>;
  setCookie(origin: string, cookie: Cookie): Promise<void>;
  /** Web addresses only. A PDF has loaded once it is drawn. */
  load(address: string): Promise<LoadOutcome>;
  /** Sees the document, but nothing that the page's own scripts have defined or changed. */
  run(script: string): Promise<unknown>;
  /** Among the page's own scripts, which may have changed all that this one calls: its answer comes from outside. */
  runInPage(script: string): Promise<unknown>;
  resize(size: { width: number; height: number }): Promise<void>;
  /** A PNG. */
  picture(): Promise<Buffer>;
}

/** `reason` is the browser's code, such as "ERR_CONNECTION_REFUSED"; "ERR_ABORTED" after a refusal. */
export type LoadOutcome = { loaded: true; status: number } | { loaded: false; reason: string };

export interface Cookie {
  name: string;
  value: string;
  httpOnly?: boolean;
  secure?: boolean;
  sameSite?: 'Lax' | 'Strict';
}

export type PagePermission =
  'media' | 'clipboard-read' | 'clipboard-write' | 'notifications' | 'position' | 'wake-lock';

export interface Partition {
  /** Answers every request to this origin here, in this process. */
  serve(origin: string, answer: (request: Request) => Response | Promise<Response>): void;
  /** All that is not granted is refused. */
  grant(origin: string, permissions: PagePermission[]): void;
  setCookie(origin: string, cookie: Cookie): Promise<void>;
  removeCookie(origin: string, name: string): Promise<void>;
  /** Clears everything that one origin stored, or all of it. */
  clear(origin?: string): Promise<void>;
  /** Clears all but the cookies, so that the owner stays signed in. */
  clearStorage(): Promise<void>;
}

export interface Desktop {
  tray: Tray;
  shortcuts: Shortcuts;
  clipboard: Clipboard;
  notices: Notices;
  dialogs: Dialogs;
  screens: Screens;
  /** Opens a web address in the owner's browser; rejects when the system refuses it. */
  openAddress(address: string): Promise<void>;
  /** Opens a "mailto:" address in the owner's mail program; rejects when the system refuses it. */
  beginMail(address: string): Promise<void>;
  /** Opens a file or folder, named by its absolute path, with its program; rejects with the system's reason. */
  openPath(path: string): Promise<void>;
  /** Shows it selected in the file manager, or at least opens the folder that holds it. */
  showInFolder(path: string): Promise<void>;
  /** Moves a file or folder to the recycle bin. Rejects where there is none, and then it is still in its place. */
  trash(path: string): Promise<void>;
  startAtLogin: { isOn(): boolean; set(on: boolean, args: string[]): void | Promise<void> };
}

export interface Clipboard {
  /** Empty when the clipboard holds no text. */
  readText(): Promise<string>;
  writeText(text: string): Promise<void>;
}

export interface Notices {
  /** Never rejects. A slow desktop answers late: nobody needs to wait for it. */
  show(notice: Notice): Promise<NoticeOutcome>;
}

/** Title and body are shown as they are, never read as markup. */
export interface Notice {
  title: string;
  body: string;
  onClick?(): void;
}

export type NoticeOutcome =
  | { shown: true }
  | { shown: false; reason: 'unsupported' }
  | { shown: false; reason: 'refused'; detail: string };

/** The choosers stand over the main window and answer absolute paths. */
export interface Dialogs {
  /** The system's own dialog, apart from every window of the app. True only for `yes`; rejects where there is none. */
  question(question: Question): Promise<boolean>;
  /** Null when the owner cancels. A new folder can be made there. */
  folder(): Promise<string | null>;
  /** Empty when the owner cancels. */
  files(wanted?: WantedFiles): Promise<string[]>;
  /** Null when the owner cancels. Where a file stands at the answer, the owner has agreed to replace it. */
  save(suggestedPath: string): Promise<string | null>;
}

export interface Question {
  title: string;
  message: string;
  detail: string;
  /** The buttons' words. Without `yes` there is only one button; `no` is also what Enter and Escape mean. */
  yes?: string;
  no: string;
  /** Takes the dialog away, which counts as no. */
  signal?: AbortSignal;
}

export interface Screens {
  /** In no special order. Empty without a display. */
  displays(): ScreenDisplay[];
  /** Null where the system doesn't tell. */
  cursor(): Promise<Point | null>;
  /** One for each display that could be pictured: none, and at once, without a display. */
  pictures(form: PictureForm): Promise<ScreenPicture[]>;
}

export interface Point {
  x: number;
  y: number;
}

/** Measured as windows are; times `scale` gives the display's own pixels. */
export interface ScreenDisplay {
  id: string;
  primary: boolean;
  bounds: Bounds;
  /** What the desktop's bars leave free. */
  workArea: Bounds;
  scale: number;
}

/** A larger picture is scaled down to fit and keeps its shape; none is enlarged. */
export interface PictureForm {
  maxWidth?: number;
  maxHeight?: number;
  /** From 1 to 100. Without it the picture is a PNG. */
  jpegQuality?: number;
}

export interface Picture {
  bytes: Buffer;
  type: 'image/png' | 'image/jpeg';
  width: number;
  height: number;
}

export interface ScreenPicture extends Picture {
  displayId: string;
}

export interface Tray {
  /** Whether the desktop shows tray icons at all. May change while the app runs. */
  available(): boolean;
  show(icon: string, onClick: () => void): void;
  setTooltip(text: string): void;
  setMenu(entries: (TrayEntry | 'line')[]): void;
}

export interface TrayEntry {
  label: string;
  run(): void;
}

export interface Shortcuts {
  /** This desktop lends none. Nor can a window be made there out of the owner's sight. */
  readonly isNone?: boolean;
  /** Heard while any program has the focus. Does nothing when another program has taken the keys. */
  register(keys: GlobalKeys, run: () => void): void;
  unregisterAll(): void;
}

export interface GlobalKeys {
  modifiers: ('Control' | 'Shift' | 'Alt' | 'Meta')[];
  key: string;
}
