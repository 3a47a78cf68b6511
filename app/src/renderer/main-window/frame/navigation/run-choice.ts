import { friendlyError } from '../../../words/failure-sentences.ts';
import { sayAside } from '../../chat/run/index.ts';
import { destinations, type DestinationId } from '../../ground/layout/index.ts';

let run = 0;

export const choicesRun = () => run;

/**
 * Runs what the owner chose in a menu or the palette. Both are closed by then: the line under the chat shows a failure.
 */
export async function runChoice(choice: DestinationId | (() => unknown)): Promise<void> {
  run++;
  try {
    await (typeof choice === 'function' ? choice() : destinations.go(choice));
  } catch (failure) {
    console.error('A choice led nowhere', failure);
    sayAside(() => friendlyError(failure));
  }
}
