// Recognises controls that do the same on many pages, such as an application's menu, so that each is clicked and
// captured once.
import type { Crawl } from './crawl-record.ts';
import type { InventoryEntry } from './page/record/collect-page.ts';
import { isCommitLabel, isDestructiveLabel } from './safety.ts';
import { hashString, kindOfPage, withoutMadeUp, withoutNumbers } from './url-identity.ts';

/** The name of a record in a label, as in "Quick edit “Rye bread”". */
const QUOTED = /“[^”]+”|„[^“”]+[“”]|«[^»]+»|"[^"]+"/g;

/** When so many rows of a list have opened something, the others aren't clicked. */
const ENOUGH_ROWS = 3;
const IN_ROW = /(?:^| )t[rd]\b/;
const ROW_PLACE = /((?:^| )tr[^ ]*?):nth-of-type\(\d+\)|\d+(?=[^ ]* > td)/g;

type Named = Pick<InventoryEntry, 'label' | 'icon' | 'kind' | 'selector'>;

/** Whether the control may submit a form or change something. What such a control does depends on the form. */
const maySend = ({ label, kind }: Named) =>
  kind === 'submit' || isCommitLabel(label) || isDestructiveLabel(label);

/** The page or frame that contains the control. */
interface Place {
  url: string;
  /** Equal for all views of a page, which have the same controls. */
  make: string;
}

export type KnownControls = ReturnType<typeof makeKnownControls>;

export function makeKnownControls({ pressed }: Crawl) {
  /**
   * Identifies a control without its position, because each row of a list has the same menu, and each text field the
   * same buttons.
   */
  function nameOf(control: Named): string {
    const { label, icon, kind, selector } = control;
    const place = maySend(control) ? selector : selector.split(' > ').slice(-2).join(' > ');
    const said = maySend(control) ? label : label.replace(QUOTED, '“”');
    return hashString(
      [said, icon, kind, withoutNumbers(place.replace(/:nth-of-type\(\d+\)/g, ''))].join('\n'),
    );
  }
  const placesOf = (control: Named, { url, make }: Place) =>
    [kindOfPage(url), make].map(
      (page) => `${nameOf(control)} ${hashString(withoutMadeUp(control.selector))} ${page}`,
    );

  /** Identifies a control in a list by its name, and by its column alone, because a cell's label is its content. */
  const rowsOf = (control: Named, { make }: Place) => [
    `${nameOf(control)} rows ${make}`,
    `${hashString(control.selector.replace(ROW_PLACE, '$1'))} column ${make}`,
  ];

  /** The keys added for the page's last control. */
  let added: string[] = [];
  function keep(key: string, effect: string) {
    if (!pressed.has(key)) added.push(key);
    pressed.set(key, effect);
  }

  function keepRow(control: Named, place: Place, effect: string) {
    const [rows = '', column = ''] = rowsOf(control, place);
    const leadsTo = /^navigate:(.+)/.exec(effect)?.[1];
    const kind = leadsTo && kindOfPage(leadsTo);
    if (!kind) keepAlike(rows, effect);
    else if (kind.includes('{id}')) keepAlike(column, `navigate:${kind}`);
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
    if (IN_ROW.test(control.selector)) keepRow(control, place, effect);
    return isKnown;
  }

  return {
    /** What a control does, if clicking it again would show nothing new. */
    effectOf: (control: Named, place: Place): string | undefined =>
      [...placesOf(control, place), ...rowsOf(control, place), `${nameOf(control)} everywhere`]
        .map((one) => pressed.get(one))
        .find((effect) => effect !== undefined),
    /** Stores what a control did. Returns whether it did exactly this before. */
    note(...noted: Parameters<typeof note>): boolean {
      added = [];
      return note(...noted);
    },
    /**
     * Like `note`, for controls inside a menu or dialog. They are forgotten together with the control that opened it.
     */
    noteInside: note,
    /** Forgets the last control and all inside what it opened, because its capture was interrupted. */
    forgetLast() {
      for (const key of added.splice(0)) pressed.delete(key);
    },
  };
}
