// What opens in the same way on many pages, such as a menu or the head of an application, is pressed and saved once.
import type { Crawl } from './crawl-record.ts';
import type { InventoryEntry } from './page/record/collect-page.ts';
import { isCommitLabel, isDestructiveLabel } from './safety.ts';
import { hashString, kindOfPage, withoutMadeUp, withoutNumbers } from './url-identity.ts';

/** Which record it is for, as in "Quick edit “Rye bread”". */
const QUOTED = /“[^”]+”|„[^“”]+[“”]|«[^»]+»|"[^"]+"/g;

/** Once so many rows of a list have opened something, each its own, the others need not. */
const ENOUGH_ROWS = 3;
const IN_ROW = /(?:^| )t[rd]\b/;
const ROW_PLACE = /((?:^| )tr[^ ]*?):nth-of-type\(\d+\)|\d+(?=[^ ]* > td)/g;

type Named = Pick<InventoryEntry, 'label' | 'icon' | 'kind' | 'selector'>;

/** "Save" sends something else from each form. */
const maySend = ({ label, kind }: Named) =>
  kind === 'submit' || isCommitLabel(label) || isDestructiveLabel(label);

/** The page or frame in which it stands. */
interface Place {
  url: string;
  /** The same for all views of a page: they have the same controls. */
  make: string;
}

export type KnownControls = ReturnType<typeof makeKnownControls>;

export function makeKnownControls({ pressed }: Crawl) {
  /** Wherever it stands among its like: each row of a list has the same menu, and each long text the same buttons. */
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

  /** Of a list, by what it is called there, and by its column alone: a cell is called by what it holds. */
  const rowsOf = (control: Named, { make }: Place) => [
    `${nameOf(control)} rows ${make}`,
    `${hashString(control.selector.replace(ROW_PLACE, '$1'))} column ${make}`,
  ];

  /** By the last control of a page that was noted. */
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
    /** What it does, where pressing it again would tell nothing new. */
    effectOf: (control: Named, place: Place): string | undefined =>
      [...placesOf(control, place), ...rowsOf(control, place), `${nameOf(control)} everywhere`]
        .map((one) => pressed.get(one))
        .find((effect) => effect !== undefined),
    /** Answers whether the same control has led to just this before. */
    note(...noted: Parameters<typeof note>): boolean {
      added = [];
      return note(...noted);
    },
    /** The same of what stands in a menu or dialog that the last control has opened: it is forgotten with that. */
    noteInside: note,
    /** What the last control has opened wasn't captured to its end: it has to be pressed again. */
    forgetLast() {
      for (const key of added.splice(0)) pressed.delete(key);
    },
  };
}
