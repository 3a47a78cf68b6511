import { expect, test, vi } from 'vitest';
import { keepFields } from './kept-fields.ts';

vi.stubGlobal('HTMLElement', class {});

/** A form with one field, and a way to type into it. */
function openForm(text: string) {
  const form = Object.assign(new EventTarget(), { dataset: {}, isConnected: true }) as unknown as HTMLElement;
  const field = { get: () => text, set: (value: unknown) => void (text = String(value)) };
  const place = { id: `form ${text}`, isRecord: true, name: () => 'Contract' };
  const kept = keepFields(form, { ...place, fields: { notes: field } });
  function type(next: string) {
    text = next;
    form.dispatchEvent(new Event('input'));
  }
  return { kept, type, text: () => text };
}

test.each([
  { read: 'Theirs', clashes: ['notes'] },
  { read: 'Mine', clashes: [] },
  { read: 'Old', clashes: [] },
])('who types on during a save is asked before it replaces what others have saved: $read', async (one) => {
  const { kept, type, text } = openForm('Old');
  type('Mine');
  await kept.save(async () => {
    type('Mine again');
    kept.mergeRecord({ notes: one.read });
    return true;
  });
  expect([text(), kept.isBegun(), kept.clashes()]).toEqual(['Mine again', true, one.clashes]);
  kept.end();
});
