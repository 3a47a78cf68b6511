import { useState, type ComponentProps } from 'react';
import { deferredFeature, useOwnPosition } from '../../kit/index.ts';
import { useRead, useScreen } from '../../runtime/index.ts';
import { useAudience } from '../audience.ts';

const Builder = deferredFeature(
  () => import('../../workflows/builder.tsx'),
  () => import('../../workflows/words/he.json'),
);

type Open = ComponentProps<typeof Builder>['selectedWorkflow'];

/** The open workflow is kept here, so that it stays open when the list is read again. */
export default function Workflows() {
  const { api, lists, dashboard } = useAudience();
  const { toast } = useScreen();
  const [open, setOpen] = useState<Open>();
  useOwnPosition(open ? 'journey' : '');
  const { senders = [] } = dashboard.data ?? {};
  const [first] = senders;
  const templates = useRead(`templates ${first?.id ?? ''}`, async () =>
    first ? api.writing.officialTemplates(first.id) : [],
  );
  const workflows = useRead('workflows', api.workflows);
  return (
    <Builder
      request={api.request}
      lists={lists}
      senders={senders}
      templates={templates.data ?? NONE}
      workflows={workflows.data ?? []}
      setWorkflows={(change) => workflows.put(change(workflows.data ?? []))}
      selectedWorkflow={open}
      setSelectedWorkflow={setOpen}
      onMessage={(text, tone) => toast(text, tone ?? 'ok')}
    />
  );
}

const NONE: never[] = [];
