/** Control characters, and the marks that reorder what follows them, could make one text look like another. */
const unseen = /[^\P{Cc}\t\n\r]|\r(?!\n)|[\u202a-\u202e\u2066-\u2069]/gu;

export function withUnseenSpelled(text: string): string {
  return text.replace(
    unseen,
    (mark) => `‹${mark.charCodeAt(0).toString(16).toUpperCase().padStart(4, '0')}›`,
  );
}
