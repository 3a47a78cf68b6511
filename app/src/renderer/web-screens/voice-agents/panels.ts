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
const absent = <Props extends object>(): Panel<Props> => undefined;

// --- tabs of the editor ---

export const FlowSettingsPanel = absent<FlowSettingsProps>();

export const BusinessConnectionsPanel = absent<BusinessConnectionsProps>();

export const CapabilitiesPanel = absent<CapabilitiesProps>();

export const LeadsWorkspace = absent<LeadsWorkspaceProps>();

export const ActivityView = absent<ActivityViewProps>();

export const PhoneLinesPanel = absent<PhoneLinesProps>();

// --- in the editor's side panel ---

export const Simulator = absent<SimulatorProps>();

// --- dialogs of the editor ---

export const TestCallDialog = absent<TestCallProps>();

export const SaveTemplateDialog = absent<SaveTemplateProps>();

// --- dialogs of the page ---

export const LiveCallsWorkspace = absent<LiveCallsProps>();

export const CampaignsWorkspace = panel<CampaignsProps>(() => import('./calling/workspace.tsx'));

export const PhoneNumbersWorkspace = absent<PhoneNumbersProps>();
