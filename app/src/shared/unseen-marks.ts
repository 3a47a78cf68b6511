/**
 * Finds invisible characters and those that change the direction of writing, which could make a dangerous text look
 * harmless. Characters that match the first pattern are left alone: emoji and some scripts need them.
 */
const unseen = new RegExp(
  [
    /(?<=[\p{Extended_Pictographic}\p{Emoji_Modifier}\ufe0f\p{sc=Arabic}\p{sc=Devanagari}])[\u200c\u200d]|(?<=\p{Emoji})[\ufe0e\ufe0f]/u,
    /([^\P{Cc}\t\n\r]|\r(?!\n)|[\p{Default_Ignorable_Code_Point}\p{Co}\p{Cs}\u2028\u2029\u2800\ufff9-\ufffb])/u,
  ]
    .map(({ source }) => source)
    .join('|'),
  'gu',
);

/** Replaces invisible characters by their codes, such as "‹202E›", except those that emoji and some scripts need. */
export function withUnseenSpelled(text: string): string {
  return text.replace(unseen, (needed: string, mark?: string) =>
    mark ? `‹${mark.codePointAt(0)?.toString(16).toUpperCase().padStart(4, '0')}›` : needed,
  );
}
