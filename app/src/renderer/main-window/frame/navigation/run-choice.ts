import { friendlyError } from '../../../words/failure-sentences.ts';
import { sayAside } from '../../chat/run/index.ts';
import { destinations, type DestinationId } from '../../ground/layout/index.ts';

/** The menu or palette is gone by the time its choice fails, so the activity line says it. */
export async function runChoice(choice: DestinationId | (() => unknown)): Promise<void> {
  try {
    await (typeof choice === 'function' ? choice() : destinations.go(choice));
  } catch (failure) {
    console.error('A choice led nowhere', failure);
    sayAside(() => friendlyError(failure));
  }
}
