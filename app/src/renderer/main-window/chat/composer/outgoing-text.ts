// What the box holds, and how it becomes one message.

export interface Attachment {
  kind: 'image' | 'audio' | 'file';
  filename: string;
  status: 'loading' | 'ready' | 'error';
  /** A file's content; for a picture, what the platform saw in it. */
  text: string;
  imageRef?: string;
  /** The picture itself, for its chip. */
  preview?: Blob;
  /** Why it failed. */
  reason?: () => string;
  /** It was a long text on the clipboard. */
  pasted?: boolean;
}

export interface Draft {
  text: string;
  attachments: readonly Attachment[];
}

export const emptyDraft: Draft = { text: '', attachments: [] };

/** The transcript folds the blocks back into chips by their opening words, so their form is fixed. */
export function composeOutgoing({ text, attachments }: Draft): string {
  const blocks = sendable(attachments).map(({ kind, filename, text }) =>
    kind === 'image'
      ? `📷 Attached image ("${filename}") - auto description:\n${text}`
      : `📄 Attached file ("${filename}") - the content:\n${text}`,
  );
  return [text.trim(), ...blocks].filter(Boolean).join('\n\n');
}

export function outgoingImageRefs({ attachments }: Draft): string[] {
  return sendable(attachments).flatMap(({ kind, imageRef }) => (kind === 'image' && imageRef) || []);
}

const sendable = (attachments: Draft['attachments']) =>
  attachments.filter(({ status, text }) => status === 'ready' && text);
