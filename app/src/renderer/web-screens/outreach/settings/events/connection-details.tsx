import { route } from '../../../../../shared/platform-path.ts';
import { useEffect, type Dispatch, type SetStateAction } from 'react';
import { saveOver } from '../../../../controls/save-over.ts';
import { joined } from '../../../../words/figures.ts';
import {
  Field,
  formatPlatformTime,
  EarlierChangesNote,
  UserText,
  useAsShown,
  useWorkingCopy,
  type RunAction,
} from '../../../kit/index.ts';
import { useI18n, useScreen, type Speech } from '../../../runtime/index.ts';
import type { EventConnection } from './connection-plan.ts';
import type { ConnectionsApi } from './connections-api.ts';
import {
  hasEditedPlan,
  json,
  mayActivate,
  openConnection,
  withoutTestResult,
  type OpenConnection,
} from './open-connection.ts';

/** Names the status of a connection, or of an event that came through it. */
export function eventStatus(status: string, { say }: Pick<Speech, 'say'>): string {
  const names: Record<string, string> = {
    draft: say('Draft'),
    active: say('Active'),
    paused: say('Paused'),
    queued: say('Queued'),
    retry: say('Retry pending'),
    failed: say('Needs attention'),
    completed: say('Steps handed off'),
    ignored: say('Did not match'),
  };
  return names[status] ?? status;
}

interface Props {
  api: ConnectionsApi;
  open: OpenConnection;
  setOpen: Dispatch<SetStateAction<OpenConnection | undefined>>;
  /** An event, as JSON, to test the steps with. */
  sample: string;
  setSample(sample: string): void;
  busy: boolean;
  /** Runs one action at a time. The text that an action returns is shown above the panel. */
  run: RunAction;
  stop: RunAction;
  isPausing: boolean;
  refresh(): Promise<void>;
  /** Called after a change, so that the list of connections is read again. */
  onChanged(): void;
  makeSecret<Answer>(make: () => Promise<Answer>): Promise<Answer>;
  tellSecret(of: EventConnection, secret: string): void;
  withoutSecret: string;
}

/** One connection: its steps, a test without effect, and the events that came through it. */
export function ConnectionDetails(props: Props) {
  const {
    api,
    open,
    setOpen,
    sample,
    setSample,
    busy,
    run,
    stop,
    isPausing,
    refresh,
    onChanged,
    makeSecret,
    tellSecret,
    withoutSecret,
  } = props;
  const { connection, plan, preview, events } = open;
  const speech = useI18n();
  const { say, lang } = speech;
  const { webBase, copyOf } = useScreen();
  const isAsShown = useAsShown();
  const isEdited = hasEditedPlan(open);
  /** Changes the open connection. Does nothing if another connection was opened meanwhile. */
  const update = (next: (now: OpenConnection) => OpenConnection) =>
    setOpen((now) => (now?.connection.id === connection.id ? next(now) : now));

  const copy = useWorkingCopy(
    copyOf('event connection', connection.id, route`/api/event-connections#${connection.id}`),
    () => ({
      plan: json(connection.config),
    }),
  );
  const { value, mergeRecord } = copy;
  useEffect(() => void mergeRecord({ plan: json(connection.config) }), [connection.config, mergeRecord]);
  // notes the edited steps in the open connection, which can't be tested or activated until they are saved
  useEffect(() => {
    if (plan !== value.plan) update((now) => withoutTestResult({ ...now, plan: value.plan }));
  }, [value.plan]);

  /** Reads the connection again, since the platform accepts changes only to the current revision. */
  const current = async () => (await api.list()).find(({ id }) => id === connection.id) ?? connection;
  async function change(body: Parameters<ConnectionsApi['change']>[1], there?: EventConnection) {
    const answer = await api.change(there ?? (await current()), body);
    update((now) => ({ ...now, connection: answer.connection }));
    onChanged();
    return answer;
  }
  const pause = () => stop(async () => void (await change({ status: 'paused' })));
  /** Activates the connection. From then on it acts on real events, so its steps must be those that the owner sees. */
  const activate = () =>
    run(async () => {
      let there = connection;
      const isShown = await isAsShown({
        seen: connection.config,
        read: async () => (there = await current()).config,
        show: () => update((now) => ({ ...openConnection(now, there), events: now.events })),
      });
      if (isShown) await change({ status: 'active' }, there);
    });
  const rotate = () =>
    run(async () => {
      const { secret: made } = await makeSecret(() => change({ rotate: true }));
      if (made) tellSecret(connection, made);
      return made ? '' : withoutSecret;
    });
  const savePlan = () =>
    run(async () => {
      let there = connection;
      const outcome = await saveOver(copy, {
        async read() {
          there = await current();
          return { plan: json(there.config) };
        },
        write: (next) => change({ config: JSON.parse(next.plan) as unknown }, there),
        nameOf: () => say('Action plan'),
      });
      if (!outcome) return;
      copy.saved(outcome.value, { plan: json(outcome.saved.connection.config) });
      update(withoutTestResult);
    });
  const tryIt = () =>
    run(async () => {
      const found = await api.preview(connection, sample);
      update((now) => ({ ...now, preview: found }));
    });
  const retry = (event: string) =>
    run(async () => {
      await api.retry(event);
      await refresh();
    });

  return (
    <>
      <h3>
        <UserText text={joined(connection.name, eventStatus(connection.status, speech))} />
      </h3>
      <p>
        {say('Webhook endpoint')}{' '}
        <code dir="ltr" className="literal">
          {`${webBase}/api/event-connections/receive/${connection.id}`}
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
      <button type="button" className="aud-start" disabled={busy} onClick={rotate}>
        {say('Rotate secret (invalidates the previous one)')}
      </button>
      <EarlierChangesNote copy={copy} />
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
          value={value.plan}
          onChange={({ target }) => copy.set({ plan: target.value })}
        />
      </details>
      <button type="button" className="aud-start" disabled={busy || !isEdited} onClick={savePlan}>
        {say('Save steps')}
      </button>
      <Field label={say('Sample event — preview without execution')}>
        <textarea
          data-passing=""
          dir="ltr"
          rows={6}
          className="ns-code"
          spellCheck={false}
          value={sample}
          onChange={({ target }) => {
            setSample(target.value);
            update(withoutTestResult);
          }}
        />
      </Field>
      {isEdited && <p className="ns-faint">{say('Save the steps before you test or activate them.')}</p>}
      <div className="ns-row">
        <button type="button" disabled={busy || isEdited} onClick={tryIt}>
          {say('Test mapping and conditions')}
        </button>
        {connection.status === 'active' ? (
          <button type="button" disabled={isPausing} onClick={pause}>
            {say('Pause')}
          </button>
        ) : (
          <button type="button" className="primary" disabled={busy || !mayActivate(open)} onClick={activate}>
            {say('Activate connection')}
          </button>
        )}
        <button type="button" disabled={busy} onClick={() => run(refresh)}>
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
            <span data-row-name="">
              {joined(eventStatus(event.status, speech), formatPlatformTime(event.created_at, lang))}
            </span>
            {event.error && <p className="failure">{event.error}</p>}
            <details>
              <summary>{say('Step receipts')}</summary>
              <pre dir="ltr">{json(event.results)}</pre>
            </details>
            {['failed', 'retry'].includes(event.status) && (
              <button type="button" disabled={busy} onClick={() => retry(event.id)}>
                {say('Retry using current configuration')}
              </button>
            )}
          </li>
        ))}
      </ul>
    </>
  );
}
