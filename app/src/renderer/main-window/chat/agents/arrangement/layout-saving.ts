// Reads and saves the sidebar arrangement of one business. A save replaces the whole record, so it always starts from a
// copy that was read from the platform.
import {
  normalLayout,
  type LayoutChange,
  type SidebarLayout,
} from '../../../../../shared/records/sidebar-layout.ts';

interface LayoutStore {
  read(): Promise<{ layout?: unknown }>;
  save(layout: SidebarLayout): Promise<{ layout?: unknown }>;
  /** Called after a change by the owner and after a save, but not after `load`, whose caller redraws. */
  onChange(): void;
  onNotSaved(): void;
}

/** Changes within this time are saved together. */
const QUIET_MS = 350;

export type LayoutKeeper = ReturnType<typeof keepLayout>;

export function keepLayout(store: LayoutStore) {
  let layout = normalLayout();
  let isRead = false;
  /** Changes not sent yet. A save applies them to the platform's latest copy, which another device may have changed. */
  let unsent: LayoutChange[] = [];
  let isSaving = false;
  /** True while a save reads the latest copy, before it has sent anything. */
  let isReading = false;
  /** Grows with every change and save, so that `load` can ignore an answer that is older. */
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

  /** Reads the arrangement again. A failed read changes nothing; the next read catches up. */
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

  /** Saves at once instead of after `QUIET_MS`. */
  async function saveNow() {
    if (!timer) return;
    clearTimeout(timer);
    timer = undefined;
    if (isRead) return send();
    await load();
    if (isRead) store.onChange();
    else store.onNotSaved();
  }

  /** Saves while the page is closing, when there is no time to read the latest copy first. */
  function saveLast() {
    if (isRead && (unsent.length || isReading)) store.save(structuredClone(layout)).catch(() => {});
  }

  /** Sends one save at a time, as two could arrive in the wrong order. `fresh` is a copy that was read just now. */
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
