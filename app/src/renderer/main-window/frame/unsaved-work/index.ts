// The question about unsaved work, also when the app is to end.
import { confirmDialog } from '../../../controls/dialogs.ts';
import { qv2 } from '../../../shared/qv2.ts';
import {
  askAboutWork,
  hasUnsavedWork,
  mayDropWork,
  onUnsavedWork,
  unsavedAfter,
} from '../../../shared/unsaved-work.ts';
import { isolated } from '../../../words/isolated.ts';
import { t, tf } from '../../../words/lookup.ts';

export function startUnsavedWork() {
  askAboutWork((names) =>
    confirmDialog({
      title: () => t('unsaved_title'),
      body: () =>
        names.length === 1
          ? tf('unsaved_body', { name: isolated(names[0]!) })
          : tf('unsaved_body_many', { names: names.map(isolated).join(', ') }),
      cancel: () => t('unsaved_stay'),
      confirm: () => t('unsaved_leave'),
      danger: true,
    }),
  );

  let told = false;
  onUnsavedWork(() => {
    if (told !== hasUnsavedWork()) void qv2.noteUnsavedWork((told = hasUnsavedWork()));
  });
  qv2.onEnding(async ({ asks }) => {
    void qv2.answerEnding('heard');
    if (asks) return void qv2.answerEnding((await mayDropWork()) ? 'end' : 'stay');
    await unsavedAfter();
    void qv2.answerEnding('end');
  });
}
