// Boxes that are open over the page, and the order in which Escape closes them, one at a time.

/** Layers that get Escape before anything else on the page, even before a focused field. */
const FIRST = ['linking', 'menu', 'task-picker', 'waiting', 'agent-settings', 'group'] as const;

/** Escape closes the first open layer in this list. */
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

interface Layer {
  isOpen(): boolean;
  /** Closes the layer when Escape is pressed. A busy layer may stay open; Escape counts as handled anyway. */
  close(): void;
  /** Closes the layer to make room for another one, without moving the focus. If missing, `close` is used. */
  leave?(): void;
  /** True if the page's shortcuts are off while this layer is open. */
  holdsKeys?: boolean;
}

const layers = new Map<LayerName, Layer>();

export const joinLayers = (name: LayerName, layer: Layer) => void layers.set(name, layer);
export const isLayerOpen = (name: LayerName) => layers.get(name)?.isOpen() ?? false;
export const keysAreHeld = () => [...layers.values()].some((layer) => layer.holdsKeys && layer.isOpen());

/** Closes the topmost open layer of `among`. False if none is open. */
export function closeTopLayer(among: readonly LayerName[] = ORDER): boolean {
  const top = among.map((name) => layers.get(name)).find((layer) => layer?.isOpen());
  top?.close();
  return top !== undefined;
}

export const closeFirstLayer = () => closeTopLayer(FIRST);

/** Closes the named layers to make room for another. */
export function leaveLayers(...names: LayerName[]) {
  for (const name of names) {
    const layer = layers.get(name);
    if (layer?.isOpen()) (layer.leave ?? layer.close)();
  }
}
