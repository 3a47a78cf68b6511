import { useState } from 'react';
import '../../../controls/earlier-changes-note.css';
import { copiesIn, endCopies, isSame } from '../../../controls/working-copy.ts';
import { t } from '../../../words/lookup.ts';
import { Failure, UserText, useOneAction } from '../../kit/index.ts';
import { useI18n, useRead, useScreen } from '../../runtime/index.ts';
import { useAudience } from '../audience.ts';
import { isEditable, readCampaign } from './campaign-records.ts';

/** Unsaved changes to planned sends that have gone out or were canceled meanwhile. A new send can begin with them. */
export function UnsavedSendChanges() {
  const speech = useI18n();
  const { say } = speech;
  const { api, compose } = useAudience();
  const { copyOf } = useScreen();
  const [copies] = useState(() =>
    copiesIn<object>(
      (id) => copyOf('planned send', id),
      () => {},
    ),
  );
  // the id of a whole send has no slash; an id with a slash belongs to a part of a send, such as its test message
  const [ids, setIds] = useState(() => copies.ids().filter((id) => !id.includes('/')));
  const { busy, error, run } = useOneAction();
  const { data: sends = [] } = useRead(`late changes ${ids.join()}`, async () => {
    const all = await Promise.all(ids.map((id) => api.sends.fieldsOf(id).catch(() => undefined)));
    const late = all.filter((one) => one !== undefined).filter((one) => !isEditable(readCampaign(one)));
    if (!late.length) return [];
    const { campaignFormDefaults } = await import('../../campaigns/campaign-form.ts');
    return late.filter((initial) => {
      const { id, channel } = readCampaign(initial);
      const sent = campaignFormDefaults(channel, initial, { speech, isEditing: true });
      const isChanged = !isSame({ ...sent, ...copies.get(id) }, sent);
      // the changes were saved, but the app ended before the answer came
      if (!isChanged) endCopies(copyOf('planned send', id));
      return isChanged;
    });
  });

  function end(id: string) {
    endCopies(copyOf('planned send', id));
    setIds(ids.filter((one) => one !== id));
  }
  const beginAnew = (initial: Record<string, unknown>) =>
    run(async () => {
      const { id, channel } = readCampaign(initial);
      if (await compose({ channel, initial, changes: copies.get(id), from: 'scheduled' })) end(id);
    });

  return (
    <>
      {sends.map((initial) => {
        const { id, name } = readCampaign(initial);
        return (
          <p key={id} className="earlier-changes" role="status">
            <span>
              <UserText text={name} /> · {t('copy_here')}
            </span>
            <button type="button" disabled={busy} onClick={() => beginAnew(initial)}>
              {say('Duplicate send')}
            </button>
            <button type="button" className="ghost" onClick={() => end(id)}>
              {t('typed_discard')}
            </button>
          </p>
        );
      })}
      <Failure>{error}</Failure>
    </>
  );
}
