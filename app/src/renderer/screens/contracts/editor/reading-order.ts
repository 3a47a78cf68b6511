import { compareInOrder } from '../contract-facts.ts';
import type { Field, Spec } from '../records.ts';

/** The fields in reading order: page by page, from top to bottom, then from left to right. */
export function inReadingOrder({ fields, documents }: Spec): Field[] {
  const place = ({ document_id, page, y, x }: Field) => [documents.indexOf(document_id), page, y, x];
  return fields.toSorted((one, other) => compareInOrder(place(one), place(other)));
}
