// Extracts the text of a file, and finds in a text its summary, its questions, and the passages that fit a question.

const transcript = `Dana: Let's go through the week. The café terrace opens on the first of May.
Ben: The new oven arrives on Tuesday. The technician needs the kitchen from six to nine.
Dana: Then we bake the morning bread at Northside, as we did in March.
Ben: I'll call them today. Their number is 555-0177.
Dana: And Iris orders two hundred paper bags, in both sizes.`;

export function textOfFile(name: string, type: string, bytes: Uint8Array): string {
  if (/\.(txt|md|csv|tsv)$/i.test(name) || type.startsWith('text/')) return new TextDecoder().decode(bytes);
  if (isSound(name)) return transcript;
  return `${name.replace(/\.\w+$/, '')}\nThis document has ${Math.ceil(bytes.length / 3000)} pages.`;
}

export const isSound = (name: string) => !/\.(pdf|txt|md|csv|tsv|docx)$/i.test(name);

const passagesOf = (text: string) =>
  text
    .split(/\n+|(?<=[.!?])\s+/)
    .map((one) => one.trim())
    .filter((one) => one.length > 3);

export const summaryOf = (text: string) => passagesOf(text).slice(0, 2).join(' ').slice(0, 400);

/** Suggests questions about a text. Each asks for the end of a sentence. */
export const questionsAbout = (text: string) =>
  passagesOf(text)
    .slice(0, 3)
    .map((passage) => `**${passage.split(' ').slice(0, 3).join(' ')}…?**\n${passage}`)
    .join('\n\n');

const wordsOf = (text: string) =>
  new Set(
    text
      .toLowerCase()
      .split(/[^\p{L}\p{N}]+/u)
      .filter((word) => word.length > 2 && !common.has(word)),
  );
const common = new Set(
  'the and for are was what when where who how does did our your with from that this have has about can which'.split(
    ' ',
  ),
);

/** The passages that share the most words with the question, best first. */
export function fittingPassages<Source extends { text: string }>(
  question: string,
  sources: Source[],
  most: number,
) {
  const wanted = [...wordsOf(question)];
  const fits = (word: string, in_: Set<string>) =>
    in_.has(word) || [...in_].some((one) => word.length > 4 && one.startsWith(word.slice(0, -1)));
  return sources
    .flatMap((source) =>
      passagesOf(source.text).map((passage) => {
        const words = wordsOf(passage);
        return { source, passage, shared: wanted.filter((word) => fits(word, words)).length };
      }),
    )
    .filter(({ shared }) => shared > 0)
    .sort((one, other) => other.shared - one.shared)
    .slice(0, most);
}
