import { useEffect, useRef, useState } from 'react';
import type { MessageTemplate } from '../../messages/templates.ts';
import type { WhatsAppNumber } from '../../messages/whatsapp-accounts.ts';
import type { JourneyApi } from '../requests.ts';

const NONE: MessageTemplate[] = [];

/** The templates of the WhatsApp number that will send, or `fallback` while none is chosen. */
export function useSenderTemplates(
  api: JourneyApi,
  sender: Pick<WhatsAppNumber, 'id' | 'account'> | undefined,
  fallback: MessageTemplate[],
) {
  const latest = useRef(api);
  useEffect(() => void (latest.current = api));
  const { id = '', account = '' } = sender ?? {};
  const [read, setRead] = useState({ of: '', templates: NONE });
  const of = `${id} ${account}`;

  useEffect(() => {
    if (!id) return undefined;
    let isWanted = true;
    latest.current
      .templates(id, account)
      .catch(() => NONE)
      .then((templates) => isWanted && setRead({ of, templates }));
    return () => void (isWanted = false);
  }, [id, account, of]);
  const all = id ? (read.of === of ? read.templates : NONE) : fallback;
  return {
    all,
    isLoading: !!id && read.of !== of,
    /** Reads the current templates; call `put` to show them. After a failure, returns those already shown. */
    load: async () => (id ? api.templates(id, account).catch(() => all) : all),
    put: (templates: MessageTemplate[]) => setRead({ of, templates }),
  };
}
