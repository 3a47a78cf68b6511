// Whether something that may have been done is to be done again: the owner decides in the main window, for all doors.
import { tellWindow } from '../foundation/event-hub.ts';
import type { UnansweredWrite } from '../shared/records/problem.ts';
import { showMain, windowHidden } from './main-window.ts';
import { windowQuestion } from './window-question.ts';

const repetition = windowQuestion<'again' | 'check'>('check');
let before: Promise<unknown> = Promise.resolve();

export const hearRepetition = repetition.hear;

/** Two of them are asked one after the other. */
export function askAgain(write: UnansweredWrite): Promise<boolean> {
  const asked = before.then(() => {
    // who pressed in the launcher or another window would wait in vain
    if (windowHidden()) showMain();
    return repetition.ask(() => tellWindow('platform:unanswered', write));
  });
  before = asked;
  return asked.then((answer) => answer === 'again');
}
