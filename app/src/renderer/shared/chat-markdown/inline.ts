// Parses the markdown within lines. Each kind of mark is searched once, in a copy of the text in which earlier finds
// are blanked out. So no mark is found inside code, an address or another mark.
import { bareAddresses } from '../bare-addresses.ts';
import { mediaKind, platformMediaPath, type MediaKind } from './media-address.ts';

type Content =
  | { kind: 'text' | 'code'; text: string }
  /** A picture from another site, loaded by the page. */
  | { kind: 'picture'; address: string; name: string }
  /** A file on the platform, which only the main process can load. */
  | { kind: 'media'; media: MediaKind; path: string; name: string };

interface Style {
  bold?: boolean;
  italic?: boolean;
  struck?: boolean;
  link?: string;
}

export type Piece = Content & Style;

/** A range that isn't shown as written: its `content` replaces it, or it changes the `style` of the following text. */
interface MarkedRange {
  start: number;
  end: number;
  content?: Content & Pick<Style, 'link'>;
  style?: Style;
}

const blank = '\ufffc';

/** Splits each line of the text into pieces: plain text, code, pictures and other media. */
export function parseInline(text: string): Piece[][] {
  const marked: MarkedRange[] = [];
  if (/[`*~[]|\/api\/|https?:/i.test(text)) {
    let free = text;
    for (const find of [code, pictures, linkedMedia, links, bareMedia, bareLinks, bold, italic, struck]) {
      const found = [...find(free)];
      free = blankedOut(free, found);
      for (const one of found) marked.push(one);
    }
    marked.sort((one, other) => one.start - other.start);
  }
  return piecesOf(text, marked);
}

function blankedOut(text: string, found: MarkedRange[]): string {
  let free = '';
  for (const { start, end } of found) free += text.slice(free.length, start) + blank.repeat(end - start);
  return free + text.slice(free.length);
}

function piecesOf(text: string, marked: MarkedRange[]): Piece[][] {
  let line: Piece[] = [];
  const lines = [line];
  const style: Style = {};
  const addText = (written: string) =>
    written.split('\n').forEach((part, index) => {
      if (index) lines.push((line = []));
      if (part) line.push({ kind: 'text', text: part, ...style });
    });

  let from = 0;
  for (const one of marked) {
    if (one.start < from) continue; // skips code inside a picture's name, which is part of the picture
    addText(text.slice(from, one.start));
    if (one.content) line.push({ ...style, ...one.content });
    Object.assign(style, one.style);
    from = one.end;
  }
  addText(text.slice(from));
  return lines;
}

function* code(text: string): Iterable<MarkedRange> {
  for (const { 0: whole, 1: inside = '', index: start } of text.matchAll(/`([^`\n]+)`/g)) {
    yield { start, end: start + whole.length, content: media(inside) ?? { kind: 'code', text: inside } };
  }
}

function* pictures(text: string): Iterable<MarkedRange> {
  for (const { start, end, label, address } of bracketed(text, '![')) {
    const name = label.replaceAll(blank, '');
    if (address.startsWith('/api/')) {
      yield { start, end, content: { kind: 'media', media: 'image', path: address, name } };
    } else if (address.startsWith('https://')) {
      yield { start, end, content: { kind: 'picture', address, name } };
    } else if (address.startsWith('http://')) {
      yield { start, end, content: { kind: 'text', text: `![${name}](${address})` } };
    }
  }
}

function* linkedMedia(text: string): Iterable<MarkedRange> {
  for (const { start, end, label, address } of bracketed(text, '[')) {
    const content = label.length <= 300 && media(address, label.replaceAll(blank, ''));
    if (content) yield { start, end, content };
  }
}

function* links(text: string): Iterable<MarkedRange> {
  for (const { start, end, label, address } of bracketed(text, '[')) {
    if (!label || !/^https?:\/\/./.test(address)) continue;
    yield { start, end: start + 1, style: { link: address } };
    yield { start: start + 1 + label.length, end, style: { link: undefined } };
  }
}

/** Finds addresses of files on the platform, alone or in angle brackets. Punctuation after them isn't included. */
function* bareMedia(text: string): Iterable<MarkedRange> {
  if (!text.includes('/api/')) return;
  const addresses = /(?<=^|[\s(:<])(?:https:\/\/|\/api\/)[^\s<>()"'`\]\ufffc]*/g;
  for (const { 0: found, index: start } of text.matchAll(addresses)) {
    let end = start + found.length;
    const inAngles = text[start - 1] === '<';
    if (inAngles && text[end] !== '>') continue;
    while (!inAngles && '.,;:!?'.includes(text.charAt(end - 1))) end--;
    const content = media(text.slice(start, end));
    if (content) yield inAngles ? { start: start - 1, end: end + 1, content } : { start, end, content };
  }
}

function* bareLinks(text: string): Iterable<MarkedRange> {
  for (const { start, end } of bareAddresses(text)) {
    const link = text.slice(start, end);
    yield { start, end, content: { kind: 'text', text: link, link } };
  }
}

function media(address: string, name = ''): Content | undefined {
  const path = platformMediaPath(address);
  const kind = mediaKind(path);
  return kind ? { kind: 'media', media: kind, path, name } : undefined;
}

const between = (pattern: RegExp, markLength: number, name: 'bold' | 'italic' | 'struck') =>
  function* (text: string): Iterable<MarkedRange> {
    for (const { 0: whole, index: start } of text.matchAll(pattern)) {
      const end = start + whole.length;
      yield { start, end: start + markLength, style: { [name]: true } };
      yield { start: end - markLength, end, style: { [name]: undefined } };
    }
  };

const bold = between(/\*\*[^*\n][^*]*\*\*/g, 2, 'bold');
// no space after the first star, so that "2 * 3 * 4" keeps its stars
const italic = between(/(?<=^|[\s(])\*[^*\s][^*\n]*\*(?=[\s).,:;!?]|$)/g, 1, 'italic');
const struck = between(/~~[^~\n]+~~/g, 2, 'struck');

/** How many characters of an address follow its first closing parenthesis, if it contains pairs of parentheses. */
function ownBrackets(text: string, from: number, end: number): number {
  let more = 0;
  for (let open = text.slice(from + 1, end).split('(').length - 1; open > 0; open--) {
    const rest = /^[^()\s\ufffc]{0,200}\)/.exec(text.slice(end + more + 1, end + more + 202));
    if (!rest) break;
    more += rest[0].length;
  }
  return more;
}

/**
 * Finds every "[label](address)", from one closing bracket to the next. A regular expression would search the rest of
 * the text from each opening bracket, which takes seconds on odd input.
 */
function* bracketed(text: string, opening: '[' | '![') {
  const addressEnds = /[)\s\ufffc]|$/g;
  let addressEnd = -1;
  let from = 0;
  for (let closes = text.indexOf(']'); closes >= 0; closes = text.indexOf(']', from)) {
    const before = text.slice(from, closes);
    const opens = before.indexOf(opening, before.lastIndexOf('\n') + 1);
    const start = from + opens;
    from = closes + 1;
    if (opens < 0 || text[from] !== '(') continue;
    if (addressEnd < from) {
      addressEnds.lastIndex = from;
      addressEnd = addressEnds.exec(text)?.index ?? text.length;
    }
    if (text[addressEnd] !== ')') continue;
    addressEnd += ownBrackets(text, from, addressEnd);
    const address = text.slice(from + 1, addressEnd);
    from = addressEnd + 1;
    yield { start, end: from, label: before.slice(opens + opening.length), address };
  }
}
