import { compareInOrder } from '../readings.ts';
import type { Field, Spec } from '../records.ts';

/** As one reads the documents: page by page, from the top, from the left. */
export function inReadingOrder({ fields, documents }: Spec): Field[] {
  const place = ({ document_id, page, y, x }: Field) => [documents.indexOf(document_id), page, y, x];
  return fields.toSorted((one, other) => compareInOrder(place(one), place(other)));
}
