import { useRef, useState } from 'react';
import { route, type Route } from '../../../../../shared/platform-path.ts';
import { asList, asRecord, asText } from '../../../../screens/host/index.ts';
import { orFound } from '../../../../shared/unanswered.ts';
import { joined } from '../../../../words/figures.ts';
import { Field, Loaded, Own } from '../../../kit/index.ts';
import type { MessageTemplate } from '../../../messages/templates.ts';
import { useI18n, useRead, useScreen } from '../../../runtime/index.ts';
import { useAudience } from '../../audience.ts';
import { isApproved } from '../../records.ts';
import type { RequestOptions } from '../../requests.ts';
import { useOneAction } from '../use-one-action.ts';
import {
  newConnectionForm,
  PlanFault,
  planOf,
  readConnection,
  readConnections,
  readEvent,
  type EventConnection,
} from './connection-plan.ts';
import { NewConnection } from './new-connection.tsx';

const CONNECTIONS = route`/api/event-connections`;
const json = (value: unknown) => JSON.stringify(value, null, 2);
const SAMPLE = json({ event_id: 'test-1', email: 'maya@customers.example', phone: '+15550123' });

/** The owner's other systems report what happened there; each connection says once what follows from it. */
export default function EventConnections() {
  const { say } = useI18n();
  const { webBase } = useScreen();
  const { api } = useAudience();
  const { request } = api;
  const all = useRead('connections', async () => readConnections(await request(CONNECTIONS)));
  const workflows = useRead('workflows', async () => (await api.workflows()).filter(isApproved));
  const { busy, message, run } = useOneAction();

  const [form, setForm] = useState(newConnectionForm);
  const [templates, setTemplates] = useState<MessageTemplate[]>([]);
  const [failure, setFailure] = useState('');
  const [selected, setSelected] = useState<EventConnection>();
  /** Given once, and held nowhere else. */
  const [secret, setSecret] = useState('');
  const [plan, setPlan] = useState('');
  const [sample, setSample] = useState(SAMPLE);
  const [preview, setPreview] = useState<unknown>();
  const [events, setEvents] = useState<ReturnType<typeof readEvent>[]>([]);
  const shownId = useRef('');
  const isEdited = !!selected && plan !== json(selected.config);

  const labels: Record<string, string> = {
    draft: say('Draft'),
    active: say('Active'),
    paused: say('Paused'),
    queued: say('Queued'),
    retry: say('Retry pending'),
    failed: say('Needs attention'),
    completed: say('Steps handed off'),
    ignored: say('Did not match'),
  };
  const label = (status: string) => labels[status] ?? status;
  const faults: Record<PlanFault['fault'], string> = {
    fields: say('Each custom field needs a unique name and source path'),
    events: say('Each provider event name must be unique'),
    template: say('Choose a sender and approved template'),
    params: say('Parameters must be an array'),
  };

  async function readEvents({ id }: EventConnection) {
    const answer = asRecord(await request(route`/api/event-connections/${id}/events`));
    if (shownId.current === id) setEvents(asList(answer.events).map(readEvent));
  }
  /** A text that was edited stays, if it is the same connection's. */
  async function select(one: EventConnection, given = '') {
    const isSame = shownId.current === one.id;
    shownId.current = one.id;
    setSelected(one);
    setSecret(given);
    setPreview(undefined);
    if (!isSame || !isEdited) setPlan(json(one.config));
    if (!isSame) setEvents([]);
    await readEvents(one);
  }
  function startNew() {
    shownId.current = '';
    setSelected(undefined);
    setSecret('');
    setPreview(undefined);
    setEvents([]);
  }

  const withoutSecret = say(
    'The connection is saved, but its secret didn’t arrive. Rotate the secret to get one.',
  );
  /** When no answer came, the list tells what became of it. The secret comes only with the answer. */
  const send = (path: Route, how: RequestOptions, isIt: (one: EventConnection) => boolean) =>
    orFound(
      path,
      async () => {
        const answer = asRecord(await request(path, how));
        return { connection: readConnection(answer.connection), secret: asText(answer.secret) };
      },
      async () => {
        const connection = readConnections(await request(CONNECTIONS)).find(isIt);
        return connection && { connection, secret: '' };
      },
    );
  const create = () =>
    run(async () => {
      let config;
      try {
        config = planOf(form, templates);
      } catch (fault) {
        throw fault instanceof PlanFault ? new Error(faults[fault.fault]) : fault;
      }
      const body = { name: form.name, config };
      const isNew = ({ id, name }: EventConnection) =>
        name === form.name && all.data?.every((one) => one.id !== id) === true;
      const { connection, secret } = await send(CONNECTIONS, { method: 'POST', body }, isNew);
      setForm(newConnectionForm());
      void all.reload({ quiet: true });
      await select(connection, secret);
      return secret ? '' : withoutSecret;
    });
  const change = async ({ id, revision }: EventConnection, body: object) => {
    const { connection: changed, secret } = await send(
      route`/api/event-connections/${id}`,
      { method: 'PATCH', body: { revision, ...body } },
      (one) => one.id === id && one.revision !== revision,
    );
    setSelected(changed);
    void all.reload({ quiet: true });
    return { changed, secret };
  };

  return (
    <div className="aud-form">
      <h2>{say('External event connections')}</h2>
      <p className="muted">
        {say(
          'Connect registrations or purchases from your app or another system to a list and Flow. Choose once what happens for each new member.',
        )}
      </p>
      {(message || failure) && (
        <p className="failure" role="alert">
          {message || failure}
        </p>
      )}
      <Loaded read={all} rows={1}>
        {(connections) => (
          <div className="ns-row">
            <button type="button" disabled={busy} aria-pressed={!selected} onClick={startNew}>
              {say('New connection')}
            </button>
            {connections.map((one) => (
              <button
                key={one.id}
                type="button"
                disabled={busy}
                aria-pressed={one.id === selected?.id}
                onClick={() => run(() => select(one))}
              >
                {joined(one.name, label(one.status))}
              </button>
            ))}
          </div>
        )}
      </Loaded>
      {!selected ? (
        <>
          <NewConnection
            form={form}
            onChange={(next) => {
              setForm(next);
              setFailure('');
            }}
            workflows={workflows.data ?? []}
            templates={templates}
            onTemplates={setTemplates}
            onFailure={setFailure}
          />
          <button
            type="button"
            className="primary aud-start"
            disabled={busy || !form.name || !form.list}
            onClick={create}
          >
            {say('Save connection draft')}
          </button>
        </>
      ) : (
        <>
          <h3>
            <Own text={joined(selected.name, label(selected.status))} />
          </h3>
          <p>
            {say('Webhook endpoint')}{' '}
            <code dir="ltr" className="literal">
              {`${webBase}/api/event-connections/receive/${selected.id}`}
            </code>
          </p>
          <p className="ns-faint">
            {say(
              'Send the secret in Authorization: Bearer or the _connection_secret body field. Do not place it in the URL. Configure the provider field mapping accordingly.',
            )}
          </p>
          <p className="ns-faint">
            {say(
              'In a Zevovozo app, POST from the server after saving the registration. Keep the secret server-side, never in page code. List-only mode does not start automatic messages; configure the follow-up action here.',
            )}
          </p>
          {secret && (
            <Field label={say('Connection secret — shown once. Store securely.')}>
              <input
                readOnly
                dir="ltr"
                autoComplete="off"
                value={secret}
                onFocus={({ target }) => target.select()}
              />
            </Field>
          )}
          <button
            type="button"
            className="aud-start"
            disabled={busy}
            onClick={() =>
              run(async () => {
                const { secret: made } = await change(selected, { rotate: true });
                setSecret(made);
                return made ? '' : withoutSecret;
              })
            }
          >
            {say('Rotate secret (invalidates the previous one)')}
          </button>
          <details className="aud-fields">
            <summary>{say('Advanced step configuration')}</summary>
            <p className="ns-faint">
              {say(
                'Your agent can configure steps. Destination IDs are fixed here, never chosen by incoming events.',
              )}
            </p>
            <textarea
              dir="ltr"
              rows={16}
              className="ns-code"
              spellCheck={false}
              aria-label={say('Action plan')}
              value={plan}
              onChange={({ target }) => {
                setPlan(target.value);
                setPreview(undefined);
              }}
            />
          </details>
          <button
            type="button"
            className="aud-start"
            disabled={busy || !isEdited}
            onClick={() =>
              run(async () => {
                const { changed } = await change(selected, { config: JSON.parse(plan) as unknown });
                setPlan(json(changed.config));
                setPreview(undefined);
              })
            }
          >
            {say('Save steps')}
          </button>
          <Field label={say('Sample event — preview without execution')}>
            <textarea
              dir="ltr"
              rows={6}
              className="ns-code"
              spellCheck={false}
              value={sample}
              onChange={({ target }) => {
                setSample(target.value);
                setPreview(undefined);
              }}
            />
          </Field>
          {isEdited && <p className="ns-faint">{say('Save the steps before you test or activate them.')}</p>}
          <div className="ns-row">
            <button
              type="button"
              disabled={busy || isEdited}
              onClick={() =>
                run(async () =>
                  setPreview(
                    await request(route`/api/event-connections/${selected.id}/preview`, {
                      method: 'POST',
                      body: sample,
                    }),
                  ),
                )
              }
            >
              {say('Test mapping and conditions')}
            </button>
            {selected.status === 'active' ? (
              <button
                type="button"
                disabled={busy}
                onClick={() => run(async () => void (await change(selected, { status: 'paused' })))}
              >
                {say('Pause')}
              </button>
            ) : (
              <button
                type="button"
                className="primary"
                disabled={busy || isEdited || preview === undefined}
                onClick={() => run(async () => void (await change(selected, { status: 'active' })))}
              >
                {say('Activate connection')}
              </button>
            )}
            <button type="button" disabled={busy} onClick={() => run(() => select(selected))}>
              {say('Refresh history')}
            </button>
          </div>
          {preview !== undefined && <pre dir="ltr">{json(preview)}</pre>}
          <p className="ns-faint">
            {say(
              'Completed steps do not prove delivery: messages and tasks continue in their native systems. Pausing stops new steps, not work already handed off.',
            )}
          </p>
          <ul className="aud-events">
            {events.map((event) => (
              <li key={event.id}>
                <span>{joined(label(event.status), event.created_at)}</span>
                {event.error && <p className="failure">{event.error}</p>}
                <details>
                  <summary>{say('Step receipts')}</summary>
                  <pre dir="ltr">{json(event.results)}</pre>
                </details>
                {['failed', 'retry'].includes(event.status) && (
                  <button
                    type="button"
                    disabled={busy}
                    onClick={() =>
                      run(async () => {
                        await request(
                          route`/api/event-connections/events/${event.id}/retry?use_current_config=true`,
                          { method: 'POST' },
                        );
                        await select(selected);
                      })
                    }
                  >
                    {say('Retry using current configuration')}
                  </button>
                )}
              </li>
            ))}
          </ul>
        </>
      )}
    </div>
  );
}
