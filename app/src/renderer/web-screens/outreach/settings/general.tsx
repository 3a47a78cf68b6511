import { ErrorLine, Placeholder, Switch, useRowsOnScroll } from '../../kit/index.ts';
import { useI18n } from '../../runtime/index.ts';
import { useAudience } from '../audience.ts';

/** Switches for all marketing messages and for each automation. A refused change leaves a switch as it was. */
export default function GeneralSettings() {
  const { say } = useI18n();
  const { api, dashboard, busy, run } = useAudience();
  const { settings, automations = [] } = dashboard.data ?? {};
  const { rows, end } = useRowsOnScroll(automations);
  if (!dashboard.data && dashboard.error === undefined) return <Placeholder />;
  const setSending = (isOn: boolean) => run(async () => void (await api.setSending(isOn)));
  return (
    <>
      <section>
        <div className="set-row">
          <div className="set-text">
            <p className="set-label">{say('Send marketing messages')}</p>
            <p className="set-desc">
              {settings?.env_disabled
                ? say('Zevovozo has paused sending for now. Your own choice applies again afterwards.')
                : say(
                    'When this is off, no campaign, flow or automation sends anything. You can still reply.',
                  )}
            </p>
          </div>
          <Switch
            label={<span className="web-unseen">{say('Send marketing messages')}</span>}
            checked={!!settings?.is_enabled}
            disabled={!settings || busy}
            onChange={setSending}
          />
        </div>
        {dashboard.data && !settings && (
          <ErrorLine
            text={say('Couldn’t tell whether sending is on.')}
            onRetry={() => dashboard.reload({ quiet: true })}
          />
        )}
      </section>
      <section>
        <h2>{say('Automations')}</h2>
        {dashboard.data && !automations.length && <p className="empty">{say('No automations yet.')}</p>}
        {rows.map(({ id, name, description, enabled }) => (
          <div key={id} className="set-row">
            <div className="set-text">
              <p className="set-label" dir="auto">
                {name}
              </p>
              <p className="set-desc" dir="auto">
                {description}
              </p>
            </div>
            <Switch
              label={<span className="web-unseen">{name}</span>}
              checked={enabled}
              disabled={busy}
              onChange={(isOn) => run(async () => void (await api.setAutomation(id, isOn)))}
            />
          </div>
        ))}
        <span ref={end} />
      </section>
    </>
  );
}
