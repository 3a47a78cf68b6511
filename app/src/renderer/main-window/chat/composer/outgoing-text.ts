// The content of the text box, and how it becomes one message.
import type { MessageFile } from '../../../../shared/records/chat.ts';

export interface Attachment extends MessageFile {
  status: 'loading' | 'ready' | 'error';
  /** The image that the attachment's chip shows. */
  preview?: Blob;
  /** Why the upload failed. */
  reason?: () => string;
}

export interface Draft {
  text: string;
  attachments: readonly Attachment[];
  /** The message's id, if this text was sent before and didn't arrive. */
  message?: string;
}

export const emptyDraft: Draft = { text: '', attachments: [] };

/** Joins message and attachments. Don't change the words around a file's name: the transcript finds files by them. */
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

/** The attachments that will be sent, in the form in which they are stored. */
export const filesOf = ({ attachments }: Draft): MessageFile[] =>
  sendable(attachments).map(({ kind, filename, text, imageRef, pasted }) => ({
    ...{ kind, filename, text },
    ...(imageRef && { imageRef }),
    ...(pasted && { pasted }),
  }));

export const attachmentsOf = (files: MessageFile[]): Attachment[] =>
  files.map((file) => ({ ...file, status: 'ready' }));

const sendable = (attachments: Draft['attachments']) =>
  attachments.filter(({ status, text }) => status === 'ready' && text);
