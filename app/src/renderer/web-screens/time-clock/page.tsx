import type { ComponentType } from 'react';
import { useMemo } from 'react';
import { Navigate, useParams } from 'react-router';
import { localTimeZone } from '../../../shared/zoned-time.ts';
import { Places, ToneBadge } from '../kit/index.ts';
import { useI18n, useRead } from '../runtime/index.ts';
import { EmployeesPanel } from './employees/employees-panel.tsx';
import { formatNumber } from './format.ts';
import { RequestsPanel } from './requests/requests-panel.tsx';
import { timeClock } from './routes.ts';
import { SettingsPanel } from './settings/settings-panel.tsx';
import { TimeClock } from './time-clock.ts';
import { TimesheetsPanel } from './timesheets/timesheets-panel.tsx';
import { TodayBoard } from './today/today-board.tsx';
import { t } from './words.ts';

/** The panels, in the order of their tabs. */
const SECTION_PANELS = {
  today: TodayBoard,
  employees: EmployeesPanel,
  timesheets: TimesheetsPanel,
  requests: RequestsPanel,
  settings: SettingsPanel,
} satisfies Record<string, ComponentType>;

const sections = Object.keys(SECTION_PANELS) as (keyof typeof SECTION_PANELS)[];

export function TimeClockPage() {
  const { lang } = useI18n();
  const { section: asked = 'today' } = useParams();
  const section = sections.find((name) => name === asked) ?? 'today';
  const overview = useRead('overview', timeClock.overview);
  const settings = useRead('settings', timeClock.settings);
  const tz = overview.data?.timezone || settings.data?.timezone || localTimeZone();
  const context = useMemo(
    () => ({ overview, settings, tz }),
    [overview.data, overview.error, settings.data, settings.error, tz],
  );

  const pending = overview.data?.pending_requests ?? 0;
  const tabs = sections.map((id) => ({
    id,
    to: id === 'today' ? '/time-clock' : `/time-clock/${id}`,
    label: (
      <>
        {t(id)}
        {id === 'requests' && pending > 0 && <ToneBadge tone="blue">{formatNumber(pending, lang)}</ToneBadge>}
      </>
    ),
  }));
  const Panel = SECTION_PANELS[section];
  return (
    <TimeClock value={context}>
      {section !== asked && <Navigate to="/time-clock" replace />}
      <Places label={t('sections')} tabs={tabs} current={section}>
        <Panel key={section} />
      </Places>
    </TimeClock>
  );
}
