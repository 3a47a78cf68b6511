// Fake desktop services for unit tests: tray, shortcuts, clipboard, notices, dialogs, screens and files.
import { rm } from '../foundation/exact-names.ts';
import { fittedSize, type Size } from './picture-size.ts';
import type {
  GlobalKeys,
  InputHelper,
  Notice,
  NoticeOutcome,
  Picture,
  PictureForm,
  Point,
  Question,
  ScreenDisplay,
  TrayEntry,
} from './types.ts';

/** Properties of the simulated computer. A test may change them at any time. */
export interface Computer {
  locale: string;
  hasTray: boolean;
  hasKeyring: boolean;
  /** False if the app is running already. */
  isFirstInstance: boolean;
  /** False if the system can't open web addresses. */
  opensAddresses: boolean;
  /** The error when opening files; empty if files can be opened. */
  refusesPaths: string;
  /** The result of showing a notice; null if the desktop never answers. */
  noticeOutcome: NoticeOutcome | null;
  /** False if writing seems to work but the old text stays. */
  clipboardTakesText: boolean;
  hasRecycleBin: boolean;
  hasQuestionDialog: boolean;
  displays: ScreenDisplay[];
  cursor: Point | null;
  inputHelper: InputHelper | null;
}

export const usualComputer = (): Computer => ({
  locale: 'en-US',
  hasTray: true,
  hasKeyring: true,
  isFirstInstance: true,
  opensAddresses: true,
  refusesPaths: '',
  noticeOutcome: { shown: true },
  clipboardTakesText: true,
  hasRecycleBin: true,
  hasQuestionDialog: true,
  displays: [
    {
      id: 'first',
      primary: true,
      bounds: { x: 0, y: 0, width: 1920, height: 1080 },
      workArea: { x: 0, y: 32, width: 1920, height: 1048 },
      scale: 1,
    },
  ],
  cursor: { x: 960, y: 540 },
  inputHelper: null,
});

export function makeDesktop(computer: Computer) {
  const self = {
    tray: makeTray(computer),
    shortcuts: makeShortcuts(),
    clipboard: {
      text: '',
      readText: async (): Promise<string> => self.clipboard.text,
      async writeText(text: string) {
        if (computer.clipboardTakesText) self.clipboard.text = text;
      },
    },
    notices: makeNotices(computer),
    dialogs: makeDialogs(computer),
    screens: {
      displays: () => computer.displays,
      cursor: async () => computer.cursor,
      pictures: async (form: PictureForm) =>
        computer.displays.map(({ id, bounds }) => ({ ...pretendPicture(bounds, form), displayId: id })),
    },
    /** What the owner's browser or mail program was asked to open, oldest first. */
    openedAddresses: [] as string[],
    async openAddress(address: string) {
      if (!computer.opensAddresses) throw new Error('the system did not open the address');
      self.openedAddresses.push(address);
    },
    beginMail: (address: string): Promise<void> => self.openAddress(address),
    openedPaths: [] as string[],
    async openPath(path: string) {
      if (computer.refusesPaths) throw new Error(computer.refusesPaths);
      self.openedPaths.push(path);
    },
    shownPaths: [] as string[],
    async showInFolder(path: string) {
      self.shownPaths.push(path);
    },
    /** Paths that were moved to the recycle bin. The files are really deleted. */
    trashed: [] as string[],
    async trash(path: string) {
      if (!computer.hasRecycleBin) throw new Error('there is no recycle bin');
      await rm(path, { recursive: true });
      self.trashed.push(path);
    },
    startAtLogin: {
      args: undefined as string[] | undefined,
      isOn: (): boolean => self.startAtLogin.args !== undefined,
      set(on: boolean, args: string[]) {
        self.startAtLogin.args = on ? args : undefined;
      },
    },
  };
  return self;
}

/** A fake picture, whose bytes are a text such as "image/jpeg 1280x720". */
export function pretendPicture(source: Size, form: PictureForm): Picture {
  const { width, height } = fittedSize(source, form);
  const type = form.jpegQuality ? 'image/jpeg' : 'image/png';
  return { bytes: Buffer.from(`${type} ${width}x${height}`), type, width, height };
}

function makeNotices(computer: Computer) {
  /** The notices shown so far, the oldest first. A test clicks a notice by calling its `onClick`. */
  const shown: Notice[] = [];
  return {
    shown,
    show(notice: Notice) {
      const outcome = computer.noticeOutcome;
      if (outcome?.shown) shown.push(notice);
      return new Promise<NoticeOutcome>((resolve) => outcome && resolve(outcome));
    },
  };
}

function makeDialogs(computer: Computer) {
  const self = {
    /** The questions asked so far, the oldest first. Each stays open until the test answers it. */
    questions: [] as (Question & { answer(yes: boolean): void })[],
    question: (question: Question) =>
      new Promise<boolean>((answer, reject) => {
        if (!computer.hasQuestionDialog) return reject(new Error('there is no dialog program'));
        question.signal?.addEventListener('abort', () => answer(false));
        self.questions.push({ ...question, answer });
      }),
    /** The paths that are chosen in every dialog for files and folders. If empty, these dialogs are cancelled. */
    picks: [] as string[],
    /** The paths that the save dialog suggested, oldest first. */
    suggested: [] as string[],
    folder: async (): Promise<string | null> => self.picks[0] ?? null,
    files: async (): Promise<string[]> => [...self.picks],
    async save(suggestedPath: string): Promise<string | null> {
      self.suggested.push(suggestedPath);
      return self.picks[0] ?? null;
    },
  };
  return self;
}

function makeTray(computer: Computer) {
  const self = {
    icon: '',
    tooltip: '',
    entries: [] as (TrayEntry | 'line')[],
    click: () => {},
    choose(label: string) {
      const entry = self.entries.find((entry) => entry !== 'line' && entry.label === label);
      if (!entry || entry === 'line') throw new Error(`The tray menu has no entry "${label}"`);
      entry.run();
    },
    available: () => computer.hasTray,
    show(icon: string, onClick: () => void) {
      self.icon = icon;
      self.click = onClick;
    },
    setTooltip(text: string) {
      self.tooltip = text;
    },
    setMenu(entries: (TrayEntry | 'line')[]) {
      self.entries = entries;
    },
  };
  return self;
}

function makeShortcuts() {
  const registered = new Map<string, () => void>();
  return {
    register({ modifiers, key }: GlobalKeys, run: () => void) {
      registered.set([...modifiers, key].join('+'), run);
    },
    unregisterAll: () => registered.clear(),
    /** Presses keys written like "Control+Shift+Space"; false when the app hasn't registered them. */
    press(keys: string): boolean {
      registered.get(keys)?.();
      return registered.has(keys);
    },
  };
}
