import { sha256, sha256File } from '../../foundation/file-digest.ts';
import { ChangedSince } from '../../foundation/known-replace.ts';
import { diffLines } from '../../foundation/line-difference.ts';
import { textOrJson } from '../../foundation/outside-values.ts';
import { loadText, MAX_TEXT_BYTES, textBeside } from '../../foundation/text-file.ts';
import { placeToOpen, type Asked, type KindRow } from '../kind-row.ts';
import { targetPath } from './file-targets.ts';
import { knownVersion } from './known-versions.ts';
import {
  checkChangeWasShown,
  checkSize,
  checkTarget,
  hadCard,
  isReadable,
  isUnseen,
  replacingNote,
  save,
  showChange,
  wantsOverwrite,
  writingTo,
} from './saving.ts';

export const writeFile: KindRow = {
  ...writingTo(targetPath),

  async card(asked) {
    if (isUnseen(asked)) {
      const detail = textOrJson(asked.action.payload.content);
      return { detail, note_keys: wantsOverwrite(asked) ? [replacingNote(asked)] : [] };
    }
    const { content, replaces } = await plan(asked);
    const change = await changeOf(asked, content);
    showChange(asked, change);
    return change && !isLong(content) && isReadable(change)
      ? { change }
      : { detail: content, note_keys: replaces ? [replacingNote(asked)] : [] };
  },

  async execute(allowed) {
    const { content, madeFrom } = await plan(allowed);
    if (hadCard(allowed)) checkChangeWasShown(allowed, await changeOf(allowed, content));
    const saved = await save(allowed, content, { overwrite: wantsOverwrite(allowed), madeFrom });
    return {
      ...saved,
      bytes: Buffer.byteLength(content),
      read_back:
        (await sha256File(saved._local.resolved_path)) === sha256(content)
          ? 'the file holds exactly what you sent'
          : 'the file differs from what you sent',
      replaced_existing: !saved._local.created_new,
    };
  },
};

/** What will be written, and whether that replaces a file. Throws if it can't be written, before the owner is asked. */
async function plan(asked: Asked) {
  const content = textOrJson(asked.action.payload.content);
  checkSize(Buffer.byteLength(content));
  const replaces = await checkTarget(asked, 'pass overwrite:true to replace it');
  const place = placeToOpen(asked);
  const madeFrom = replaces ? knownVersion(asked.action, place) : undefined;
  if (madeFrom && madeFrom !== (await sha256File(place))) throw new ChangedSince(asked.request.path ?? '');
  return { content, replaces, madeFrom };
}

const isLong = (content: string) => content.length > MAX_TEXT_BYTES;

/**
 * The change that an approval card shows; undefined if there is no old text. If the new text is very long, the change
 * contains only the removed lines.
 */
async function changeOf(asked: Asked, content: string) {
  const current = await loadText(placeToOpen(asked)).catch(() => undefined);
  return current && diffLines(textBeside(current, 'utf-8'), isLong(content) ? '' : content);
}
