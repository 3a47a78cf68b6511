// A new file shows as a chip at once and is uploaded in its turn. The platform answers with a text that tells the agent
// what is in the file.
import type { BusinessCalls } from '../../../../../shared/channels.ts';
import { MOST_ATTACHED_BYTES, MOST_PICTURES } from '../../../../../shared/records/chat.ts';
import { onAccountEnd } from '../../../../shared/account.ts';
import { listeners } from '../../../../shared/listeners.ts';
import { friendlyError } from '../../../../words/failure-sentences.ts';
import { t, tf } from '../../../../words/lookup.ts';
import { qv2 } from '../../../../shared/qv2.ts';
import { qv2OfOpenBusiness } from '../../../ground/businesses/index.ts';
import { stateOfVisit, place } from '../../../ground/place/index.ts';
import { boxDraft } from '../box.ts';
import { editLater, keepInBox } from '../drafts.ts';
import type { Attachment } from '../outgoing-text.ts';

const previewed = /^image\/(png|jpe?g|gif|webp|bmp)$/i;
const largestPreviewed = 8 * 1024 * 1024;

const changed = listeners<Attachment>();
/**
 * Resolves when the last upload has ended: a conversation uploads one file at a time, without delaying other
 * conversations.
 */
const line = stateOfVisit('conversation', () => ({ last: Promise.resolve() }));
const waiting = new Set<Attachment>();
/** Running uploads, each with the function that cancels it. */
const underWay = new Map<Attachment, () => void>();

/** Adds a listener, called when an attachment has changed. Drafts hold the same object, and so see the change too. */
export const onAttachmentChanged = changed.add;

export function startAttachments() {
  onAccountEnd(() => waiting.clear());
}

export const addFiles = (files: Iterable<File>) => addFilesLater()(files);

/** Returns a function that adds files to the present draft later, when they have been chosen or made. */
export function addFilesLater(): (files: Iterable<File>) => void {
  const { agentId } = place;
  const [own, ownLine, edit] = [qv2OfOpenBusiness(), line(), editLater()];
  return (files) => {
    for (const file of agentId ? files : []) {
      const kind = file.type.startsWith('image/') ? 'image' : 'file';
      const attachment: Attachment = { kind, filename: file.name, status: 'loading', text: '' };
      let pictures = 0;
      edit(({ attachments }) => {
        pictures = attachments.filter(isPicture).length;
        return { attachments: [...attachments, attachment] };
      });
      if (kind === 'image' && pictures >= MOST_PICTURES) {
        fail(attachment, () => tf('attach_too_many', { most: MOST_PICTURES }));
        continue;
      }
      if (file.size > MOST_ATTACHED_BYTES) {
        fail(attachment, () => tf('attach_too_large', { megabytes: MOST_ATTACHED_BYTES / 2 ** 20 }));
        continue;
      }
      if (previewed.test(file.type) && file.size < largestPreviewed) change(attachment, { preview: file });
      waiting.add(attachment);
      ownLine.last = ownLine.last.then(async () => {
        await upload(own, agentId, attachment, file);
        edit(() => ({})); // saves the draft again, now with the file's text
      });
    }
  };
}

const isPicture = ({ kind, status }: Attachment) => kind === 'image' && status !== 'error';

export function addPastedText(text: string, lines: number) {
  const filename = lines === 1 ? t('composer_paste_text_one') : tf('composer_paste_text', { lines });
  const attachment: Attachment = { kind: 'file', filename, status: 'ready', text, pasted: true };
  keepInBox({ attachments: [...boxDraft().attachments, attachment] });
}

export function removeAttachment(attachment: Attachment) {
  waiting.delete(attachment);
  underWay.get(attachment)?.();
  keepInBox({ attachments: boxDraft().attachments.filter((other) => other !== attachment) });
}

async function upload(own: BusinessCalls, agentId: string, attachment: Attachment, file: File) {
  if (!waiting.delete(attachment)) return;
  const uploadId = crypto.randomUUID();
  underWay.set(attachment, () => void qv2.cancelAttachment(uploadId));
  try {
    const bytes = await file.arrayBuffer().catch(() => undefined);
    if (!bytes) return fail(attachment, () => t('attach_unreadable'));
    const options = { forMessage: true, uploadId };
    const { kind, text, image_ref } = await own.uploadAttachment(
      agentId,
      file.name,
      file.type,
      bytes,
      options,
    );
    // the message contains only the platform's text about the file: without one, the file would seem attached but not
    // be sent
    if (!text) return fail(attachment, () => t('attach_no_text'));
    change(attachment, {
      status: 'ready',
      kind: kind === 'image' || kind === 'audio' ? kind : 'file',
      text,
      imageRef: typeof image_ref === 'string' ? image_ref : undefined,
    });
  } catch (failure) {
    fail(attachment, () => friendlyError(failure));
  } finally {
    underWay.delete(attachment);
  }
}

function fail(attachment: Attachment, reason: () => string) {
  change(attachment, { status: 'error', reason });
}

function change(attachment: Attachment, fields: Partial<Attachment>) {
  changed.tell(Object.assign(attachment, fields));
}
