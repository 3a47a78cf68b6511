/** The texts of a form that was left before it was sent. Who keeps it, gives the next such form its beginning. */
export interface Begun {
  texts?: string[];
}

/** Follows what is typed. Answers what notes the fields as they are now, such as once they were sent and emptied. */
export function beginWith(begun: Begun, fields: Iterable<HTMLInputElement | HTMLTextAreaElement>) {
  const all = [...fields];
  const note = () => void (begun.texts = all.map(({ value }) => value));
  for (const [at, text] of (begun.texts ?? []).entries()) all[at]!.value = text;
  for (const field of all) field.addEventListener('input', note);
  return note;
}
