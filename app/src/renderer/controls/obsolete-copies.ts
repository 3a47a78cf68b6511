// Runs before a sign-out asks about unsaved work. A working copy keeps the owner's unsaved changes to a record. This
// removes those whose record somebody else has deleted, and those whose changes the platform has saved although the app
// was killed before the platform answered.
import { fewAtOnce } from '../../shared/few-at-once.ts';
import type { RecordAddress } from '../../shared/records/screen.ts';
import { button } from '../shared/element.ts';
import { h } from '../shared/h.ts';
import { qv2 } from '../shared/qv2.ts';
import { t } from '../words/lookup.ts';
import { copyText } from '../shared/copy-text.ts';
import { openDialog } from './open-dialog.ts';
import { recordOf, storedWork, storedWorkIds } from './stored-work.ts';
import { endCopies, isSame, type Draft } from './working-copy.ts';

const AT_ONCE = 4;
/** The sign-out waits at most this long. Copies not checked by then are listed as unsaved. */
const LOOKS_FOR_MS = 2000;

export async function removeObsoleteCopies() {
  const addressOf = (id: string) => JSON.stringify(recordOf(id));
  const ids = storedWorkIds().filter(recordOf);
  let isLate = false;
  const looking = fewAtOnce(AT_ONCE, new Set(ids.map(addressOf)), async (at) => {
    if (isLate) return;
    const found = await qv2.screen.record(JSON.parse(at) as RecordAddress).catch(() => undefined);
    if (!found || isLate) return;
    for (const id of ids.filter((one) => addressOf(one) === at))
      if (found.record === undefined || hasArrived(id, found.record)) endCopies({ id });
  });
  await Promise.race([looking, new Promise((resolve) => setTimeout(resolve, LOOKS_FOR_MS))]);
  isLate = true;
}

/** Call it when a record couldn't be read. If it was deleted, unsaved changes end, and a dialog offers their text. */
export async function endIfGone(address: { path: string; business: string }) {
  const isOfIt = (at?: RecordAddress) => at?.path === address.path && at.business === address.business;
  const ids = storedWorkIds().filter((id) => isOfIt(recordOf(id)));
  const at = ids[0] && recordOf(ids[0]);
  const found = at && (await qv2.screen.record(at).catch(() => undefined));
  if (!found || found.record !== undefined) return;
  const drafts = ids.flatMap((id) => storedWork<Draft[]>(id) ?? []);
  for (const id of ids) endCopies({ id });
  const words = drafts.flatMap(({ base, value }) =>
    textsIn(value).filter((one) => !textsIn(base).includes(one)),
  );
  if (words.length) showLeft(words.join('\n\n'));
}

const textsIn = (value: unknown): string[] =>
  typeof value === 'string' ? [value.trim()].filter(Boolean) : Object.values(Object(value)).flatMap(textsIn);

function showLeft(words: string) {
  const copy = async () => {
    if (await copyText(words)) dialog.close();
  };
  const box = { readOnly: true, rows: 6, dir: 'auto', value: words };
  const dialog = openDialog({
    title: () => t('err_not_found'),
    body: h(
      'label.field',
      h('span', () => t('copy_here')),
      h('textarea', box),
    ),
    actions: [
      button(
        '',
        () => t('close'),
        () => dialog.close(),
      ),
      button('primary', () => t('copy'), copy),
    ],
  });
}

/** Whether all changes were being sent and are now in the record. */
function hasArrived(id: string, record: unknown) {
  const there = fieldsIn(Object(record) as object);
  const stands = (value: object) =>
    Object.entries(value).every(([name, sent]) => name in there && isSame(there[name], sent));
  return (storedWork<Draft[]>(id) ?? []).every(({ value, wasSent }) => wasSent && stands(value));
}

/** The record's fields, and those of records inside it. If two have the same name, the outer one counts. */
function fieldsIn(record: object): Record<string, unknown> {
  const inner = Object.values(record).filter((one) => one && typeof one === 'object' && !Array.isArray(one));
  return Object.assign({}, ...inner.map(fieldsIn), record);
}
