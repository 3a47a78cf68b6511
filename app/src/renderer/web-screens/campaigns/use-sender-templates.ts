import { useState } from 'react';
import { selectedSenderIds } from '../messages/message-form.ts';
import type { MessageApi } from '../messages/requests.ts';
import { approvedOfficialTemplates, type MessageTemplate } from '../messages/templates.ts';
import { useI18n, useRead } from '../runtime/index.ts';
import { isWhatsApp, type CampaignForm } from './campaign-form.ts';

const NONE: MessageTemplate[] = [];

/** The templates of the first chosen WhatsApp number. */
export function useSenderTemplates(api: MessageApi, form: CampaignForm) {
  const { say } = useI18n();
  const [first = ''] = isWhatsApp(form) ? selectedSenderIds(form) : [];
  const [isRefreshing, setRefreshing] = useState(false);
  const load = async () => (first ? api.officialTemplates(first) : NONE);
  const read = useRead(`templates ${first}`, load);
  const all = read.data ?? NONE;
  return {
    templates: {
      all,
      /** Reads the current templates without showing them; only `put` does that. */
      load,
      put: read.put,
      /** Adds a new template, or replaces the one with its name and language. */
      add(made: MessageTemplate) {
        const isSame = ({ name, language }: MessageTemplate) =>
          name === made.name && language === made.language;
        read.put([made, ...approvedOfficialTemplates(all).filter((one) => !isSame(one))]);
      },
    },
    isLoading: isRefreshing || (!read.data && read.error === undefined),
    error:
      read.error === undefined
        ? ''
        : say('Could not load WhatsApp templates. Refresh or check the connection.'),
    /** Reads the templates again. The old ones stay until the answer has come. */
    async refresh() {
      setRefreshing(true);
      await read.reload({ quiet: true });
      setRefreshing(false);
    },
  };
}
