// Types for the parts of the package "x11" that the app uses.
declare module 'x11' {
  type Answer<Value> = (error: Error | null, value: Value) => void;

  export interface XEvent {
    name: string;
    time: number;
    /** Only in events about a window, such as CreateNotify: its id. */
    wid?: number;
    /** Only in the event SelectionNotify of XFixes: the window that has subscribed to such events. */
    window?: number;
    /** `keycode` and `buttons`: only in the events KeyPress and KeyRelease. */
    keycode: number;
    buttons: number;
    /** Only in the event PropertyNotify. */
    atom: number;
    /** These five fields: only in the events SelectionRequest and SelectionNotify. The latter has no `owner`. */
    owner: number;
    requestor: number;
    selection: number;
    target: number;
    property: number;
  }

  export interface XClient {
    on(name: 'event', listener: (event: XEvent) => void): void;
    on(name: 'error', listener: (error: Error) => void): void;
    off(name: 'event', listener: (event: XEvent) => void): void;
    /** Loads an extension of the protocol. Not every server has it. */
    require(name: 'xtest', answer: Answer<XTest>): void;
    require(name: 'randr', answer: Answer<XRandr>): void;
    require(name: 'fixes', answer: Answer<XFixes>): void;
    /** Resolves when the server has handled all earlier requests. */
    sync(): Promise<void>;
    terminate(): void;
    AllocID(): number;
    InternAtom(onlyIfExists: boolean, name: string, answer: Answer<number>): void;
    GetProperty(
      remove: 0 | 1,
      window: number,
      name: number,
      type: number,
      offset: number,
      length: number,
      answer: Answer<{ type: number; data: Buffer }>,
    ): void;
    ChangeProperty(
      mode: 0 | 1 | 2,
      window: number,
      name: number,
      type: number,
      unit: 8 | 16 | 32,
      data: Buffer | number[],
    ): void;
    GetSelectionOwner(selection: number, answer: Answer<number>): void;
    /** With `owner` 0 nothing is selected any more. `time` 0 is now. */
    SetSelectionOwner(owner: number, selection: number, time: number): void;
    ConvertSelection(
      requestor: number,
      selection: number,
      target: number,
      property: number,
      time: number,
    ): void;
    SendEvent(window: number, propagate: boolean, mask: number, event: object): void;
    SendClientMessage(to: number, about: number, type: number, format: 8 | 16 | 32, data: number[]): void;
    CreateWindow(id: number, parent: number, x: number, y: number, width: number, height: number): void;
    ChangeWindowAttributes(window: number, values: { eventMask: number }): void;
    MapWindow(window: number): void;
    UnmapWindow(window: number): void;
    QueryPointer(window: number, answer: Answer<{ rootX: number; rootY: number; keyMask: number }>): void;
    /** One bit for each key, set if it is pressed. */
    QueryKeymap(answer: Answer<Buffer>): void;
    GetGeometry(window: number, answer: Answer<{ width: number; height: number }>): void;
    TranslateCoordinates(
      from: number,
      to: number,
      x: number,
      y: number,
      answer: Answer<{ child: number; destX: number; destY: number }>,
    ): void;
    QueryTree(window: number, answer: Answer<{ parent: number; children: number[] }>): void;
    GetInputFocus(answer: Answer<{ focus: number }>): void;
    ChangeKeyboardMapping(firstKey: number, symbolsOfKey: number, symbols: number[]): void;
    GetImage(
      format: number,
      window: number,
      x: number,
      y: number,
      width: number,
      height: number,
      planes: number,
      answer: Answer<{ depth: number; data: Buffer }>,
    ): void;
    GetKeyboardMapping(first: number, count: number, answer: Answer<number[][]>): void;
    GrabKey(
      window: number,
      ownerEvents: 0 | 1,
      modifiers: number,
      key: number,
      pointerMode: 0 | 1,
      keyboardMode: 0 | 1,
      answer: (error: Error | null) => boolean,
    ): void;
    UngrabKey(window: number, key: number, modifiers: number): void;
  }

  export interface XTest {
    KeyPress: number;
    KeyRelease: number;
    ButtonPress: number;
    ButtonRelease: number;
    MotionNotify: number;
    /** `key` is a key code, a mouse button's number, or 0 for a movement. */
    FakeInput(type: number, key: number, time: number, window: number, x: number, y: number): void;
  }

  export interface XFixes {
    /** With `changes` 1 the window is told about each new owner of the selection; 0 ends this. */
    SelectSelectionInput(window: number, selection: number, changes: 0 | 1): void;
  }

  export interface XRandr {
    GetScreenResourcesCurrent(
      window: number,
      answer: Answer<{ config_timestamp: number; crtcs: number[] }>,
    ): void;
    GetCrtcInfo(
      crtc: number,
      timestamp: number,
      answer: Answer<{ x: number; y: number; width: number; height: number; mode: number }>,
    ): void;
  }

  export interface XDisplay {
    client: XClient;
    screen: [{ root: number }];
    min_keycode: number;
    max_keycode: number;
    /** The bits of an id that a program chooses; the other bits identify the program. */
    resource_mask: number;
  }

  const x11: {
    createClient(answer: (error: Error | undefined, display: XDisplay) => void): XClient;
    keySyms: Record<string, { code: number } | undefined>;
  };
  export default x11;
}
