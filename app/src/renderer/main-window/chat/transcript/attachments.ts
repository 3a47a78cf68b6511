// Takes attached files out of the text of the owner's message, into which the composer has written them.

export interface AttachedFile {
  kind: 'image' | 'file';
  name: string;
  text: string;
}

const beforeHead = /\n\n(?=[📄📷] Attached (?:file|image) \(")/u;
const headStart = /^[📄📷] Attached (?:file|image) \("/u;
const wholeHead = /^([📄📷]) Attached (?:file|image) \("(.*?)"\).*\n?/u;

export function splitAttachments(content: string): { text: string; files: AttachedFile[] } {
  const pieces = content.split(beforeHead);
  const text = headStart.test(content) ? '' : (pieces.shift() ?? '');
  const files = pieces.flatMap((piece): AttachedFile[] => {
    const [head, sign, name = ''] = wholeHead.exec(piece) ?? [];
    return head ? [{ kind: sign === '📷' ? 'image' : 'file', name, text: piece.slice(head.length) }] : [];
  });
  return { text, files };
}

/** The owner's own words, without attachments. */
export const userTextOf = (content: string) => splitAttachments(content).text;
