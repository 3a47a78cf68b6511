/**
 * Functions that run inside the page that an agent controls. They are sent as source text, so each may use only its
 * arguments and what every page has.
 */

interface SnapshotElement {
  i: number;
  tag: string;
  role: string;
  type: string;
  text: string;
  /** `x` and `y`: the middle of the element. */
  x: number;
  y: number;
}

export interface PageSnapshot {
  elements: SnapshotElement[];
  text: string;
  title: string;
  url: string;
  snapshot_id: string;
  scroll_y: number;
  doc_height: number;
  viewport_height: number;
  at_bottom: boolean;
}

export interface PageAnswer {
  ok: boolean;
  detail: string;
  stale_observation?: true;
  code?: string;
}

type Resolve = (
  index: number | null,
  snapshotId: string,
) => { element: HTMLElement; stale?: undefined } | { element?: undefined; stale: PageAnswer };

/** Lists the links, buttons and fields in view, and marks each with its index and the snapshot's id. */
function pageSnapshot(snapshotId: string): PageSnapshot {
  const joined = (text: string) => text.replace(/\s+/g, ' ').trim();
  for (const old of document.querySelectorAll('[data-qve2-testidx]')) {
    old.removeAttribute('data-qve2-testidx');
    old.removeAttribute('data-qve2-snap');
  }
  const wanted =
    'a, button, input, select, textarea, [role=button], [role=link], [role=tab], [role=menuitem], [role=checkbox], [role=switch], [role=combobox], [onclick], summary, label';
  const elements: SnapshotElement[] = [];
  for (const element of document.querySelectorAll<HTMLElement>(wanted)) {
    if (elements.length === 60) break;
    const { left, top, right, bottom, width, height } = element.getBoundingClientRect();
    const isOutside = bottom < 0 || top > innerHeight || right < 0 || left > innerWidth;
    const { visibility, display, opacity } = getComputedStyle(element);
    const isHidden = visibility === 'hidden' || display === 'none' || Number(opacity) < 0.05;
    if (width < 4 || height < 4 || isOutside || isHidden) continue;

    const attribute = (name: string) => element.getAttribute(name) ?? '';
    const isSecret =
      attribute('type').toLowerCase() === 'password' || /password/i.test(attribute('autocomplete'));
    const value = isSecret ? '' : String((element as HTMLInputElement).value ?? '');
    const text = [
      attribute('aria-label'),
      element.innerText ?? '',
      value,
      attribute('placeholder'),
      attribute('title'),
    ]
      .map(joined)
      .find(Boolean);
    const i = elements.length;
    element.setAttribute('data-qve2-testidx', String(i));
    element.setAttribute('data-qve2-snap', snapshotId);
    const tag = element.tagName.toLowerCase();
    elements.push({
      i,
      tag,
      role: attribute('role') || tag,
      type: attribute('type'),
      text: (text ?? '').slice(0, 120),
      x: Math.round(left + width / 2),
      y: Math.round(top + height / 2),
    });
  }

  const content = document.querySelector<HTMLElement>(
    'main, article, [role=main], #main, #content, .content',
  );
  const readable = (content?.innerText ?? '').length > 200 ? content : document.body;
  const page = document.documentElement;
  const docHeight = Math.max(document.body?.scrollHeight ?? 0, page.scrollHeight);
  return {
    elements,
    text: joined(readable?.innerText ?? '').slice(0, 2200),
    title: document.title,
    url: location.href,
    snapshot_id: snapshotId,
    scroll_y: Math.round(scrollY),
    doc_height: Math.round(docHeight),
    viewport_height: innerHeight,
    at_bottom: scrollY + innerHeight >= docHeight - 4,
  };
}

/** Finds an element of the snapshot. `pageClick` and `pageFill` get this function as their first argument. */
function resolveObserved(index: number | null, snapshotId: string): ReturnType<Resolve> {
  const element = document.querySelector<HTMLElement>(`[data-qve2-testidx="${Number(index ?? NaN)}"]`);
  if (element && (!snapshotId || element.getAttribute('data-qve2-snap') === snapshotId)) return { element };
  const detail = `element ${index} is not from the current snapshot (page changed? take a new snapshot)`;
  return { stale: { ok: false, stale_observation: true, code: 'stale_observation', detail } };
}

function pageClick(resolve: Resolve, index: number | null, snapshotId: string): PageAnswer {
  const { element, stale } = resolve(index, snapshotId);
  if (!element) return stale;
  element.scrollIntoView({ block: 'center', inline: 'center', behavior: 'instant' });
  const { left, top, width, height } = element.getBoundingClientRect();
  const at = { bubbles: true, cancelable: true, clientX: left + width / 2, clientY: top + height / 2 };
  element.dispatchEvent(new PointerEvent('pointerdown', at));
  element.dispatchEvent(new MouseEvent('mousedown', at));
  element.focus({ preventScroll: true }); // a real click focuses the element too, so that the agent can type next
  element.dispatchEvent(new PointerEvent('pointerup', at));
  element.dispatchEvent(new MouseEvent('mouseup', at));
  element.click();
  return { ok: true, detail: `clicked ${element.tagName.toLowerCase()}` };
}

function pageFill(
  resolve: Resolve,
  index: number | null,
  text: string,
  submit: boolean,
  snapshotId: string,
): PageAnswer {
  const { element, stale } = resolve(index, snapshotId);
  if (!element) return stale;
  element.scrollIntoView({ block: 'center', behavior: 'instant' });
  element.focus();
  const tellChange = () => {
    element.dispatchEvent(new Event('input', { bubbles: true }));
    element.dispatchEvent(new Event('change', { bubbles: true }));
  };

  if (element instanceof HTMLSelectElement) {
    const option = [...element.options].find((one) => one.value === text || one.label.trim() === text);
    if (!option) return { ok: false, detail: `no option matching "${text}"` };
    element.value = option.value;
    tellChange();
    return { ok: true, detail: `selected ${option.label}` };
  }
  if (element.isContentEditable) {
    document.execCommand('selectAll');
    document.execCommand('insertText', false, text);
    return { ok: true, detail: 'typed into editor' };
  }
  if (!(element instanceof HTMLInputElement || element instanceof HTMLTextAreaElement))
    return { ok: false, detail: `element ${index} is not editable` };

  // sets the value through the prototype's setter, so that web frameworks notice the change
  const kind = element instanceof HTMLTextAreaElement ? HTMLTextAreaElement : HTMLInputElement;
  Object.getOwnPropertyDescriptor(kind.prototype, 'value')?.set?.call(element, text);
  tellChange();
  if (submit && element.form) {
    try {
      element.form.requestSubmit();
    } catch {
      // a form that can't be submitted keeps the typed text
    }
  } else if (submit) {
    const enter = { key: 'Enter', code: 'Enter', keyCode: 13, which: 13, bubbles: true, cancelable: true };
    for (const name of ['keydown', 'keypress', 'keyup'])
      element.dispatchEvent(new KeyboardEvent(name, enter));
  }
  return { ok: true, detail: 'typed' };
}

/** Calls a function's source, with the values as JSON, so that no text of a page or an agent becomes code. */
const called = (source: string, ...values: unknown[]) =>
  `(${source})(${values.map((value) => JSON.stringify(value ?? null)).join(', ')})`;

const withResolver = (source: string, ...values: unknown[]) =>
  called(`(...given) => (${source})(${String(resolveObserved)}, ...given)`, ...values);

export const snapshotScript = (snapshotId: string) => called(String(pageSnapshot), snapshotId);

export const clickScript = (index: number | null, snapshotId: string) =>
  withResolver(String(pageClick), index, snapshotId);

export const fillScript = (index: number | null, text: string, submit: boolean, snapshotId: string) =>
  withResolver(String(pageFill), index, text, submit, snapshotId);
