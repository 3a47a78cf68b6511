// The fields of a form whose record may change under the owner's hands: what the owner has changed stays, the rest follows.

type Field = HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement;

export function keptFields<Name extends string>(fields: Record<Name, Field>) {
  const told = new Map<Name, string>();
  const entries = Object.entries(fields) as [Name, Field][];

  return {
    /** `fresh` drops what was typed: another record is shown. */
    show(values: Record<Name, string>, { fresh = false } = {}) {
      for (const [name, field] of entries) {
        const isTouched = told.has(name) && field.value !== told.get(name);
        if (fresh || !isTouched) {
          if (field.value !== values[name]) field.value = values[name];
        }
        told.set(name, values[name]);
      }
    },
    /** What was sent is no longer a change of the owner's. */
    saved(sent: Record<Name, string>) {
      for (const [name] of entries) told.set(name, sent[name]);
    },
    values: () =>
      Object.fromEntries(entries.map(([name, field]) => [name, field.value])) as Record<Name, string>,
  };
}
