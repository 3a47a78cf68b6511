// Fills a form with test values, and removes them again. Each value contains a marker if the field is long enough.
import { FILL_SENTINEL } from '../fill-marker.ts';
import { isSecretName } from '../secret-names.ts';
import { deepQ, rootOf } from './shared/deep.ts';
import { controlsOf } from './shared/plain.ts';
import { visible } from './shared/sight.ts';
import { norm, rendered, short } from './shared/text.ts';
import { patternValue } from './pattern-value.ts';

interface FillOptions {
  formIndex?: number;
  selector?: string;
  stampAttr?: string;
  maxFields?: number;
  sentinel?: string;
  noFillLabels?: string[];
  secretPatterns?: string[];
  paymentPatterns?: string[];
}

type Field = HTMLInputElement;
interface Original {
  element: HTMLElement;
  checked?: boolean;
  value?: string;
}
interface Passed {
  name: string;
  type: string;
  reason: string;
}

/** The fields' original values, kept here in case the answer of `swFillForm` is lost. */
const world = globalThis as unknown as { __qve2SwOriginals?: Original[] };

const FIELDS = 'input:not([type=hidden]), select, textarea, [contenteditable="true"]';
const GIVES_UP = /^(?:type|secret-or-payment|disabled|hidden|no-safe-option|pattern-.*|maxlength-.*)$/;
const PLAIN_VALUES: Record<string, string> = {
  date: '2000-01-01',
  'datetime-local': '2000-01-01T00:00',
  month: '2000-01',
  week: '2000-W01',
  time: '00:00',
  color: '#ff00ff',
  tel: '0000000000',
};

function typeOf(element: HTMLElement): string {
  if (element instanceof HTMLSelectElement) return 'select';
  if (element instanceof HTMLTextAreaElement) return 'textarea';
  if (element.isContentEditable) return 'contenteditable';
  return (element.getAttribute('type') || 'text').toLowerCase();
}

const numberOf = (text: string | null) => {
  const value = parseFloat(text ?? '');
  return Number.isFinite(value) ? value : undefined;
};

function quantityFor(field: Element): string {
  const [min, max, step] = ['min', 'max', 'step'].map((name) => numberOf(field.getAttribute(name)));
  let value = Math.max(1, min ?? 1);
  if (max !== undefined) value = Math.min(value, max);
  if (step && step > 0 && min !== undefined) value = min + Math.ceil((value - min) / step) * step;
  return String(value);
}

function valueFor(field: HTMLElement, type: string, marker: string): string | undefined {
  if (type === 'number') return quantityFor(field);
  if (type === 'email') return `${marker.toLowerCase()}@example.invalid`;
  if (type === 'url') return `https://example.invalid/${marker}`;
  if (PLAIN_VALUES[type]) return PLAIN_VALUES[type];
  const room = numberOf(field.getAttribute('maxlength'));
  const pattern = field.getAttribute('pattern');
  if (pattern) return patternValue(pattern, marker, room);
  return room !== undefined && room < marker.length ? undefined : marker;
}

function announce(element: HTMLElement) {
  for (const type of ['input', 'change']) element.dispatchEvent(new Event(type, { bubbles: true }));
}

function formOf({ formIndex, selector }: FillOptions): HTMLElement | null | undefined {
  if (typeof formIndex === 'number') return deepQ('form')[formIndex];
  return selector && !selector.includes(' >>> ') ? document.querySelector<HTMLElement>(selector) : null;
}

export function swFillForm(options: FillOptions = {}) {
  const form = formOf(options) as HTMLFormElement | null | undefined;
  if (!form) return { ok: false as const, reason: 'form-not-found' };
  if (!form.checkValidity || !form.elements) return { ok: false as const, reason: 'loose-container' };

  const marker = options.sentinel || FILL_SENTINEL;
  const compile = (patterns: string[] = []) => patterns.map((source) => new RegExp(source, 'i'));
  const noFill = compile(options.noFillLabels);
  const guarded = compile([...(options.secretPatterns ?? []), ...(options.paymentPatterns ?? [])]);
  const originals: Original[] = [];
  const filled: { name: string; type: string; value: string }[] = [];
  const skipped: Passed[] = [];
  const radiosMet = new Set<string>();

  function tick(field: Field, type: string, value: string) {
    originals.push({ element: field, checked: field.checked });
    field.checked = true;
    announce(field);
    filled.push({ name: field.getAttribute('name') || (type === 'radio' ? '' : field.id), type, value });
  }

  function write(element: HTMLElement, type: string, value: string, shown = value) {
    const field = element as Field;
    const isEditor = type === 'contenteditable';
    originals.push({ element, value: isEditor ? element.innerText : field.value });
    if (isEditor) element.innerText = value;
    else field.value = value;
    announce(element);
    filled.push({ name: field.getAttribute('name') || field.id, type, value: shown.slice(0, 60) });
  }

  /** Fills one field. Returns why the field was skipped, or "". */
  function fill(element: HTMLElement, type: string, isRequired: boolean): string {
    const field = element as Field;
    const says = ['name', 'id', 'autocomplete', 'placeholder'].map((name) => field.getAttribute(name) ?? '');
    if (/^(?:password|file|hidden|range)$/.test(type)) return 'type';
    if (says.some(isSecretName) || guarded.some((pattern) => pattern.test(says.join(' '))))
      return 'secret-or-payment';
    if (field.disabled || field.readOnly) return 'disabled';
    if (!visible(element)) return 'hidden';
    if (type === 'checkbox') {
      if (!isRequired || field.checked) return 'optional';
      tick(field, type, 'true');
    } else if (type === 'radio') fillRadio(field);
    else if (element instanceof HTMLSelectElement) {
      if (element.value && norm(element.selectedOptions[0]?.textContent)) return 'already-set';
      const option = [...element.options].find(
        ({ value, textContent }) => value && !noFill.some((pattern) => pattern.test(norm(textContent))),
      );
      if (!option) return 'no-safe-option';
      write(element, type, option.value, norm(option.textContent));
    } else {
      const value = valueFor(element, type, marker);
      if (value === undefined)
        return element.hasAttribute('pattern') ? 'pattern-unsatisfiable' : 'maxlength-shorter-than-marker';
      write(element, type, value);
    }
    return '';
  }

  function fillRadio(field: Field) {
    if (radiosMet.has(field.name)) return;
    const all = deepQ('input[type=radio]', form!) as Field[];
    const group = field.name ? all.filter(({ name }) => name === field.name) : [field];
    radiosMet.add(field.name);
    if (group.some(({ checked }) => checked) || !group.some(needed)) return;
    tick(field, 'radio', field.value || 'on');
  }

  let abandoned = '';
  for (const element of deepQ(FIELDS, form)) {
    if (filled.length >= (options.maxFields || 40)) break;
    const type = typeOf(element);
    if (/^(?:submit|button|reset|image)$/.test(type)) continue;
    const isRequired = needed(element as Field);
    const reason = fill(element, type, isRequired);
    if (!reason) continue;
    const hasId = !/^(?:optional|already-set)$/.test(reason);
    skipped.push({ name: element.getAttribute('name') || (hasId ? element.id : ''), type, reason });
    if (isRequired && GIVES_UP.test(reason)) {
      abandoned = `required-field-${reason}`;
      break;
    }
  }
  world.__qve2SwOriginals = originals;
  const told = { filled, skipped, originals_count: originals.length };
  if (abandoned) return { ok: false as const, reason: abandoned, abandoned: true, ...told };
  return {
    ok: true as const,
    ...told,
    ...validityOf(form),
    ...submitOf(form, options.stampAttr || 'data-qve2-swid'),
    action: form.getAttribute('action') ?? '',
    method: (form.getAttribute('method') || 'get').toLowerCase(),
  };
}

const needed = (field: Field) => field.required === true || field.getAttribute('aria-required') === 'true';

function validityOf(form: HTMLFormElement) {
  let valid = true;
  try {
    valid = form.checkValidity();
  } catch {
    // the page may have replaced `checkValidity`
  }
  const failing = valid
    ? undefined
    : (controlsOf(form) as Field[]).find(({ willValidate, validity }) => willValidate && !validity.valid);
  return { valid, validation_message: (failing?.validationMessage ?? '').slice(0, 160) };
}

/** Prepares the form's submit control for a click: closes an open list that may cover it and gives it a number. */
function submitOf(form: HTMLElement, stampAttr: string) {
  const SUBMITS = 'button[type=submit], input[type=submit], button:not([type]), [role=button]';
  const [submit] = deepQ(SUBMITS, form).filter(visible);
  if (!submit) return { submit_swid: '', submit_label: '', submit_occluded: false };
  let submit_occluded = false;
  try {
    const shape = { key: 'Escape', code: 'Escape', keyCode: 27, bubbles: true, cancelable: true };
    document.dispatchEvent(new KeyboardEvent('keydown', shape));
    (document.activeElement as HTMLElement | null)?.blur();
    submit.scrollIntoView({ block: 'center', behavior: 'instant' });
    const { left, top, width, height } = submit.getBoundingClientRect();
    const hit = rootOf(submit).elementFromPoint(Math.round(left + width / 2), Math.round(top + height / 2));
    submit_occluded = hit !== null && !submit.contains(hit);
  } catch {
    // if that can't be checked, assumes that nothing covers the control
  }
  if (!submit.getAttribute(stampAttr)) submit.setAttribute(stampAttr, 'fill');
  const label = rendered(submit) || (submit as Field).value || submit.getAttribute('aria-label');
  return {
    submit_swid: submit.getAttribute(stampAttr) ?? '',
    submit_label: short(label, 60),
    submit_occluded,
  };
}

type StoredPairs = Record<string, string>;

const storeOf = (name: 'localStorage' | 'sessionStorage') => {
  try {
    return globalThis[name];
  } catch {
    return undefined;
  }
};

export function swStorageSnapshot(): { local: StoredPairs; session: StoredPairs } {
  const pairsOf = (store?: Storage) =>
    Object.fromEntries(Object.keys(store ?? {}).map((key) => [key, store!.getItem(key) ?? '']));
  return { local: pairsOf(storeOf('localStorage')), session: pairsOf(storeOf('sessionStorage')) };
}

/** Restores a page's storage. Doesn't clear it first, since it may contain the owner's unsaved work. */
function restoreStore(store: Storage | undefined, before: StoredPairs): number {
  let changed = 0;
  try {
    for (const [key, value] of Object.entries(before))
      if (store && store.getItem(key) !== value) {
        store.setItem(key, value);
        changed++;
      }
    for (const key of Object.keys(store ?? {}))
      if (!Object.hasOwn(before, key)) {
        store?.removeItem(key);
        changed++;
      }
  } catch {
    // this store can't be restored, but of local and session storage the other one may be
  }
  return changed;
}

type StorageSnapshot = ReturnType<typeof swStorageSnapshot>;

export const swRestoreStorage = ({ local, session }: StorageSnapshot): number =>
  restoreStore(storeOf('localStorage'), local) + restoreStore(storeOf('sessionStorage'), session);

export function swClearFill({ storage }: { storage?: StorageSnapshot | null } = {}) {
  let restored = 0;
  for (const { element, checked, value = '' } of world.__qve2SwOriginals?.splice(0) ?? []) {
    try {
      const field = element as Field;
      if (checked !== undefined) field.checked = checked;
      else if (element.isContentEditable) element.innerText = value;
      else field.value = value;
      announce(element);
      restored++;
    } catch {
      // the element no longer exists
    }
  }
  const stored = storage ? swRestoreStorage(storage) : 0;
  return { restored, storage: stored, remaining_marker: /qve2sw/i.test(document.body?.outerHTML ?? '') };
}
