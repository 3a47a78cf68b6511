import { readFailure } from '../../host/index.ts';
import { failureText } from '../../kits/social/index.ts';
import { named, t } from '../words.ts';

/** The brain and the content agent refuse with codes that have sentences of their own. */
export const actionFailure = (failure: unknown): string =>
  named('chat.errors', readFailure(failure).code, '') || failureText(failure, t('genericError'));
