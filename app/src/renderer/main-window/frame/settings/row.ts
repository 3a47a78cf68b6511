// Builds a row of the settings from a description.
import { busyButton } from '../../../controls/busy-button.ts';
import { earlierChangesNote } from '../../../controls/earlier-changes-note.ts';
import { onOff } from '../../../controls/on-off.ts';
import { oneWrite, sayWhy } from '../../../controls/one-write.ts';
import { settingRow, type SettingRow } from '../../../controls/setting-row.ts';
import { openCopy, type WorkingCopy } from '../../../controls/working-copy.ts';
import { iconEl } from '../../../look/icons.ts';
import { button, el } from '../../../shared/element.ts';
import { isComposing } from '../../../shared/keys.ts';
import { localize } from '../../../words/bound-texts.ts';
import { friendlyError } from '../../../words/failure-sentences.ts';
import { t, type WordKey } from '../../../words/lookup.ts';
import { destinations, type DestinationId } from '../../ground/layout/index.ts';
import { panelCopy } from '../../ground/panel-copy.ts';
import { leaveTo } from './leave.ts';
import { readFailed, type Reading } from './read-state.ts';

export interface Row {
  element: HTMLElement;
  /** Texts whose English versions the search also finds. */
  keys: WordKey[];
}

interface RowData<Value> {
  id?: string;
  label: WordKey;
  about?: WordKey;
  search?: WordKey[];
  /** True if the setting applies to this computer only. */
  local?: boolean;
  /** True if the control stands below the text, across the whole row. */
  wide?: boolean;

  reads?: Reading<Value>;
  /** The row is shown only if this returns true. */
  shownIf?(value: Value): boolean;
  /** A description that depends on the value, in place of `about`. */
  says?: Line<Value>;
  status?: Line<Value>;

  toggle?: Toggle<Value>;
  field?: Field<Value>;
  action?: Action<Value>;
  /** A button that opens another place. A row with nothing else is hidden until that place is available. */
  leads?: { id?: string; label?: WordKey; to: DestinationId | (() => unknown) };
  /** Builds any other control. The returned function paints the value. */
  fill?(parts: SettingRow): Painter<Value> | void;
}

type Painter<Value> = (value: Value) => void;

interface Line<Value> {
  id?: string;
  text(value: Value): string;
}

/** A switch in a row. `write` saves it and must hand the saved value to `RowData.reads`, which repaints the row. */
interface Toggle<Value> {
  id: string;
  isOn(value: Value): boolean;
  locked?(value: Value): boolean;
  write(isOn: boolean): Promise<void>;
  fallback?: WordKey;
}

interface Field<Value> {
  id: string;
  type?: 'email';
  maxLength: number;
  text(value: Value): string;
  placeholder?(value: Value): string;
  /** True if an emptied field returns to its old text without saving. */
  required?: boolean;
  write(text: string): Promise<void>;
  refusal?: WordKey;
}

interface Action<Value> {
  id: string;
  label: WordKey;
  icon?: string;
  danger?: boolean;
  /** True if the action changes something, so that the row gets the mark of a saved change. */
  saves?: boolean;
  locked?(value: Value): boolean;
  run(): unknown;
}

export function row<Value = never>(data: RowData<Value>): Row {
  const { label, about, reads, says, status, toggle, field, action, leads, shownIf } = data;
  const parts = settingRow(
    () => t(label),
    about && (() => t(about)),
    data.local ? () => t('device_label') : undefined,
  );
  const element = parts.row;
  if (data.id) element.id = data.id;
  element.classList.toggle('wide', Boolean(data.wide));
  element.hidden = Boolean(shownIf);
  parts.description.hidden = !about && !says;

  const painters = [
    shownIf && ((value: Value) => void (element.hidden = !shownIf(value))),
    says && line(parts.description, says),
    status && line(parts.text.appendChild(el('p', 'set-status')), status),
    toggle && addToggle(parts, label, toggle, reads),
    field && addField(parts, label, field),
    action && addAction(parts, action),
    data.fill?.(parts),
  ];
  if (leads) addWay(parts, leads, { isAll: !reads });
  if (reads && says) sayLoading(parts.description, reads);
  if (reads) {
    reads.onChange(() => {
      const value = reads.value();
      if (value === undefined || reads.state().is !== 'known') return;
      for (const paint of painters) paint?.(value);
    });
    showReadState(element, reads);
  }
  return { element, keys: [label, ...(about ? [about] : []), ...(data.search ?? [])] };
}

/** Shows "Loading …" until the first answer. CSS delays this text, so that it doesn't flash with a quick answer. */
function sayLoading<Value>(place: HTMLElement, reads: Reading<Value>) {
  paint();
  reads.onChange(paint);

  function paint() {
    if (reads.value() !== undefined) return place.classList.remove('set-loading');
    const isWaiting = reads.state().is === 'waiting';
    place.classList.toggle('set-loading', isWaiting);
    localize(place, () => (isWaiting ? t('loading_short') : ''));
  }
}

/** Locks the row's controls until its value was read. If that fails, the row says so and offers a retry. */
export function showReadState<Value>(row: HTMLElement, reads: Reading<Value>) {
  paint();
  reads.onChange(paint);

  function paint() {
    const state = reads.state();
    row.dataset.read = state.is;
    row.querySelector('.set-control')?.toggleAttribute('disabled', state.is !== 'known');
    const note = row.querySelector('.set-unread');
    const hadFocus = note?.contains(document.activeElement);
    note?.remove();
    if (state.is === 'failed') row.querySelector('.set-text')?.append(unreadNote(state.failure));
    if (hadFocus) focusWithin(row);
  }
}

function unreadNote(failure: unknown) {
  const sentence = el('span', '', () => t('set_not_read'));
  localize(sentence, () => friendlyError(failure), 'tip');
  const note = el('p', 'set-unread');
  note.append(
    sentence,
    busyButton('tiny-btn', () => t('request_retry'), readFailed),
  );
  return note;
}

/** Call this when the row's focused element was removed. Focuses the row's first control, or else the row itself. */
export function focusWithin(row: HTMLElement) {
  row.tabIndex = -1;
  (row.querySelector<HTMLElement>(':is(button, input):enabled') ?? row).focus();
}

function line<Value>(place: HTMLElement, { id, text }: Line<Value>): Painter<Value> {
  if (id) place.id = id;
  return (value) => localize(place, () => text(value));
}

function addToggle<Value>(
  { slot }: SettingRow,
  name: WordKey,
  { id, isOn, locked, write, fallback }: Toggle<Value>,
  reads?: Reading<Value>,
): Painter<Value> {
  const control = onOff({
    name,
    fallback,
    async write(wanted) {
      await write(wanted);
      const value = reads?.value();
      return value !== undefined && isOn(value);
    },
  });
  control.box.id = id;
  slot.append(control.toggle);
  return (value) => control.show(isOn(value), { locked: locked?.(value) });
}

/** A text field, saved when the owner leaves it or presses Enter. Unfinished text is kept after a restart too. */
function addField<Value>(
  { row, slot, text: about }: SettingRow,
  name: WordKey,
  field: Field<Value>,
): Painter<Value> {
  const { id, type = 'text', maxLength, required, refusal } = field;
  const input = Object.assign(el('input'), { id, type, maxLength, autocomplete: 'off', spellcheck: false });
  input.dir = type === 'email' ? 'ltr' : 'auto';
  slot.append(localize(input, () => t(name), 'ariaLabel'));
  let saved = '';
  let copy: WorkingCopy<{ text: string }> | undefined;
  let line: HTMLElement | null = null;
  const isEdited = () => input.value !== saved;
  function end() {
    copy?.end();
    input.value = saved;
  }

  input.oninput = () => copy?.change({ text: input.value });
  input.onkeydown = (event) => {
    if (isComposing(event)) return;
    if (event.key === 'Escape' && isEdited()) {
      event.preventDefault(); // Escape only discards the typed text; the settings stay open
      event.stopPropagation();
      end();
      sayWhy(input, null);
    }
    if (event.key !== 'Enter') return;
    row.tabIndex = -1;
    row.focus();
  };
  input.onblur = async () => {
    if (!isEdited() || input.readOnly) return;
    const text = input.value.trim();
    if (!input.checkValidity()) {
      input.focus();
      return sayWhy(input, () => t('set_email_invalid'));
    }
    if (text !== saved && (text || !required)) {
      input.readOnly = true;
      await oneWrite(input, () => field.write(text), { refusal });
      input.readOnly = false;
    }
    end();
  };
  return (value) => {
    const isInHand = isEdited() && (document.activeElement === input || input.readOnly);
    saved = field.text(value);
    if (isInHand) copy?.mergeRecord({ text: saved });
    else {
      // opens the stored unfinished text anew each time: it belongs to the account and business that are open now
      copy = openCopy(panelCopy('settings', 'setting', id), { text: saved });
      input.value = copy.value().text;
      line?.remove();
      line = earlierChangesNote(copy, end);
      if (line) about.append(line);
    }
    input.placeholder = field.placeholder?.(value) ?? '';
  };
}

function addAction<Value>({ slot }: SettingRow, action: Action<Value>): Painter<Value> {
  const { id, label, icon, danger, saves = false, locked, run } = action;
  const control = button(danger ? 'danger' : '', undefined, () => oneWrite(control, run, { marks: saves }));
  control.id = id;
  control.append(el('span', '', () => t(label)));
  if (icon) control.append(iconEl(icon, 14));
  slot.append(control);
  return (value) => void (control.disabled = locked?.(value) ?? false);
}

function addWay(
  { row, slot }: SettingRow,
  { id, label = 'open', to }: NonNullable<RowData<never>['leads']>,
  { isAll }: { isAll: boolean },
) {
  const way = button(
    '',
    () => t(label),
    () => leaveTo(to),
  );
  if (id) way.id = id;
  // placed outside the slot, which is disabled when the row can't be read: this button works all the same
  slot.after(way);
  if (typeof to !== 'function') showOnceOffered(isAll ? row : way, to);
}

export function showOnceOffered(element: HTMLElement, id: DestinationId) {
  element.hidden = !destinations.has(id);
  destinations.onOffered((offered) => offered === id && (element.hidden = false));
}
