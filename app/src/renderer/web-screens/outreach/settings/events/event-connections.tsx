import { useEffect, useMemo, useState } from 'react';
import { joined } from '../../../../words/figures.ts';
import {
  isApproved,
  Loaded,
  Outcome,
  useOneAction,
  useSecretPanel,
  useWorkingCopy,
} from '../../../kit/index.ts';
import type { MessageTemplate } from '../../../messages/templates.ts';
import { useI18n, useRead, useScreen } from '../../../runtime/index.ts';
import { useAudience } from '../../audience.ts';
import { ConnectionDetails, eventStatus } from './connection-details.tsx';
import { newConnectionForm, PlanFault, planOf, type EventConnection } from './connection-plan.ts';
import { connectionsApi } from './connections-api.ts';
import { NewConnection } from './new-connection.tsx';
import { json, openConnection, type OpenConnection } from './open-connection.ts';

const SAMPLE = json({ event_id: 'test-1', email: 'maya@customers.example', phone: '+15550123' });

/** Connections through which the owner's other systems report events, and what happens after each event. */
export default function EventConnections() {
  const speech = useI18n();
  const { say } = speech;
  const { api: audience } = useAudience();
  const api = useMemo(() => connectionsApi(audience.request), [audience]);
  const all = useRead('connections', api.list);
  const workflows = useRead('workflows', async () => (await audience.workflows()).filter(isApproved));
  const { busy, notice, error, setError, run, stop, isStopping } = useOneAction();

  const copy = useWorkingCopy(useScreen().copyOf('event connection'), newConnectionForm);
  const { value: form } = copy;
  const [templates, setTemplates] = useState<MessageTemplate[]>([]);
  const [open, setOpen] = useState<OpenConnection>();
  const [sample, setSample] = useState(SAMPLE);

  const faults: Record<PlanFault['fault'], string> = {
    fields: say('Each custom field needs a unique name and source path'),
    events: say('Each provider event name must be unique'),
    template: say('Choose a sender and approved template'),
    params: say('Parameters must be an array'),
  };
  const withoutSecret = say(
    'The connection is saved, but its secret didn’t arrive. Rotate the secret to get one.',
  );

  const { secrets, makeSecret, showSecret } = useSecretPanel(
    'event connection',
    say('Connection secret — shown once. Store securely.'),
  );
  const tellSecret = ({ id, name }: EventConnection, secret: string) => showSecret(secret, { name, of: id });

  /** Opens a connection, and reads its latest state and events. */
  async function show(one: EventConnection) {
    setOpen((now) => openConnection(now, one));
    const [connections, events] = await Promise.all([api.list(), api.events(one)]);
    all.put(connections);
    setOpen((now) => (now?.connection.id === one.id ? { ...now, events } : now));
  }
  // somebody else may have paused the open connection, or changed its steps
  useEffect(() => {
    setOpen((now) => {
      const there = all.data?.find(({ id }) => id === now?.connection.id);
      return now && there && there.revision !== now.connection.revision ? openConnection(now, there) : now;
    });
  }, [all.data]);
  const create = () => run(() => copy.send(add));
  async function add() {
    let config;
    try {
      config = planOf(form, templates);
    } catch (fault) {
      throw fault instanceof PlanFault ? new Error(faults[fault.fault]) : fault;
    }
    const { connection, secret } = await makeSecret(() => api.create({ name: form.name, config }, all.data));
    copy.saved(form, newConnectionForm());
    void all.reload({ quiet: true });
    if (secret) tellSecret(connection, secret);
    await show(connection);
    return secret ? '' : withoutSecret;
  }

  return (
    <div className="aud-form">
      <h2>{say('External event connections')}</h2>
      <p className="muted">
        {say(
          'Connect registrations or purchases from your app or another system to a list and Flow. Choose once what happens for each new member.',
        )}
      </p>
      <Outcome error={error || notice} />
      {secrets}
      <Loaded read={all} rows={1}>
        {(connections) => (
          <div className="segmented">
            <button type="button" disabled={busy} aria-pressed={!open} onClick={() => setOpen(undefined)}>
              {say('New connection')}
            </button>
            {connections.map((one) => (
              <button
                key={one.id}
                type="button"
                disabled={busy}
                aria-pressed={one.id === open?.connection.id}
                onClick={() => run(() => show(one))}
              >
                {joined(one.name, eventStatus(one.status, speech))}
              </button>
            ))}
          </div>
        )}
      </Loaded>
      {!open ? (
        <div className="aud-form">
          <NewConnection
            form={form}
            onChange={(next) => {
              copy.change(next);
              setError('');
            }}
            workflows={workflows.data ?? []}
            templates={templates}
            onTemplates={setTemplates}
            onFailure={setError}
          />
          <button
            type="button"
            className="primary aud-start"
            disabled={busy || !form.name || !form.list}
            onClick={create}
          >
            {say('Save connection draft')}
          </button>
        </div>
      ) : (
        <ConnectionDetails
          key={open.connection.id}
          {...{
            api,
            open,
            setOpen,
            sample,
            setSample,
            busy,
            run,
            stop,
            makeSecret,
            tellSecret,
            withoutSecret,
          }}
          isPausing={isStopping()}
          refresh={() => show(open.connection)}
          onChanged={() => void all.reload({ quiet: true })}
        />
      )}
    </div>
  );
}
