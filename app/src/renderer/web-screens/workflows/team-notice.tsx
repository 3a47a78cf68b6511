import './workflows.css';
import { useMemo, useState } from 'react';
import { route } from '../../../shared/platform-path.ts';
import { asRecord, asText } from '../../screens/host/index.ts';
import { joined } from '../../words/figures.ts';
import { Field, TextInput, useWorkingCopy, type RunAction } from '../kit/index.ts';
import type { Request } from '../messages/requests.ts';
import { useI18n, useScreen } from '../runtime/index.ts';
import AdvancedStepFields from './inspector/advanced-fields.tsx';
import { advancedStepDefaults } from './model/advanced-steps.ts';
import type { Data } from './model/graph.ts';
import { journeyApi } from './requests.ts';

interface Props {
  request: Request;
  /** The contact whose values are filled into the message. Nothing is sent to them. */
  contactId: string;
  busy: boolean;
  run: RunAction;
}

/** A form for one message to the owner or the team, now or later. */
export default function TeamNotice({ request, contactId, busy, run }: Props) {
  const { say } = useI18n();
  const api = useMemo(() => journeyApi(request), [request]);
  const copy = useWorkingCopy(useScreen().copyOf('team notice'), () => ({
    notice: advancedStepDefaults('notify'),
    time: '',
    /** The request's id, which is the same for each try of this message, so that the message is queued only once. */
    requestId: crypto.randomUUID(),
  }));
  const { notice, time, requestId } = copy.value;
  const [queued, setQueued] = useState<Data>();

  function edit(change: (now: typeof copy.value) => Partial<typeof copy.value>) {
    setQueued(undefined);
    copy.change((now) => ({ ...now, ...change(now), requestId: crypto.randomUUID() }));
  }
  const send = () => run(() => copy.send(queue));
  async function queue() {
    const answer = await request(route`/api/audience/data/notifications`, {
      method: 'SET',
      body: {
        request_id: requestId,
        message: notice,
        source_contact_id: contactId,
        send_at: time ? new Date(time).toISOString() : '',
      },
    });
    setQueued(asRecord(answer));
    copy.end();
    return say('Queued. This is not yet a delivery receipt.');
  }
  const check = () =>
    run(async () => {
      const answer = await request(route`/api/audience/data/notifications/${asText(queued?.id)}`);
      setQueued((before) => ({ ...before, ...asRecord(answer) }));
    });

  return (
    <div className="journey-form">
      <AdvancedStepFields
        api={api}
        node={{ type: 'notify', data: notice }}
        onChange={(patch, how) => {
          // a default sender that the app fills in isn't an edit of the owner's
          if (how?.isDefault && !copy.isBegun())
            copy.mergeRecord({ ...copy.value, notice: { ...notice, ...patch } });
          else edit((now) => ({ notice: { ...now.notice, ...patch } }));
        }}
      />
      <Field label={say('Send time (empty = now)')}>
        <TextInput type="datetime-local" value={time} onChange={(next) => edit(() => ({ time: next }))} />
      </Field>
      <p className="ns-faint">
        {say(
          'Contact variables use the contact selected above. A team notification does not send to that customer.',
        )}
      </p>
      <button type="button" className="primary" disabled={busy || !!queued} onClick={send}>
        {time ? say('Schedule notification') : say('Send notification')}
      </button>
      {queued && (
        <p role="status" className="ns-row">
          <span>{joined(asText(queued.id), asText(queued.status))}</span>
          <button type="button" disabled={busy} onClick={check}>
            {say('Check delivery status')}
          </button>
        </p>
      )}
    </div>
  );
}
