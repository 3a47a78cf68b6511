// Asks the owner before the app repeats a request that may already have been carried out. All screens, panels and
// windows use this one dialog.
import { confirmDialog } from '../../../controls/dialogs.ts';
import { qv2 } from '../../../shared/qv2.ts';
import { inOwnDirection } from '../../../words/isolate.ts';
import { t, tf } from '../../../words/lookup.ts';
import { messageTime } from '../../../words/relative-time.ts';
import { followPresses, pressBefore } from './pressed-names.ts';

export function startRepeatQuestion() {
  followPresses();
  qv2.onUnanswered(async ({ sentAt }) => {
    void qv2.answerRepetition('heard');
    const button = pressBefore(sentAt);
    const isAgain = await confirmDialog({
      title: () => t('repeat_title'),
      body: () =>
        tf(button ? 'repeat_body' : 'repeat_body_unnamed', {
          button: inOwnDirection(button),
          time: messageTime(sentAt),
        }),
      cancel: () => t('repeat_check'),
      confirm: () => t('repeat_again'),
      danger: true,
    });
    void qv2.answerRepetition(isAgain ? 'again' : 'check');
  });
}
