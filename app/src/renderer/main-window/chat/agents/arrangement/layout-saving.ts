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
  /** Not on their way yet. Other devices and agents arrange too, so they are made to the copy that is there by then. */
  let unsent: LayoutChange[] = [];
  let isSaving = false;
  /** For the save that is under way; nothing of it has left. */
  let isReading = false;
  /** Grows whenever the window's copy may have become newer than an answer that is under way. */
  let version = 0;
  let timer: ReturnType<typeof setTimeout> | undefined;

  function change(apply: LayoutChange) {
    layout = changed(layout, [apply]);
    unsent.push(apply);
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
    if (asked === version && !unsent.length && !isSaving) layout = normalLayout(answer.layout);
  }

  function takeFirstCopy(copy: unknown) {
    layout = changed(copy, unsent);
    isRead = true;
    if (!timer) void send(copy);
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

  /** The page ends, and there is no time left to read again. */
  function saveLast() {
    if (isRead && (unsent.length || isReading)) store.save(structuredClone(layout)).catch(() => {});
  }

  /** One at a time: two could reach the platform in the wrong order. `fresh` was read just now. */
  async function send(fresh?: unknown): Promise<void> {
    if (!unsent.length || isSaving) return;
    const changes = unsent;
    unsent = [];
    isSaving = isReading = true;
    const reading = fresh ? Promise.resolve({ layout: fresh }) : store.read();
    const answer = await reading
      .finally(() => (isReading = false))
      .then(({ layout: now }) => store.save(changed(now, changes)))
      .catch(store.onNotSaved);
    isSaving = false;
    version++;
    if (answer?.layout) layout = changed(answer.layout, unsent);
    if (unsent.length) return timer ? undefined : send();
    if (answer?.layout) store.onChange();
  }

  return { layout: (): Readonly<SidebarLayout> => layout, change, load, saveNow, saveLast };
}

function changed(copy: unknown, changes: LayoutChange[]): SidebarLayout {
  const next = normalLayout(structuredClone(copy));
  for (const apply of changes) apply(next);
  return normalLayout(next);
}
