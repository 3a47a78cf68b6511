import { Activity, useId, useState, type ComponentType } from 'react';
import { deferredFeature, TabList } from '../../kit/index.ts';
import { useI18n } from '../../runtime/index.ts';
import type { SectionProps } from '../audience.ts';

/** The tabs of the settings, in their order. */
const PANELS = {
  connections: deferredFeature(
    () => import('./whatsapp-connections.tsx'),
    () => import('../../messages/words/he.json'),
  ),
  events: deferredFeature(() => import('./events/event-connections.tsx')),
  replies: deferredFeature(() => import('./reply-rules.tsx')),
  reports: deferredFeature(() => import('./report-recipients.tsx')),
  email: deferredFeature(
    () => import('./email-policy.tsx'),
    () => import('../../messages/words/he.json'),
  ),
  data: deferredFeature(() => import('./data/marketing-data.tsx')),
  activity: deferredFeature(() => import('./activity-log.tsx')),
  general: deferredFeature(() => import('./general.tsx')),
} satisfies Record<string, ComponentType>;

type Tab = keyof typeof PANELS;

/** The settings of the audience. A tab that was opened keeps what was typed in it. */
export default function AudienceSettingsTabs({ query }: SectionProps) {
  const { say } = useI18n();
  const id = useId();
  const [current, setCurrent] = useState<Tab>(query.get('section') === 'email' ? 'email' : 'connections');
  const [seen, setSeen] = useState<Tab[]>([current]);
  const labels: Record<Tab, string> = {
    connections: say('Connections & numbers'),
    events: say('External events'),
    replies: say('Reply rules'),
    reports: say('Reports'),
    email: say('Email marketing'),
    data: say('Fields & variables'),
    activity: say('Activity & issues'),
    general: say('General'),
  };
  const panelId = (tab: Tab) => `${id}-${tab}`;
  return (
    <>
      <TabList
        label={say('Audience settings')}
        items={(Object.keys(PANELS) as Tab[]).map((tab) => ({ id: tab, label: labels[tab] }))}
        current={current}
        foldsUnder={600}
        panelId={panelId}
        onChange={(tab) => {
          setCurrent(tab);
          if (!seen.includes(tab)) setSeen([...seen, tab]);
        }}
      />
      {seen.map((tab) => {
        const Panel = PANELS[tab];
        return (
          <Activity key={tab} mode={tab === current ? 'visible' : 'hidden'}>
            <div id={panelId(tab)} role="tabpanel" aria-label={labels[tab]} className="aud-panel">
              <Panel />
            </div>
          </Activity>
        );
      })}
    </>
  );
}
