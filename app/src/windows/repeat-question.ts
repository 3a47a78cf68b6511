// Asks the owner in the main window whether to send a change to the platform again. If the platform didn't answer, it
// may have made the change already.
import { tellWindow } from '../foundation/event-hub.ts';
import type { UnansweredWrite } from '../shared/records/problem.ts';
import { showMain, windowHidden } from './main-window.ts';
import { windowQuestion } from './window-question.ts';

const repetition = windowQuestion<'again' | 'check'>('check');
let before: Promise<unknown> = Promise.resolve();

export const hearRepetition = repetition.hear;

/** Asks whether to send this change to the platform again. Questions are asked one after the other. */
export function askAgain(write: UnansweredWrite): Promise<boolean> {
  const asked = before.then(() => {
    // the owner may be in another window, such as the launcher
    if (windowHidden()) showMain();
    return repetition.ask(() => tellWindow('platform:unanswered', write));
  });
  before = asked;
  return asked.then((answer) => answer === 'again');
}
