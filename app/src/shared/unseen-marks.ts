/**
 * Marks that hide, or that reorder what stands around them, could make one text look like another: control and format
 * characters, and those that take no room or look like a blank. Emoji, and the joined letters of some scripts, need a few.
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

export function withUnseenSpelled(text: string): string {
  return text.replace(unseen, (needed: string, mark?: string) =>
    mark ? `‹${mark.codePointAt(0)?.toString(16).toUpperCase().padStart(4, '0')}›` : needed,
  );
}
