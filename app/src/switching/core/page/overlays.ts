// Closes the topmost layer of a page, such as a dialog or menu, and finds the controls in it.
import { controlText, PRESSABLE } from './shared/candidates.ts';
import { deepQ, forgetWalk } from './shared/deep.ts';
import { isPlainLayer, layersFor, OVERLAYS, stackZ, topmost } from './shared/stacking.ts';
import { short } from './shared/text.ts';

interface Vocabulary {
  CLOSER_LABELS?: string[];
  DESTRUCTIVE_LABELS?: string[];
}

/** The layers that the crawler can close. */
const CLOSABLE =
  'dialog[open], [popover]:popover-open, [role=dialog], [aria-modal="true"], .modal.show, .modal.in, ' +
  '[role=menu], [role=listbox], .dropdown-menu.show';
const CLOSERS = 'button, [role=button], a, [data-dismiss="modal"], [data-bs-dismiss="modal"], [aria-label]';
const CLOSER_WORDS = ['^(×|✕|✖|x|close|dismiss|cancel|סגור|ביטול|סגירה)$'];

function openLayers() {
  return layersFor(CLOSABLE).filter((layer) => {
    const { width, height } = layer.getBoundingClientRect();
    return width > 2 && height > 2 && getComputedStyle(layer).visibility !== 'hidden';
  });
}

function closeByItself(layer: HTMLElement): boolean {
  if (layer instanceof HTMLDialogElement) layer.close();
  else if (layer.matches('[popover]:popover-open')) layer.hidePopover();
  else return false;
  return true;
}

function pressEscape() {
  const shape = { key: 'Escape', code: 'Escape', keyCode: 27, which: 27, bubbles: true, cancelable: true };
  document.activeElement?.dispatchEvent(new KeyboardEvent('keydown', shape));
  document.dispatchEvent(new KeyboardEvent('keydown', shape));
  document.body?.dispatchEvent(new KeyboardEvent('keyup', shape));
}

/** Whether a control closes its layer. The whole label must say so: "Close deal" changes something. */
function isCloser(element: HTMLElement, closers: RegExp[], destructive: RegExp[]): boolean {
  const { width, height } = element.getBoundingClientRect();
  if (width <= 2 || height <= 2 || width > 160) return false;
  const label = controlText(element);
  if (label.length > 12) return false;
  if (!label) {
    const dismisses = element.getAttribute('data-dismiss') || element.getAttribute('data-bs-dismiss');
    const says = `${element.getAttribute('class') ?? ''} ${dismisses ?? ''}`;
    return /close|dismiss|סגור/i.test(says) && deepQ('svg, i, span[class*="icon" i]', element).length > 0;
  }
  const isPlainCancel = /^(?:cancel|ביטול)$/i.test(label);
  if (!isPlainCancel && destructive.some((pattern) => pattern.test(label))) return false;
  return closers.some((pattern) => pattern.test(label));
}

export function swDismissOverlay({ safety = {} }: { safety?: Vocabulary } = {}) {
  const compile = (patterns: string[]) => patterns.map((source) => new RegExp(source, 'i'));
  const closers = compile(safety.CLOSER_LABELS ?? CLOSER_WORDS);
  const destructive = compile(safety.DESTRUCTIVE_LABELS ?? []);
  const layers = openLayers();
  const before = layers.length;
  const top = topmost(layers);
  if (top && closeByItself(top)) {
    const after = openLayers().length;
    return { before, after, clicked: 0, dismissed: after < before, native: true };
  }
  pressEscape();
  let clicked = 0;
  if (before) {
    const scope = topmost(openLayers());
    const found = deepQ(CLOSERS, scope).filter((one) => isCloser(one, closers, destructive));
    for (const element of found.slice(0, 2)) {
      try {
        element.click();
        clicked++;
      } catch {
        // this control can't be clicked, but the next one may close the layer
      }
    }
  }
  forgetWalk();
  const after = openLayers().length;
  return { before, after, clicked, dismissed: after < before || after === 0 };
}

function isShown(element: Element): boolean {
  const { width, height } = element.getBoundingClientRect();
  const { display, visibility, opacity } = getComputedStyle(element);
  const isDrawn = display !== 'none' && visibility !== 'hidden' && Number(opacity || 1) > 0.02;
  return width >= 2 && height >= 2 && isDrawn;
}

/** The topmost dialog or menu among those that can't be recognised by their role or class. */
function plainLayer(): HTMLElement | undefined {
  const layers = deepQ('div, section, aside')
    .slice(0, 1501)
    .filter((one) => isPlainLayer(one, 0.15) && isShown(one))
    .map((layer) => ({ layer, height: stackZ(layer) }))
    .filter(({ height }) => height >= 100);
  const highest = Math.max(...layers.map(({ height }) => height));
  return layers.find(({ height }) => height === highest)?.layer;
}

/** The controls in the topmost dialog or menu, without those that got no number because there were too many. */
export function swOverlayControls(stampAttr = 'data-qve2-swid', maxItems = 40) {
  const attribute = stampAttr || 'data-qve2-swid';
  const named = layersFor(`${OVERLAYS}, .ant-drawer-content, .popover.show, .offcanvas.show`).filter(isShown);
  const overlay = topmost(named) ?? plainLayer();
  if (!overlay) return { found: false, controls: [] };
  const first = (overlay.getAttribute('class') ?? '').split(' ')[0];
  return {
    found: true,
    selector: overlay.tagName.toLowerCase() + (first && `.${first}`),
    controls: deepQ(PRESSABLE, overlay)
      .filter((one) => isShown(one) && one.hasAttribute(attribute))
      .slice(0, maxItems || 40)
      .map((one) => ({
        swid: one.getAttribute(attribute) ?? '',
        label: short(controlText(one), 80),
        role: one.getAttribute('role') ?? '',
        tag: one.tagName.toLowerCase(),
      })),
  };
}
