// One business's arrangement between the window and the platform. A save replaces the whole record, so nothing is saved
// that doesn't stand on a copy read from there.
import {
  normalLayout,
  type LayoutChange,
  type SidebarLayout,
} from '../../../../../shared/records/sidebar-layout.ts';

interface LayoutStore {
  read(): Promise<{ layout?: unknown }>;
  save(layout: SidebarLayout): Promise<{ layout?: unknown }>;
  /** After a change of the owner and after a save; whoever calls `load` draws by itself. */
  onChange(): void;
  onNotSaved(): void;
}

/** A burst of drags and clicks becomes one save. */
const QUIET_MS = 350;

export type LayoutKeeper = ReturnType<typeof keepLayout>;

export function keepLayout(store: LayoutStore) {
  let layout = normalLayout();
  let isRead = false;
  /** Made before the first copy came; they are applied to it. */
  let held: LayoutChange[] = [];
  let isUnsent = false;
  let isSaving = false;
  /** Grows whenever the window's copy may have become newer than an answer that is under way. */
  let version = 0;
  let timer: ReturnType<typeof setTimeout> | undefined;

  function change(apply: LayoutChange) {
    apply(layout);
    layout = normalLayout(layout);
    if (!isRead) held.push(apply);
    isUnsent = true;
    version++;
    clearTimeout(timer);
    timer = setTimeout(saveNow, QUIET_MS);
    store.onChange();
  }

  /** A failed reading changes nothing, and the next one makes up for it. */
  async function load() {
    const asked = version;
    const answer = await store.read().catch(() => undefined);
    if (!answer) return;
    if (!isRead) return takeFirstCopy(answer.layout);
    if (asked === version && !isUnsent && !isSaving) layout = normalLayout(answer.layout);
  }

  function takeFirstCopy(copy: unknown) {
    layout = normalLayout(copy);
    for (const apply of held) apply(layout);
    layout = normalLayout(layout);
    isRead = true;
    held = [];
    if (!timer) void send();
  }

  /** Ends the quiet time. */
  async function saveNow() {
    if (!timer) return;
    clearTimeout(timer);
    timer = undefined;
    if (isRead) return send();
    await load();
    if (isRead) store.onChange();
    else store.onNotSaved();
  }

  /** One at a time: two could reach the platform in the wrong order. */
  async function send(): Promise<void> {
    if (!isUnsent || isSaving) return;
    isUnsent = false;
    isSaving = true;
    const answer = await store.save(structuredClone(layout)).catch(store.onNotSaved);
    isSaving = false;
    version++;
    if (isUnsent) return timer ? undefined : send();
    if (!answer?.layout) return;
    layout = normalLayout(answer.layout);
    store.onChange();
  }

  return { layout: (): Readonly<SidebarLayout> => layout, change, load, saveNow };
}
