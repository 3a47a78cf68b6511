import { readFailure } from '../../host/index.ts';
import { failureText } from '../../kits/social/index.ts';
import { named, t } from '../words.ts';

/** The sentence for a failed message to the content agent, or for a failed change of its rules or styles. */
export const actionFailure = (failure: unknown): string =>
  named('chat.errors', readFailure(failure).code, '') || failureText(failure, t('genericError'));
