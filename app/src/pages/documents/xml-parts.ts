// Reads the XML files ("parts") inside an office document, and the other parts that they link to.
import { posix } from 'node:path';
import { SaxesParser } from 'saxes';
import type { Archive } from '../../foundation/zip.ts';

export interface Tag {
  /** The name with its prefix: "w:p". */
  name: string;
  /** The name without its prefix: "p". */
  local: string;
  attributes: Record<string, string | undefined>;
  isSelfClosing: boolean;
}

export interface PartReader {
  open(tag: Tag): void;
  /** Also called for a self-closing tag. */
  close?(tag: Tag): void;
  text?(text: string): void;
  /** Returns true when the rest of the part can be skipped. */
  hasEnough?(): boolean;
  /** Gets the skipped rest as text. */
  rest?(xml: string): void;
}

const BYTES_AT_ONCE = 64 * 1024;

/** Reads a part of the archive. A missing part counts as empty. Throws if the part is too large. */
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
  // errors are ignored, since many programs write invalid XML; unknown entities stay as they are
  parser.on('error', () => {});

  const decoder = new TextDecoder();
  let at = 0;
  for (; at < bytes.length && !reader.hasEnough?.(); at += BYTES_AT_ONCE) {
    parser.write(decoder.decode(bytes.subarray(at, at + BYTES_AT_ONCE), { stream: true }));
  }
  if (at < bytes.length) reader.rest?.(decoder.decode(bytes.subarray(at)));
}

/** Maps the ids of a part's links to the names of the parts to which they lead. */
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
