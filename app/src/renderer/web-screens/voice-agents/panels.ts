// The parts of this screen that have a folder of their own, and where they come from. One that is absent has no tab and
// no button. They take their props from `panel-props.ts`.
import type { ComponentType } from 'react';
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

type Panel<Props extends object> = ComponentType<Props> | undefined;

/** Its module has the component as `default`, and is fetched when it is first drawn. */
export const panel = <Props extends object>(load: () => Promise<{ default: ComponentType<Props> }>) =>
  deferredFeature(load) as Panel<Props>;

// --- tabs of the editor ---

export const FlowSettingsPanel = panel<FlowSettingsProps>(() => import('./settings/flow-settings.tsx'));

export const BusinessConnectionsPanel = panel<BusinessConnectionsProps>(
  () => import('./connections/connections.tsx'),
);

export const CapabilitiesPanel = panel<CapabilitiesProps>(() => import('./capabilities/capabilities.tsx'));

export const LeadsWorkspace = panel<LeadsWorkspaceProps>(() => import('./leads/leads-workspace.tsx'));

export const ActivityView = panel<ActivityViewProps>(() => import('./activity/activity-view.tsx'));

export const PhoneLinesPanel = panel<PhoneLinesProps>(() => import('./trying/phone-lines.tsx'));

// --- in the editor's side panel ---

export const Simulator = panel<SimulatorProps>(() => import('./trying/simulator.tsx'));

// --- dialogs of the editor ---

export const TestCallDialog = panel<TestCallProps>(() => import('./trying/test-call-dialog.tsx'));

export const SaveTemplateDialog = panel<SaveTemplateProps>(() => import('./trying/save-template-dialog.tsx'));

// --- dialogs of the page ---

export const LiveCallsWorkspace = panel<LiveCallsProps>(() => import('./live-calls/live-calls-dialog.tsx'));

export const CampaignsWorkspace = panel<CampaignsProps>(() => import('./calling/workspace.tsx'));

export const PhoneNumbersWorkspace = panel<PhoneNumbersProps>(() => import('./numbers/numbers-dialog.tsx'));
