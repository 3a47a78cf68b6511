/** Lists and changes the switches for agents' optional capabilities, and tells which of them this computer supports. */
import { policyChanged } from '../foundation/event-hub.ts';
import { clearAll } from '../owner-files/restore-points.ts';
import { enabled, set, view } from '../settings/capability-switches.ts';
import type { FeatureView, ListedFeature } from '../shared/records/basics.ts';
import { protectedRuns } from './executors/protected-run.ts';

export function listCapabilities(): Promise<ListedFeature[]> {
  return Promise.all(view().map((feature) => (feature.name === 'sandbox' ? withProbe(feature) : feature)));
}

export async function switchCapability(name: string, on: boolean) {
  set(name, on);
  if (name === 'sandbox') {
    protectedRuns.forget();
    if (on) void protectedRuns.probe();
  }
  policyChanged.tell();
  // an environment variable may keep the switch on, and then the restore points stay
  if (name === 'checkpoints' && !on && !enabled(name)) await clearAll();
}

async function withProbe(feature: FeatureView): Promise<ListedFeature> {
  const supported = process.platform === 'win32';
  if (!supported || !feature.enabled) return { ...feature, supported };
  const { available, reason } = await protectedRuns.probe();
  return { ...feature, supported, available, unavailable_reason: reason };
}
