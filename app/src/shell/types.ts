// The types of the shell: windows, pages and services of the desktop. Functions without a promise return at once; their
// actions run later, in the order of the calls.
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
  /**
   * Has the browser's history of visits and downloads deleted when the app ends or, if it crashes before, at its next
   * start.
   */
  forgetHistory(): void;
  /** Storage, cookies and permissions that all pages of a partition share. The app's own pages use `ownPartition`. */
  partition(name: string): Partition;
  /** Scales and encodes a picture of any type that browsers know. Rejects for other bytes. */
  fitPicture(bytes: Uint8Array, form: PictureForm): Promise<Picture>;
  /** Joins pictures of the same width into one picture of this `height`. `y` is the place of each part's top. */
  joinPictures(
    parts: { bytes: Uint8Array; y: number }[],
    height: number,
    form: PictureForm,
  ): Promise<Picture>;
  /**
   * Runs `use` with an invisible, muted page in a new partition, both deleted afterwards. The page has no permissions,
   * downloads or windows. Rejects when the signal is aborted or the page crashes.
   */
  withHiddenPage<Result>(
    options: HiddenPageOptions,
    use: (page: HiddenPage) => Promise<Result>,
  ): Promise<Result>;
  /** The program that controls the mouse and keyboard for agents. Null if the desktop doesn't allow it. */
  inputHelper(): InputHelper | null;
  /**
   * Runs `input`, which uses the input helper for an agent. Meanwhile the app ignores its shortcuts and clicks on its
   * tray icon and notices. Rejects while a dialog of the system is open, and calls `stop` when one opens.
   */
  giveAgentsInput<Result>(input: () => Promise<Result>, stop: () => void): Promise<Result>;
  /** The id of the process that owns the app's windows. */
  windowProcess(): Promise<number>;
}

/**
 * The command that starts the input helper. The helper reads JSON requests and writes JSON answers, one a line. Add the
 * id from `windowProcess` as the last argument: the windows of that process get no input.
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
  /** Changes the profile folder. Only possible before `claimInstance`. */
  moveProfile(folder: string): void;
  /** Takes the profile's lock. False if the app is running already, which is then told about this launch. */
  claimInstance(): Promise<boolean>;
  /** Resolves when windows can be opened. */
  ready(): Promise<void>;
  quit(): void;
  exit(code: number): void;
  /** Starts the app again after this process has ended. */
  relaunch(args: string[]): void;
  on<Name extends keyof AppEvents>(name: Name, listener: (...values: AppEvents[Name]) => void): Stop;
}

export interface Cancellable {
  cancel(): void;
}

export interface AppEvents {
  'second-launch': [args: string[]];
  /** The system ends the app. A listener that cancels this event or `before-quit` must call `quit` soon. */
  'end-signal': [event: Cancellable];
  'before-quit': [event: Cancellable];
  'will-quit': [];
  suspend: [];
  resume: [];
  unlock: [];
  /** Ctrl with "+", "-", "0" or the wheel was used in a page. The page itself doesn't get these keys. */
  'zoom-wish': [step: ZoomStep];
  /** A key of `windowKeys` was pressed in another page than the main window's. That page doesn't get it. */
  shortcut: [press: KeyPress, page: ShellPage];
  /** Follows each `shortcut`: the keys that were pressed after it, before that page lost the focus. */
  'late-keys': [presses: KeyPress[]];
  'process-gone': [gone: { type: string; reason: string; exitCode: number | null; address: string }];
}

export type ZoomStep = 'in' | 'out' | 'reset';

export interface Sender {
  readonly page: ShellPage;
  readonly isMainFrame: boolean;
  readonly address: string;
  /** The owner's business that the request is about. Some channels refuse requests without a business. */
  readonly business?: string;
  /** The id of one opening of the screen that sends the request, see `visit` in `platform/caller.ts`. */
  readonly visit?: string;
}

/** Messages between pages and the main process. Values are copied: plain data and byte buffers. */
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
  /** The page that fills the window. The title of a foreign page shows on the window. Every window opens hidden. */
  page: OwnPage | ViewOptions;
  /** The window's title is the page's host and `title`, not the page's own title. */
  namesHost?: boolean;
  /** The window stays above its parent and is closed with it. */
  parent?: ShellWindow;
}

/** Options for a foreign page. It can't open windows or save downloads, and has only the permissions named here. */
export interface ViewOptions {
  /** The name of the page's partition. If it begins with "persist:", the partition's data is kept on the disk. */
  partition: string;
  /** A CSS colour behind the page; white when left out. */
  background?: string;
  /** CSS that is added to each document. */
  style?: string;
  muted?: boolean;
  /** Gives the page a separate clipboard instead of the owner's. */
  ownClipboard?: boolean;
  /** For a page that an agent controls: blocks full screen and dialogs, which take the owner's focus. */
  besideOwner?: boolean;
  /** The only origin that may use the camera and microphone. */
  mediaFor?: string;
  /**
   * For a page that the app serves itself. Its top document on `origin` can exchange messages with the main process.
   * `script` is a file of the built app, which runs first in every document and removes the raw message function
   * (`shared/wire.ts`).
   */
  bridge?: { origin: string; script: string };
  /**
   * Makes it possible to filter all requests of the view, see `seal`. `script` is a file of the built app that defines
   * `judgeRequest(rule, request)`, which returns the details of a refusal, or undefined to allow the request. Features
   * that can't be filtered, such as service workers, are removed from the start.
   */
  barrier?: { script: string };
}

/** A view's place in the window, in pixels from the left and the top. */
export interface ViewPlace extends Bounds {
  radius?: number;
}

/** A page over a part of a window, hidden at first. F6 moves the focus between the window's page and the top view. */
export interface ShellView extends ShellPage {
  /** The view's place; null while it is hidden. */
  readonly place: ViewPlace | null;
  /** Shows or moves the view. If it was hidden, it appears above all other views. */
  show(place: ViewPlace): void;
  /** Hides the view. The focus goes back to the window's page. */
  hide(): void;
  /** Hides the view but lets the browser draw it in this size, to load it or to take pictures. */
  drawUnseen(size: { width: number; height: number }): void;
  remove(): void;
}

export interface ShellWindow {
  readonly page: ShellPage;
  addView(options: ViewOptions): ShellView;
  isVisible(): boolean;
  isFocused(): boolean;
  isMinimised(): boolean;
  /** Asks the browser whether the window is minimised, since the owner may have done that just now. */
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
  /** Keeps the computer from sleeping while this window is visible. */
  keepAwake(awake: boolean): void;
  /** Closes the window like its close button. Listeners of "closing" can cancel this. */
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
  /** The process of the window's page has ended unexpectedly. The window is then closed. */
  gone: [reason: string, exitCode: number];
  closed: [];
}

/** Says which requests a page may still send after a call of its `seal`. */
export interface Seal {
  /** Plain data for `judgeRequest`, by which the view's `barrier` allows or refuses each request. */
  rule: unknown;
  /**
   * `mayLeave` checks the requests to this origin that come from the page and its frames, or from no known page, such
   * as those of shared workers.
   */
  origin: string;
  mayLeave(request: LeavingRequest): boolean;
}

interface LeavingRequest {
  method: string;
  url: string;
  headers: Record<string, string>;
  postData?: string;
  hasPostData?: boolean;
  resourceType: string;
}

/** A separate DevTools session, whose settings don't affect the shell's own. */
export interface Inspector {
  send: Session['send'];
  on(listener: (event: string, values: unknown) => void): Stop;
  /** Called when the session has ended, also because the page was closed. */
  onEnd(listener: () => void): Stop;
  end(): Promise<void>;
}

export interface PageGuard {
  /** Whether the page may navigate to an address, also by a redirect. If not, the present document stays. */
  mayNavigate(address: string, method: string, isRedirect: boolean): boolean;
  /** Called when the page tries to open a window. The window is always blocked. */
  wantsWindow(address: string): void;
}

export interface ShellPage {
  /** The page's present address; empty before its first document. */
  readonly address: string;
  readonly title: string;
  readonly isLoading: boolean;
  /** Loads an address. Never rejects and has no time limit. `from` is the referrer. */
  load(address: string, from?: string): Promise<LoadOutcome>;
  reload(): void;
  /** Stops loading. `load` then resolves with "ERR_ABORTED". */
  stopLoading(): void;
  /** Loads an empty page. If the present page is too busy, ends its process, which would outlive the window. */
  endScripts(): Promise<void>;
  /** Goes back or forward in the page's history. `entry` is one of the ids that the event "history" lists. */
  returnTo(entry: number): void;
  /** Sets the zoom of this page, also for later documents. 1 is the normal size. */
  setZoom(factor: number): void;
  /** Sets a cookie in the page's partition. */
  setCookie(origin: string, cookie: Cookie): Promise<void>;
  /** Gives the page the focus within its window. Doesn't focus the window itself. */
  focus(): void;
  /** Sends a message to the page's bridge, if it has one. Messages of a channel keep their order. */
  send(channel: string, ...values: unknown[]): void;
  /**
   * Runs a script; in a foreign page in an isolated world, without the page's own variables. Only with `asGesture` does
   * it count as a user gesture, which may open windows or play sound.
   */
  run(script: string, options?: { asGesture?: boolean }): Promise<unknown>;
  /** Simulates input. Resolves when the page has handled the input. */
  input(event: PageInput): Promise<void>;
  /**
   * Takes a picture. Never resolves while the page is hidden or its window minimised. The browser draws at most 1.3
   * times the window's size, so ask for a scaled picture of a larger view.
   */
  picture(form?: PictureForm): Promise<Buffer>;
  guard(guard: PageGuard): void;
  /**
   * From now on, blocks the page's requests that `seal` doesn't allow, even while the page is being closed. The page
   * must have been opened with the option `barrier`. Another call replaces the earlier `seal`. Connections that are
   * already open stay open, so load a new document next.
   */
  seal(seal: Seal): Promise<void>;
  inspect(): Promise<Inspector>;
  /** Loads an address from this process, with the page's cookies. Fails for a redirect. */
  fetch(address: string, options?: { signal?: AbortSignal }): Promise<Response>;
  on<Name extends keyof PageEvents>(name: Name, listener: (...values: PageEvents[Name]) => void): Stop;
}

export type PageInput =
  /** `key` is a character, a function key such as "F5", or a name such as "Return", "Up" or "PageDown". */
  | { type: 'key'; key: string; modifiers?: ('Alt' | 'Control' | 'Meta' | 'Shift')[] }
  /** Types the text, with a key press for each character. */
  | { type: 'text'; text: string }
  | { type: 'click'; x: number; y: number; button?: 'left' | 'right'; count?: 1 | 2 }
  /** `down` is in pixels; negative values scroll up. */
  | { type: 'wheel'; x: number; y: number; down: number };

export interface PageEvents {
  /** A new document has replaced the previous one. */
  loading: [address: string];
  'document-ready': [];
  loaded: [];
  /** Fires instead of "loaded". `reason` is the browser's code, such as "ERR_CONNECTION_REFUSED". */
  failed: [failure: { address: string; reason: string }];
  /** The address, the title or `isLoading` has changed. */
  changed: [];
  /** Fires after each navigation of a foreign page, also within a document. */
  history: [history: PageHistory];
  /** The page has tried to download this file. Nothing was saved. */
  download: [file: { address: string; name: string }];
  'console-error': [message: string];
  /** The details of a request that `judgeRequest` has refused. */
  refused: [refusal: unknown];
  /** The page has started a worker, or a frame with its own process. `inspect` doesn't show their requests. */
  'lives-beside': [];
  /** The page's process has ended. `reload` starts a new one. */
  gone: [reason: string, exitCode: number];
  closed: [];
}

export interface PageHistory {
  address: string;
  /** The id of the present entry. */
  current: number;
  /** The ids of all entries, for `returnTo`. */
  entries: number[];
}

/** Without `film`, the page can't open sockets, and can send only GET and HEAD requests. */
export interface HiddenPageOptions {
  width: number;
  height: number;
  signal?: AbortSignal;
  /** Called for each request of the page and its frames, also redirects, but not for sockets and background workers. */
  mayRequest?(request: PageRequest): boolean | Promise<boolean>;
  /**
   * Cuts the page off from the network. This function makes the requests that `mayRequest` allows. The page then has no
   * sockets, WebRTC or workers. The app's own ".localhost" origins are still reached directly.
   */
  relay?(address: string, request: RelayedRequest): Promise<RelayedAnswer>;
  /**
   * For a page whose pictures become the frames of a video. After loading, it can't navigate, and its animations are
   * stopped, so that scripts can set their time.
   */
  film?: 'opaque' | 'transparent';
  onTrouble?(trouble: PageTrouble): void;
}

export interface RelayedRequest {
  method: string;
  headers: Record<string, string>;
  body?: Buffer<ArrayBuffer>;
}

/** Redirects aren't followed but passed to the page. `body` is uncompressed. */
export interface RelayedAnswer {
  status: number;
  headers: Headers;
  body: Buffer;
}

export interface PageRequest {
  address: string;
  /** What is requested: the page itself, a frame's document, or anything else. */
  kind: 'page' | 'frame' | 'resource';
}

/**
 * A problem of a hidden page. The same problem is reported only once. `file:` addresses are always refused. `line` is 0
 * if unknown.
 */
export type PageTrouble =
  | { kind: 'refused'; address: string }
  | { kind: 'status'; address: string; status: number }
  | { kind: 'failed'; address: string; reason: string }
  | { kind: 'console'; message: string; source: string; line: number };

/** A page that is never shown. Its functions have no time limit. */
export interface HiddenPage {
  /** Serves a new origin for this page only, and resolves with that origin. */
  serve(answer: (request: Request) => Response | Promise<Response>): Promise<string>;
  setCookie(origin: string, cookie: Cookie): Promise<void>;
  /** Loads a web address; all other addresses fail. Also waits until a PDF is drawn. */
  load(address: string): Promise<LoadOutcome>;
  /** Runs a script in an isolated world, without the page's own variables. */
  run(script: string): Promise<unknown>;
  /** Runs a script together with the page's own. Don't trust the result: the page may have replaced any function. */
  runInPage(script: string): Promise<unknown>;
  resize(size: { width: number; height: number }): Promise<void>;
  /** Takes a picture of the page, as a PNG. */
  picture(): Promise<Buffer>;
}

/** `reason` is the browser's code, such as "ERR_CONNECTION_REFUSED", or "ERR_ABORTED" if refused or stopped. */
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
  /** Serves an origin: `answer` gets all requests to it. */
  serve(origin: string, answer: (request: Request) => Response | Promise<Response>): void;
  /** Grants permissions to an origin. All other permissions are denied. */
  grant(origin: string, permissions: PagePermission[]): void;
  setCookie(origin: string, cookie: Cookie): Promise<void>;
  removeCookie(origin: string, name: string): Promise<void>;
  /** Clears everything that one origin has stored, or without `origin` everything in the partition. */
  clear(origin?: string): Promise<void>;
  /** Clears everything except the cookies, so that the owner stays signed in. */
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
  /** Selects the file in the file manager, or at least opens its folder. */
  showInFolder(path: string): Promise<void>;
  /** Moves a file or folder to the recycle bin. Rejects if there is no recycle bin, without deleting anything. */
  trash(path: string): Promise<void>;
  startAtLogin: { isOn(): boolean; set(on: boolean, args: string[]): void | Promise<void> };
}

export interface Clipboard {
  /** Reads the clipboard's text; empty when the clipboard holds none. */
  readText(): Promise<string>;
  writeText(text: string): Promise<void>;
}

export interface Notices {
  /** Shows a notice. Never rejects. The answer may take long, so don't wait for it. */
  show(notice: Notice): Promise<NoticeOutcome>;
}

/** Title and body are plain text. */
export interface Notice {
  title: string;
  body: string;
  onClick?(): void;
}

export type NoticeOutcome =
  | { shown: true }
  | { shown: false; reason: 'unsupported' }
  | { shown: false; reason: 'refused'; detail: string };

/** The file choosers open over the main window and return absolute paths. */
export interface Dialogs {
  /** Asks in a dialog of the system. True only if the owner presses `yes`. Rejects if the system can't show one. */
  question(question: Question): Promise<boolean>;
  /** Lets the owner choose a folder or make a new one. Null when the owner cancels. */
  folder(): Promise<string | null>;
  /** Lets the owner choose files. Empty when the owner cancels. */
  files(wanted?: WantedFiles): Promise<string[]>;
  /** Lets the owner choose where a file is saved, even over an existing one. Null if the owner cancels. */
  save(suggestedPath: string): Promise<string | null>;
}

export interface Question {
  title: string;
  message: string;
  detail: string;
  /** The buttons' labels. Without `yes` there is only the button `no`, which Enter and Escape press too. */
  yes?: string;
  no: string;
  /** Aborting this signal closes the dialog, which counts as no. */
  signal?: AbortSignal;
}

export interface Screens {
  /** The displays, in no fixed order. Empty without a display. */
  displays(): ScreenDisplay[];
  /** The mouse position; null if the system doesn't tell it. */
  cursor(): Promise<Point | null>;
  /** Takes a picture of each display, as far as the system allows it. */
  pictures(form: PictureForm): Promise<ScreenPicture[]>;
}

export interface Point {
  x: number;
  y: number;
}

/** A display's places and sizes have the same units as windows. Multiply them by `scale` for the display's pixels. */
export interface ScreenDisplay {
  id: string;
  primary: boolean;
  bounds: Bounds;
  /** The area without the desktop's panels. */
  workArea: Bounds;
  scale: number;
}

/** The form of a picture. Larger ones are scaled down in proportion; smaller ones aren't enlarged. */
export interface PictureForm {
  maxWidth?: number;
  maxHeight?: number;
  /** The quality of a JPEG, from 1 to 100. Without it the picture is a PNG. */
  jpegQuality?: number;
}

export interface Picture {
  bytes: Buffer;
  type: 'image/png' | 'image/jpeg';
  width: number;
  height: number;
}

interface ScreenPicture extends Picture {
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
  /**
   * Whether global shortcuts don't work on this desktop. On such a desktop, windows can't be hidden either: they appear
   * as soon as they are created.
   */
  readonly isNone?: boolean;
  /** Registers keys that work while any program has the focus. Does nothing if another program uses the keys. */
  register(keys: GlobalKeys, run: () => void): void;
  unregisterAll(): void;
}

export interface GlobalKeys {
  modifiers: ('Control' | 'Shift' | 'Alt' | 'Meta')[];
  key: string;
}
