// What opens in the same way on many pages, such as a menu or the head of an application, is pressed and saved once.
import type { Crawl } from './crawl-record.ts';
import type { InventoryEntry } from './page/record/collect-page.ts';
import { hashString, kindOfPage } from './url-identity.ts';

type Named = Pick<InventoryEntry, 'label' | 'icon' | 'kind' | 'selector'>;

export type KnownControls = ReturnType<typeof makeKnownControls>;

export function makeKnownControls({ pressed }: Crawl) {
  /** Wherever it stands among its like: each row of a list has the same menu. */
  const nameOf = ({ label, icon, kind, selector }: Named) =>
    hashString([label, icon, kind, selector.replace(/:nth-of-type\(\d+\)/g, '')].join('\n'));
  const onKind = (control: Named, url: string) =>
    `${nameOf(control)} ${hashString(control.selector)} ${kindOfPage(url)}`;

  return {
    /** What it does, where pressing it again would tell nothing new. */
    effectOf: (control: Named, url: string): string | undefined =>
      pressed.get(onKind(control, url)) ?? pressed.get(`${nameOf(control)} everywhere`),
    /** Answers whether the same control has led to just this before. */
    note(control: Named, url: string, effect: string, shown: string[]): boolean {
      const outcome = hashString([effect, ...new Set(shown.toSorted())].join('\n'));
      const name = nameOf(control);
      const isKnown = pressed.has(`${name} ${outcome}`);
      pressed.set(`${name} ${outcome}`, effect);
      pressed.set(onKind(control, url), effect);
      if (isKnown) pressed.set(`${name} everywhere`, effect);
      return isKnown;
    },
  };
}
