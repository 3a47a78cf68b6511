// Recognises controls that do the same on many pages, such as a menu's, to click and capture each only once.
import type { Crawl } from './crawl-record.ts';
import type { InventoryEntry } from './page/record/collect-page.ts';
import { isCommitLabel, isDestructiveLabel } from './safety.ts';
import { hashString, kindOfPage, withoutMadeUp, withoutNumbers } from './url-identity.ts';

/** The name of a record within a label, as in "Quick edit “Rye bread”". */
const QUOTED = /“[^”]+”|„[^“”]+[“”]|«[^»]+»|"[^"]+"/g;

/** If the same control has done the same in this many rows of a list, it isn't clicked in the other rows. */
const ENOUGH_ROWS = 3;
const IN_ROW = /(?:^| )t[rd]\b/;
const ROW_PLACE = /((?:^| )tr[^ ]*?):nth-of-type\(\d+\)|\d+(?=[^ ]* > td)/g;

type Named = Pick<InventoryEntry, 'label' | 'icon' | 'kind' | 'selector'> & { tag?: string };

/** Whether the control is itself a row of a list, such as a contact. */
const isRow = ({ tag }: Named) => tag === 'tr';
/** The control's selector without the place of its row. */
const columnOf = (control: Named) =>
  isRow(control) ? control.selector.replace(/\d+\)?$/, '') : control.selector.replace(ROW_PLACE, '$1');

/** Whether the control may submit a form or change something. The effect of such a control depends on its form. */
const maySend = ({ label, kind }: Named) =>
  kind === 'submit' || isCommitLabel(label) || isDestructiveLabel(label);

/** The page or frame that contains a control. */
interface Place {
  url: string;
  /**
   * Identifies the page by its kind, its columns and its fields. The same for all addresses that differ only in the
   * query, since these pages have the same controls.
   */
  structure: string;
}

export type KnownControls = ReturnType<typeof makeKnownControls>;

export function makeKnownControls({ pressed }: Crawl) {
  /** Identifies a control by its name, kind and selector, without positions: all rows of a list have the same menu. */
  function nameOf(control: Named): string {
    const { label, icon, kind, selector } = control;
    const place = maySend(control) ? selector : selector.split(' > ').slice(-2).join(' > ');
    const said = maySend(control) ? label : label.replace(QUOTED, '“”');
    return hashString(
      [said, icon, kind, withoutNumbers(place.replace(/:nth-of-type\(\d+\)/g, ''))].join('\n'),
    );
  }
  const placesOf = (control: Named, { url, structure }: Place) =>
    [kindOfPage(url), structure].map(
      (page) => `${nameOf(control)} ${hashString(withoutMadeUp(control.selector))} ${page}`,
    );

  /** Two ways to recognise a control that every row of a list has: by name, or by column if each has another label. */
  const rowsOf = (control: Named, { structure }: Place) => [
    `${nameOf(control)} rows ${structure}`,
    `${hashString(columnOf(control))} column ${structure}`,
  ];

  /** The keys stored since the last click outside menus and dialogs, for `forgetLast`. */
  let added: string[] = [];
  function keep(key: string, effect: string) {
    if (!pressed.has(key)) added.push(key);
    pressed.set(key, effect);
  }

  function keepRow(control: Named, place: Place, effect: string) {
    const [rows = '', column = ''] = rowsOf(control, place);
    const [, how = '', leadsTo] = /^(navigate|frame):(.+)/.exec(effect) ?? [];
    const kind = leadsTo && kindOfPage(leadsTo);
    if (!kind) keepAlike(rows, effect);
    else if (kind.includes('{id}')) keepAlike(column, `${how}:${kind}`);
  }

  function keepAlike(rows: string, effect: string) {
    let count = 1;
    while (pressed.has(`${rows} ${effect} ${count}`)) count++;
    keep(`${rows} ${effect} ${count}`, effect);
    if (count >= ENOUGH_ROWS) keep(rows, effect);
  }

  function note(control: Named, place: Place, effect: string, shown: string[]): boolean {
    const outcome = hashString([effect, ...new Set(shown.toSorted())].join('\n'));
    const name = nameOf(control);
    const isKnown = pressed.has(`${name} ${outcome}`);
    keep(`${name} ${outcome}`, effect);
    for (const one of placesOf(control, place)) keep(one, effect);
    if (isKnown) keep(`${name} everywhere`, effect);
    if (isRow(control) || IN_ROW.test(control.selector)) keepRow(control, place, effect);
    return isKnown;
  }

  return {
    /** The effect of a control, if it is known from an earlier click. Undefined if the control must be clicked. */
    effectOf: (control: Named, place: Place): string | undefined =>
      [...placesOf(control, place), ...rowsOf(control, place), `${nameOf(control)} everywhere`]
        .map((one) => pressed.get(one))
        .find((effect) => effect !== undefined),
    /** Stores what a click on a control did. Returns whether the same control did exactly the same before. */
    note(...noted: Parameters<typeof note>): boolean {
      added = [];
      return note(...noted);
    },
    /** Like `note`, for controls inside a menu or dialog. `forgetLast` also forgets these controls. */
    noteInside: note,
    /** Forgets the last control, and all controls inside what it opened, because their capture was interrupted. */
    forgetLast() {
      for (const key of added.splice(0)) pressed.delete(key);
    },
  };
}
