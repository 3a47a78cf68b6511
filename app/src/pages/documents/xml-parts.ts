// The XML parts of an office document: their tags and texts in order, and the other parts they point to.
import { posix } from 'node:path';
import { SaxesParser } from 'saxes';
import type { Archive } from '../../foundation/zip.ts';

export interface Tag {
  /** With its prefix: "w:p". */
  name: string;
  /** Without it: "p". */
  local: string;
  attributes: Record<string, string | undefined>;
  isSelfClosing: boolean;
}

export interface PartReader {
  open(tag: Tag): void;
  /** Also right after a tag that closes itself. */
  close?(tag: Tag): void;
  text?(text: string): void;
  /** Once it says yes, the rest of the part may be skipped. */
  hasEnough?(): boolean;
  /** Gets what was skipped. */
  rest?(xml: string): void;
}

const BYTES_AT_ONCE = 64 * 1024;

/** A missing part has no tags. */
export function readPart(archive: Archive, part: string, reader: PartReader) {
  const bytes = archive.read(part);
  if (!bytes) throw new Error(`${part} is too large`);

  const parser = new SaxesParser({ xmlns: false, position: false });
  const asTag = ({ name, attributes, isSelfClosing }: Omit<Tag, 'local'>): Tag => ({
    name,
    local: name.slice(name.indexOf(':') + 1),
    attributes,
    isSelfClosing,
  });
  parser.on('opentag', (tag) => reader.open(asTag(tag)));
  parser.on('closetag', (tag) => reader.close?.(asTag(tag)));
  parser.on('text', (text) => reader.text?.(text));
  parser.on('cdata', (text) => reader.text?.(text));
  // Scripts write these files, often not quite by the rules. The parser goes on, and an unknown entity stays as written.
  parser.on('error', () => {});

  const decoder = new TextDecoder();
  let at = 0;
  for (; at < bytes.length && !reader.hasEnough?.(); at += BYTES_AT_ONCE) {
    parser.write(decoder.decode(bytes.subarray(at, at + BYTES_AT_ONCE), { stream: true }));
  }
  if (at < bytes.length) reader.rest?.(decoder.decode(bytes.subarray(at)));
}

/** The names of the entries that a part points to, by the ids it uses for them. */
export function relsOf(archive: Archive, part: string): Map<string | undefined, string> {
  const { dir, base } = posix.parse(part);
  const targets = new Map<string | undefined, string>();
  readPart(archive, posix.join(dir, '_rels', `${base}.rels`), {
    open({ local, attributes: { Id, Target } }) {
      if (local === 'Relationship' && Id && Target) targets.set(Id, posix.resolve('/', dir, Target).slice(1));
    },
  });
  return targets;
}
