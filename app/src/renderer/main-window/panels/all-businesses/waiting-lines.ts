// Selects which of the things that wait for the owner are shown, and writes their lines.
import { plainLine } from '../../../../shared/plain-line.ts';
import type { BusinessWaitingItem } from '../../../../shared/records/business.ts';

/** Selects `n` items in the list's order, taking from each business in turn, so that a busy one doesn't hide others. */
export function someOfEachBusiness<Item extends Pick<BusinessWaitingItem, 'business_id'>>(
  items: Item[],
  n: number,
): Item[] {
  const turns = new Map<string | undefined, number>();
  return items
    .map((item, at) => {
      const turn = turns.get(item.business_id) ?? 0;
      turns.set(item.business_id, turn + 1);
      return { item, at, turn };
    })
    .sort((one, other) => one.turn - other.turn)
    .slice(0, n)
    .sort((one, other) => one.at - other.at)
    .map(({ item }) => item);
}

export function lineText({ type, text, bottom_line }: Partial<BusinessWaitingItem>): string {
  if (type === 'question' && bottom_line) return plainLine(bottom_line);
  if (type === 'access') return plainLine(text);
  // `plainLine` would change an approval's text, which may hold an address or an amount
  const words = type === 'approval' ? (text?.trim().split(' — ')[0] ?? '') : plainLine(text);
  return words.replace(/^(?:\p{Extended_Pictographic}|\ufe0e|\ufe0f|\u200d|\s)+/u, '') || words;
}
