// The props of this screen's larger parts. `panels.ts` says where the parts are loaded from.
import type { RunAction } from '../kit/index.ts';
import type { VoiceAgentProfile, VoiceFlowDocument } from './records.ts';
import type { SimulationRun } from './simulation.ts';

/** Changes the flow. Each call is one undo step. Setting an equal flow does nothing. */
export type SetFlow = (next: VoiceFlowDocument | ((now: VoiceFlowDocument) => VoiceFlowDocument)) => void;

/**
 * Tells whether a tab has unsaved edits of its own. Call this in a plain effect, `useEffect(() => onDirty(isDirty),
 * [isDirty])`, without a cleanup, which would also run when the owner goes to another screen. When the owner opens
 * another tab, the editor itself asks whether to drop the edits, and then counts the tab as unedited.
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
  /** While an action runs, everything but `stop` is locked. */
  busy: boolean;
  task: RunAction;
  stop: RunAction;
  /** Called when another part of the tab was opened, so that the editor clears its error about the previous part. */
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
  /** Sends a recommendation to "Build by chat", which then proposes a change of the flow. */
  onRefine(text: string): void;
}

export interface ActivityViewProps {
  /** The agent's figures, requests and conversations, as the platform returned them. */
  data?: unknown;
  /** The open conversation, as the platform returned it. Without one, `data` is shown. */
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
  /** Starts a new conversation in place of this one. */
  onStart(): void;
}

// --- dialogs of the editor ---

export interface TestCallProps {
  profile: VoiceAgentProfile;
  dirty: boolean;
  onClose(): void;
  /** Opens the revisions, to review and publish. */
  onReview(): void;
  onStarted(callId: string): void;
}

export interface SaveTemplateProps {
  doc: VoiceFlowDocument;
  onClose(): void;
  onSaved(template: { name: string }): void;
}

// --- dialogs of the page around the editor ---

export interface LiveCallsProps {
  /** The id of the business whose calls are shown. */
  business: string;
  /** The call to open at first, or an empty text. */
  initialCall: string;
  onClose(): void;
}

export interface CampaignsProps {
  /** Changes when the dialog where phone numbers are bought closes. The options for campaigns are then read again. */
  numbersVersion: number;
  onGetNumber(): void;
  onClose(): void;
}

/** The outcome of a payment, if this screen was opened with the address to which the payment page returns the owner. */
export interface CheckoutReturn {
  tab: 'wallet' | 'numbers';
  /** The outcome of saving a card (`setup`), and of adding call balance (`pack`). */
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
