// Decides which column of a spreadsheet fills which place in a template, and turns the rows into contracts.
import { answerOf } from '../../../../shared/contract-fields.ts';
import { problem } from '../errors.ts';
import type { Template, Values } from '../records.ts';
import type { Entry } from '../routes.ts';
import type { Sheet } from './csv-reader.ts';

export interface Target {
  key: string;
  label: string;
  kind: 'title' | 'name' | 'email' | 'field';
  /** The field's id; empty for a title, a name or an email address. */
  id: string;
  isBox: boolean;
}

/**
 * Maps the key of each place in the template to the number of the column that fills it, as text; empty if none does.
 */
export type Mapping = Record<string, string>;

export function csvTargets({ name, spec }: Template): Target[] {
  const plain = { id: '', isBox: false };
  return [
    { ...plain, key: 'title', label: name, kind: 'title' },
    ...spec.recipients.flatMap(({ id, slot_label }, at): Target[] => {
      const label = slot_label || String(at + 1);
      return [
        { ...plain, key: `${id}:name`, label, kind: 'name' },
        { ...plain, key: `${id}:email`, label, kind: 'email' },
      ];
    }),
    ...spec.fields
      .filter(({ type, linked_to }) => !['signature', 'file'].includes(answerOf(type) ?? '') && !linked_to)
      .map(({ id, label, type }): Target => ({
        key: `field:${id}`,
        label,
        kind: 'field',
        id,
        isBox: answerOf(type) === 'tick',
      })),
  ];
}

/** Suggests a column for each target, if exactly one column fits. */
export const firstMapping = (targets: Target[], { headers }: Sheet): Mapping =>
  Object.fromEntries(
    targets.map(({ key, label }) => {
      const fitting = headers.flatMap((header, at) =>
        header === key || header === label ? [String(at)] : [],
      );
      return [key, fitting.length === 1 ? fitting[0]! : ''];
    }),
  );

export function csvEntries(
  { spec }: Template,
  targets: Target[],
  { headers, rows }: Sheet,
  mapping: Mapping,
): Entry[] {
  return rows.map((cells, row) => {
    const cellOf = (key: string) => (mapping[key] ? (cells[Number(mapping[key])] ?? '') : '');
    const prefill: Values = {};
    for (const { key, kind, id, isBox } of targets)
      if (kind === 'field' && mapping[key])
        // the row number in the spreadsheet, where the headers are row 1
        prefill[id] = isBox
          ? ticked(cellOf(key), `${row + 2}:${headers[Number(mapping[key])] ?? ''}`)
          : cellOf(key);
    return {
      title: cellOf('title'),
      recipients: spec.recipients.map((recipient) => ({
        ...recipient,
        name: cellOf(`${recipient.id}:name`),
        email: cellOf(`${recipient.id}:email`),
      })),
      prefill,
    };
  });
}

function ticked(cell: string, place: string): boolean {
  const text = cell.toLowerCase();
  if (['', 'false', '0'].includes(text)) return false;
  if (['true', '1'].includes(text)) return true;
  throw problem(`invalid_checkbox:${place}`);
}

export function csvExample({ name }: Template, targets: Target[]): string {
  const examples = { title: name, name: 'Customer', email: 'customer@example.com', field: '' };
  const line = (cells: string[]) => cells.map((cell) => `"${cell.replaceAll('"', '""')}"`).join(',');
  return `\ufeff${line(targets.map(({ key }) => key))}\r\n${line(targets.map(({ kind }) => examples[kind]))}`;
}
