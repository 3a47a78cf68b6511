import { friendlyError } from '../../../words/failure-sentences.ts';
import { sayAside } from '../../chat/run/index.ts';
import { destinations, type DestinationId } from '../../ground/layout/index.ts';

let run = 0;

/** How many so far. */
export const choicesRun = () => run;

/** The menu or palette is gone by the time its choice fails, so the activity line says it. */
export async function runChoice(choice: DestinationId | (() => unknown)): Promise<void> {
  run++;
  try {
    await (typeof choice === 'function' ? choice() : destinations.go(choice));
  } catch (failure) {
    console.error('A choice led nowhere', failure);
    sayAside(() => friendlyError(failure));
  }
}
