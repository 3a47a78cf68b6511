/** A line of an address book in which letters are written as codes. It may go on after a "=" at its end. */
const CODED_LINE = /^[^:\n]*QUOTED-PRINTABLE[^:\n]*:((?:=\r?\n|.)*)/gm;

/**
 * Puts in the letters that programs have written as codes: "\u05d0" in JSON, "&#1488;" in pages and spreadsheets, and
 * "=D7=90" in address books. The text has a character for each byte, as in Latin-1.
 */
export const withLetters = (text: string) =>
  text
    .replace(/(?:\\u[\da-fA-F]{4})+/g, (codes) => bytesOf(JSON.parse(`"${codes}"`) as string))
    .replace(/&#(\d{3,6}|x[\da-fA-F]{2,5});/g, (_, code: string) =>
      bytesOf(String.fromCodePoint(Number(code.replace('x', '0x')))),
    )
    .replace(CODED_LINE, (_, line: string) =>
      line
        .replace(/=\r?\n/g, '')
        .replace(/=([\dA-F]{2})/g, (_code, byte: string) => String.fromCharCode(parseInt(byte, 16))),
    );

const bytesOf = (letters: string) => Buffer.from(letters).toString('latin1');
