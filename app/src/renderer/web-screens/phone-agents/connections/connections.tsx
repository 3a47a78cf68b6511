import '../panels.css';
import './connections.css';
import { useEffect, useMemo, useState } from 'react';
import { TabList, useCopyOf, useWorkingCopy } from '../../kit/index.ts';
import { useI18n } from '../../runtime/index.ts';
import type { BusinessConnectionsProps } from '../panel-props.ts';
import { DryRun, type DryRunFacts } from './dry-run.tsx';
import { FollowThrough } from './follow-through.tsx';
import { Introduction } from './introduction.tsx';
import { Knowledge, noSource, type Source } from './knowledge.tsx';
import { LoadingNote } from './loading-note.tsx';
import type { ConnectionsCatalog, FollowThroughActivity, PreviewStep } from './records.ts';
import { connectionsOf } from './requests.ts';
import { Settings } from './settings.tsx';
import { LeadWebhook } from './webhook.tsx';

type Place = 'setup' | 'dry-run' | 'follow-through' | 'webhook';

/** What the agent may know before a call, and what its business does after one. */
export default function BusinessConnectionsPanel(tab: BusinessConnectionsProps) {
  const { profile, doc, busy, task, stop, onMoved } = tab;
  const { say } = useI18n();
  const api = useMemo(() => connectionsOf(profile.id), [profile.id]);
  const [place, setPlace] = useState<Place>('setup');
  const [catalog, setCatalog] = useState<ConnectionsCatalog>();
  const [activity, setActivity] = useState<FollowThroughActivity>();
  const excerpt = useWorkingCopy<Source>(useCopyOf()('excerpt'), () => noSource);
  /** Shows what the owner has chosen in the notebooks. Only edits of the excerpt are unsaved work, not the choice. */
  function showSource(next: Source) {
    excerpt.end();
    excerpt.mergeRecord(next);
  }
  const [facts, setFacts] = useState<DryRunFacts>({});
  const [preview, setPreview] = useState<{ of: typeof doc; steps: PreviewStep[] }>();
  // any change of the flow, also by "Undo", makes the preview outdated
  if (preview && preview.of !== doc) setPreview(undefined);

  const load = () =>
    task(async () => {
      const [resources, events] = await Promise.all([api.catalog(), api.activity()]);
      setCatalog(resources);
      setActivity(events);
    });
  useEffect(() => {
    if (!catalog) void load();
  }, [api]);

  return (
    <fieldset className="voice-lock voice-page" disabled={busy && place !== 'follow-through'}>
      {place === 'setup' && <Introduction />}
      <TabList<Place>
        label={say('Connections')}
        current={place}
        onChange={(next) => {
          onMoved();
          setPlace(next);
        }}
        items={[
          { id: 'setup', label: say('Connections') },
          { id: 'dry-run', label: say('Dry run') },
          { id: 'follow-through', label: say('Follow-through') },
          { id: 'webhook', label: say('Webhook') },
        ]}
      />
      {place === 'webhook' ? (
        <LeadWebhook api={api} {...tab} />
      ) : !catalog ? (
        <LoadingNote text={say('Loading your business resources…')} onReload={load} />
      ) : place === 'setup' ? (
        <>
          <Knowledge
            api={api}
            notebooks={catalog.notebooks}
            source={excerpt.value}
            onSource={showSource}
            onEdit={excerpt.change}
            {...tab}
          />
          <Settings catalog={catalog} {...tab} />
        </>
      ) : place === 'dry-run' ? (
        <DryRun
          fields={doc.fields}
          catalog={catalog}
          facts={facts}
          onFacts={(next) => {
            setFacts(next);
            setPreview(undefined);
          }}
          steps={preview?.steps}
          onPreview={() => task(async () => setPreview({ of: doc, steps: await api.preview(doc, facts) }))}
        />
      ) : (
        <FollowThrough {...{ api, activity, busy, task, stop }} onActivity={setActivity} onReload={load} />
      )}
    </fieldset>
  );
}
