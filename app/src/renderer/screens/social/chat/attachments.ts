// The files that are attached to a message to the content agent.
import { iconButton } from '../../../controls/icon-button.ts';
import { iconEl } from '../../../look/icons.ts';
import { liveRows } from '../../../shared/rows-by-id.ts';
import { h, type ScreenContext } from '../../host/index.ts';
import { endingOf, failureText } from '../../kits/social/index.ts';
import type { Hub } from '../hub.ts';
import { t } from '../words.ts';

const DOCUMENTS = ['pdf', 'docx', 'txt', 'md', 'csv'];
export const ACCEPT =
  'image/*,video/*,.pdf,.docx,.txt,.md,.csv,application/pdf,text/plain,text/markdown,text/csv,application/vnd.openxmlformats-officedocument.wordprocessingml.document';
const MOST_FILES = 5;
/** The largest file, in bytes. Files are limited, because a file is passed to the main process in one piece. */
const LARGEST = 200 * 1024 * 1024;

interface Attachment {
  id: string;
  name: string;
  /** The platform's name for the file; empty until it is uploaded. */
  file: string;
}

export const isAllowed = ({ name, type }: Pick<File, 'name' | 'type'>) =>
  /^(image|video)\//.test(type) || DOCUMENTS.includes(endingOf(name));

export function attachments(
  ctx: ScreenContext,
  hub: Hub,
  say: (trouble: string) => void,
  changed: () => void,
) {
  let all: Attachment[] = [];
  const node = h('ul.hub-files');
  const rows = liveRows<Attachment>(node, ({ id, name }) => {
    const waiting = h('span.ns-faint', t('attach.uploading'));
    const remove = iconButton(
      'close',
      () => t('attach.remove', { n: name }),
      () => drop(id),
      12,
    );
    return {
      row: h('li', iconEl('file', 14), h('bdi', { 'data-row-name': '' }, name), waiting, remove),
      update: ({ file }) => void (waiting.hidden = !!file),
    };
  });

  function show(next: Attachment[]) {
    all = next;
    rows.show(all);
    changed();
  }
  const drop = (id: string) => show(all.filter((one) => one.id !== id));

  async function send(id: string, file: File) {
    try {
      if (file.size > LARGEST) throw Object.assign(new Error(t('attach.tooLarge')), { status: 413 });
      const stored = await hub.calls.attach(file);
      if (!ctx.signal.aborted) show(all.map((one) => (one.id === id ? { ...one, file: stored } : one)));
    } catch (failure) {
      if (ctx.signal.aborted) return;
      drop(id);
      say(t('attach.failed', { n: file.name, e: failureText(failure, t('genericError')) }));
    }
  }

  return {
    node,
    add(files: readonly File[]) {
      const allowed = files.filter(isAllowed);
      if (allowed.length < files.length) say(t('attach.type'));
      const taken = allowed
        .slice(0, MOST_FILES - all.length)
        .map((file) => ({ file, id: crypto.randomUUID() }));
      show([...all, ...taken.map(({ file, id }) => ({ id, name: file.name, file: '' }))]);
      for (const { file, id } of taken) void send(id, file);
    },
    ready: () => all.flatMap(({ file }) => file || []),
    isUploading: () => all.some(({ file }) => !file),
    /** Removes the files that were sent. Files that were added meanwhile stay for the next message. */
    sent: (files: string[]) => show(all.filter(({ file }) => !files.includes(file))),
  };
}
