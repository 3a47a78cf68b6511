import { readFailure } from '../../host/index.ts';
import { failureText } from '../../kits/social/index.ts';
import { named, t } from '../words.ts';

/** The sentence for a refusal by the brain or the content agent, whose codes have sentences of their own. */
export const actionFailure = (failure: unknown): string =>
  named('chat.errors', readFailure(failure).code, '') || failureText(failure, t('genericError'));
