import { sha256, sha256File } from '../../foundation/file-digest.ts';
import { ChangedSince } from '../../foundation/known-replace.ts';
import { diffLines } from '../../foundation/line-difference.ts';
import { textOrJson } from '../../foundation/outside-values.ts';
import { encodedFor, loadText, MAX_TEXT_BYTES, textBeside } from '../../foundation/text-file.ts';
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
    const planned = await plan(asked);
    const { content, replaces } = planned;
    const change = changeOf(planned);
    showChange(asked, change);
    return change && !isLong(content) && isReadable(change)
      ? { change }
      : { detail: content, note_keys: replaces ? [replacingNote(asked)] : [] };
  },

  async execute(allowed) {
    const planned = await plan(allowed);
    const { bytes, encoding, present, madeFrom } = planned;
    if (hadCard(allowed)) checkChangeWasShown(allowed, changeOf(planned));
    const saved = await save(allowed, bytes, { overwrite: wantsOverwrite(allowed), madeFrom });
    return {
      ...saved,
      bytes: bytes.length,
      read_back:
        (await sha256File(saved._local.resolved_path)) === sha256(bytes)
          ? 'the file holds exactly what you sent'
          : 'the file differs from what you sent',
      replaced_existing: !saved._local.created_new,
      ...(encoding !== 'utf-8' && { encoding }),
      ...(present &&
        present.encoding !== encoding && {
          note: `The file was ${present.encoding} text and is UTF-8 now. Programs that read it may expect the earlier encoding. Tell the owner.`,
        }),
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
  const present = replaces ? await loadText(place).catch(() => undefined) : undefined;
  const encoded = present && encodedFor(present, content);
  const { bytes, encoding } = encoded ?? { bytes: Buffer.from(content), encoding: 'utf-8' as const };
  return { content, bytes, encoding, present, replaces, madeFrom };
}

const isLong = (content: string) => content.length > MAX_TEXT_BYTES;

/**
 * The change that an approval card shows; undefined if there is no old text. If the new text is very long, the change
 * contains only the removed lines.
 */
function changeOf({ content, encoding, present }: Awaited<ReturnType<typeof plan>>) {
  return present && diffLines(textBeside(present, encoding), isLong(content) ? '' : content);
}
