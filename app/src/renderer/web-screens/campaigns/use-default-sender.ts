import { useEffect, useEffectEvent } from 'react';
import { defaultSender } from '../messages/email-senders.ts';
import type { MessageApi } from '../messages/requests.ts';

/**
 * Chooses the default email sender (see `defaultSender`) while `isMissing`. The picker in the step "Message" does the
 * same, but an owner who writes quickly leaves that step before the platform has named the senders.
 */
export function useDefaultSender(
  { emailSenders }: Pick<MessageApi, 'emailSenders'>,
  isMissing: boolean,
  choose: (appId: string) => void,
) {
  const chooseNow = useEffectEvent(choose);
  useEffect(() => {
    if (!isMissing) return undefined;
    let isWanted = true;
    emailSenders().then(
      ({ senders }) => {
        const usual = defaultSender(senders);
        if (isWanted && usual) chooseNow(usual.app_id);
      },
      () => {}, // the campaign can't be confirmed without a sender, and the platform then says why
    );
    return () => void (isWanted = false);
  }, [emailSenders, isMissing]);
}
