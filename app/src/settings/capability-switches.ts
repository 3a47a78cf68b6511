/** Switches for optional capabilities of agents, read from the settings each time, so that a change counts at once. */
import type { FeatureView } from '../shared/records/basics.ts';
import { loadConfig, saveConfig } from './settings-record.ts';

interface Feature {
  /** Whether the capability is on by default. */
  on: boolean;
  about: string;
}

/** The switches, in the order in which every list shows them. */
const FEATURES = {
  command_guard: {
    on: true,
    about:
      'a command that looks destructive always asks, with the reason shown - even when agents work on their own',
  },
  sandbox: {
    on: false,
    about:
      "commands run at Low integrity inside a job: they cannot change the owner's files, registry or other programs",
  },
  checkpoints: {
    on: true,
    about: "a restore point per run: put this computer back the way it was before the agent's task",
  },
  multi_step: {
    on: true,
    about:
      'computer control may run a short, verified chain of predicted steps between two looks (fewer model calls)',
  },
} satisfies Record<string, Feature>;

type FeatureName = keyof typeof FEATURES;

/** Whether a capability is switched on. False for an unknown name. */
export function enabled(name: string): boolean {
  return isFeature(name) && resolve(name).enabled;
}

/** Stores the owner's choice. The choice has no effect while an environment variable sets the switch. */
export function set(name: string, value: unknown): FeatureView[] {
  if (!isFeature(name)) throw new Error(`unknown capability: ${name}`);
  saveConfig({ features: { ...loadConfig().features, [name]: Boolean(value) } });
  return view();
}

export function view(): FeatureView[] {
  return (Object.keys(FEATURES) as FeatureName[]).map((name) => {
    const { on, about } = FEATURES[name];
    const resolved = resolve(name);
    return { name, ...resolved, default: on, about, locked: resolved.decided_by === 'environment' };
  });
}

function isFeature(name: string): name is FeatureName {
  return Object.hasOwn(FEATURES, name);
}

function resolve(name: FeatureName): Pick<FeatureView, 'enabled' | 'decided_by'> {
  const forced = process.env[`QV_DESKTOP_FEATURE_${name.toUpperCase()}`];
  if (forced) return { enabled: !/^\s*(0|false|off|no)\s*$/i.test(forced), decided_by: 'environment' };
  const chosen = loadConfig().features?.[name];
  if (typeof chosen === 'boolean') return { enabled: chosen, decided_by: 'owner' };
  return { enabled: FEATURES[name].on, decided_by: 'default' };
}
