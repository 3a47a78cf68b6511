// Asks about unsaved work before the owner leaves a view, signs out or quits.
import { confirmDialog } from '../../../controls/dialogs.ts';
import { mayLeaveSent } from '../../../controls/open-dialog.ts';
import { removeObsoleteCopies } from '../../../controls/obsolete-copies.ts';
import { forgetWork, storedWorkNames, writeWork } from '../../../controls/stored-work.ts';
import { onAccountEnd } from '../../../shared/account.ts';
import { qv2 } from '../../../shared/qv2.ts';
import { forgetChoices, TYPED_PREFIX, WORK_PREFIX } from '../../../shared/stored-choices.ts';
import { forgetRecordings, storedRecordingTitles } from '../../../shared/stored-recordings.ts';
import {
  askAboutWork,
  beforeAsking,
  findStoredWork,
  hasUnsavedWork,
  mayDropWork,
  onUnsavedWork,
  saveDrafts,
} from '../../../shared/unsaved-work.ts';
import { inOwnDirection } from '../../../words/isolate.ts';
import { t, tf } from '../../../words/lookup.ts';

/**
 * What the owner may lose: unsaved changes, something that is shown only once, something that is still being made, or
 * what agents' commands do. The first that applies sets the title and the buttons of the question.
 */
const KINDS = ['unsaved', 'uncopied', 'coming', 'running'] as const;
const STAY = {
  unsaved: 'unsaved_stay',
  uncopied: 'cancel',
  coming: 'coming_stay',
  running: 'cancel',
} as const;
const LEAVE = {
  unsaved: 'unsaved_leave',
  uncopied: 'coming_leave',
  coming: 'coming_leave',
  running: 'coming_leave',
} as const;

function sentence(kind: (typeof KINDS)[number], names: string[]) {
  if (kind === 'running') return names.length && tf('running_body', { commands: names.join(', ') });
  if (names.length > 1) return tf(`${kind}_body_many`, { names: names.map(inOwnDirection).join(', ') });
  return names.length && tf(`${kind}_body`, { name: inOwnDirection(names[0]!) });
}

export function startUnsavedWork() {
  askAboutWork((atStake) => {
    if (atStake.answered) return mayLeaveSent(atStake.answered);
    const kind = KINDS.find((one) => atStake[one].length) ?? 'unsaved';
    return confirmDialog({
      title: () => t(`${kind}_title`),
      body: () =>
        KINDS.map((one) => sentence(one, atStake[one]))
          .filter(Boolean)
          .join(' '),
      cancel: () => t(STAY[kind]),
      confirm: () => t(LEAVE[kind]),
      danger: true,
    });
  });

  forgetChoices(TYPED_PREFIX, { but: WORK_PREFIX }); // texts stored by earlier versions
  findStoredWork(() => removeObsoleteCopies().then(storedWorkNames));
  // if the browser's storage for recorded meetings is unavailable, it holds none that the owner could lose
  findStoredWork(() => storedRecordingTitles().catch(() => []));
  onAccountEnd(forgetWork);
  onAccountEnd(forgetRecordings);

  beforeAsking(writeWork);
  window.addEventListener('pagehide', writeWork);
  let told = false;
  onUnsavedWork(() => {
    if (told !== hasUnsavedWork()) void qv2.noteUnsavedWork((told = hasUnsavedWork()));
  });
  qv2.onEnding(async ({ asks }) => {
    void qv2.answerEnding('heard');
    writeWork(); // even when nothing is asked, such as at a shutdown of the computer
    if (asks) return void qv2.answerEnding((await mayDropWork()) ? 'end' : 'stay');
    await saveDrafts();
    void qv2.answerEnding('end');
  });
}
