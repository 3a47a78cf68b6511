// The larger parts of this screen, each loaded when it is first drawn. Their props are in `panel-props.ts`, which
// imports none of them.
//
// The editor gives each part the flow, `setDoc` to change it, and `task`, which runs one action at a time. A part that
// has unsaved edits of its own says so through `onDirty`. Keep flows exactly as received: they are compared as text to
// see whether they are saved.
import { deferredFeature } from '../kit/index.ts';
import type {
  FlowSettingsProps,
  BusinessConnectionsProps,
  CapabilitiesProps,
  LeadsWorkspaceProps,
  ActivityViewProps,
  PhoneLinesProps,
  SimulatorProps,
  TestCallProps,
  SaveTemplateProps,
  LiveCallsProps,
  CampaignsProps,
  PhoneNumbersProps,
} from './panel-props.ts';

export type * from './panel-props.ts';

// --- tabs of the editor ---

export const FlowSettingsPanel = deferredFeature<FlowSettingsProps>(
  () => import('./settings/flow-settings.tsx'),
);

export const BusinessConnectionsPanel = deferredFeature<BusinessConnectionsProps>(
  () => import('./connections/connections.tsx'),
);

export const CapabilitiesPanel = deferredFeature<CapabilitiesProps>(
  () => import('./capabilities/capabilities.tsx'),
);

export const LeadsWorkspace = deferredFeature<LeadsWorkspaceProps>(
  () => import('./leads/leads-workspace.tsx'),
);

export const ActivityView = deferredFeature<ActivityViewProps>(() => import('./activity/activity-view.tsx'));

export const PhoneLinesPanel = deferredFeature<PhoneLinesProps>(() => import('./testing/phone-lines.tsx'));

// --- in the editor's side panel ---

export const Simulator = deferredFeature<SimulatorProps>(() => import('./testing/simulator.tsx'));

// --- dialogs of the editor ---

export const TestCallDialog = deferredFeature<TestCallProps>(() => import('./testing/test-call-dialog.tsx'));

export const SaveTemplateDialog = deferredFeature<SaveTemplateProps>(
  () => import('./testing/save-template-dialog.tsx'),
);

// --- dialogs of the page around the editor ---

export const LiveCallsWorkspace = deferredFeature<LiveCallsProps>(
  () => import('./live-calls/live-calls-dialog.tsx'),
);

export const CampaignsWorkspace = deferredFeature<CampaignsProps>(() => import('./campaigns/workspace.tsx'));

export const PhoneNumbersWorkspace = deferredFeature<PhoneNumbersProps>(
  () => import('./numbers/numbers-dialog.tsx'),
);
