// What the parts of this screen that have a folder of their own are given. `panels.ts` says where they come from.
import type { RunAction } from '../kit/index.ts';
import type { VoiceAgentProfile, VoiceFlowDocument } from './records.ts';
import type { SimulationRun } from './simulation.ts';

/** One undo step. A flow that is equal to the present one is none. */
export type SetFlow = (next: VoiceFlowDocument | ((now: VoiceFlowDocument) => VoiceFlowDocument)) => void;

/**
 * Whether a tab holds edits of its own. Told in a plain effect, `useEffect(() => onDirty(isDirty), [isDirty])`, without a
 * cleanup: that would also run when the screen only sleeps. The editor forgets it when the tab goes.
 */
type OnDirty = (isDirty: boolean) => void;

// --- tabs of the editor ---

export interface FlowSettingsProps {
  doc: VoiceFlowDocument;
  setDoc: SetFlow;
}

export interface BusinessConnectionsProps {
  profile: VoiceAgentProfile;
  doc: VoiceFlowDocument;
  setDoc: SetFlow;
  /** While a task runs, all but what `stop` does is locked. */
  busy: boolean;
  task: RunAction;
  stop: RunAction;
  /** Another part of the tab is shown, and the editor's alert spoke of the one before. */
  onMoved(): void;
}

export interface CapabilitiesProps {
  profile: VoiceAgentProfile;
  onDirty: OnDirty;
  /** Opens the simulator with a new conversation. */
  onTest(): void;
  /** Puts a text into the message box of "Build by chat". */
  onDesign(text: string): void;
}

export interface LeadsWorkspaceProps {
  profile: VoiceAgentProfile;
  /** Whether the flow has unsaved edits. */
  dirty: boolean;
  onDirty: OnDirty;
  /** Asks the chat to make a recommendation true. */
  onRefine(text: string): void;
}

export interface ActivityViewProps {
  /** As the platform has answered it. */
  data?: unknown;
  /** The conversation that is looked at, as answered. Without one the activity shows. */
  run?: unknown;
  onInspect?(runId: string): void;
  onStatus?(request: { id: string; work_version?: number }, status: string): void;
  onClose(): void;
  backLabel?: string;
}

export interface PhoneLinesProps {
  profile: VoiceAgentProfile;
  dirty: boolean;
  /** The switch "Agent enabled" as it is set, saved or not. */
  enabled: boolean;
  busy: boolean;
  task: RunAction;
  onTestCall(): void;
  onGetNumber(): void;
}

// --- in the editor's side panel ---

export interface SimulatorProps {
  doc: VoiceFlowDocument;
  dirty: boolean;
  enabled: boolean;
  busy: boolean;
  task: RunAction;
  run: SimulationRun | undefined;
  setRun(run: SimulationRun): void;
  /** Begins a new conversation in the place of this one. */
  onStart(): void;
}

// --- dialogs of the editor ---

export interface TestCallProps {
  profile: VoiceAgentProfile;
  dirty: boolean;
  onClose(): void;
  /** Leads to the revisions. */
  onReview(): void;
  onStarted(callId: string): void;
}

export interface SaveTemplateProps {
  doc: VoiceFlowDocument;
  onClose(): void;
  onSaved(template: { name: string }): void;
}

// --- dialogs of the page ---

export interface LiveCallsProps {
  /** The id of the business whose calls are shown. */
  business: string;
  /** The call that is open at first, or an empty text. */
  initialCall: string;
  onClose(): void;
}

export interface CampaignsProps {
  /** Moves when numbers may have changed: read the options again. */
  numbersVersion: number;
  onGetNumber(): void;
  onClose(): void;
}

/** How the owner came back from a payment page. */
export interface CheckoutReturn {
  tab: 'wallet' | 'numbers';
  /** Of a card that was to be saved, and of minutes that were to be bought. */
  setup: CheckoutOutcome;
  pack: CheckoutOutcome;
  session: string;
}

export type CheckoutOutcome = 'success' | 'cancelled' | '';

export interface PhoneNumbersProps {
  initialTab: 'wallet' | 'numbers';
  stripeReturn?: CheckoutReturn;
  onClose(): void;
}
