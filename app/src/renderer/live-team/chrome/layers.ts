// What lies open over the page, and which of it Escape closes first: one thing at a time.

/** These hear Escape before anything else on the page does, also before a field that has the focus. */
const FIRST = ['linking', 'menu', 'task-picker', 'waiting', 'agent-settings', 'group'] as const;

/** The first that is open takes the key. */
const ORDER = [
  ...FIRST,
  'viewer',
  'palette',
  'new-agent',
  'whatsapp',
  'conversation-list',
  'command-box',
  'conversation',
] as const;
export type LayerName = (typeof ORDER)[number];

export interface Layer {
  isOpen(): boolean;
  /** May do nothing while it is busy; the key is taken all the same. */
  close(): void;
  /** Closes for something else that opens, and leaves the focus alone. Missing, `close` serves. */
  leave?(): void;
  /** While it is open, keys that nobody else takes do nothing. */
  holdsKeys?: boolean;
}

const layers = new Map<LayerName, Layer>();

export const joinLayers = (name: LayerName, layer: Layer) => void layers.set(name, layer);
export const isLayerOpen = (name: LayerName) => layers.get(name)?.isOpen() ?? false;
export const keysAreHeld = () => [...layers.values()].some((layer) => layer.holdsKeys && layer.isOpen());

/** False when nothing is open. */
export function closeTopLayer(among: readonly LayerName[] = ORDER): boolean {
  const top = among.map((name) => layers.get(name)).find((layer) => layer?.isOpen());
  top?.close();
  return top !== undefined;
}

export const closeFirstLayer = () => closeTopLayer(FIRST);

/** Makes room for something that opens. */
export function leaveLayers(...names: LayerName[]) {
  for (const name of names) {
    const layer = layers.get(name);
    if (layer?.isOpen()) (layer.leave ?? layer.close)();
  }
}
