// The switches for what agents can do on this computer, used by the settings and the permissions panel.
import type { ListedFeature } from '../../../../shared/records/basics.ts';
import { onOff } from '../../../controls/on-off.ts';
import { settingRow } from '../../../controls/setting-row.ts';
import { el } from '../../../shared/element.ts';
import { qv2 } from '../../../shared/qv2.ts';
import { inOwnDirection } from '../../../words/isolate.ts';
import { t, tf } from '../../../words/lookup.ts';

const capabilityNames = ['command_guard', 'sandbox', 'checkpoints', 'multi_step'] as const;
type CapabilityName = (typeof capabilityNames)[number];

interface CapabilitySwitches {
  /** A `.set-row` for each of `capabilityNames`, disabled until their state was read. */
  rows: HTMLElement[];
  /** Reads the switches and updates the rows in place. Throws if they can't be read. */
  paintCapabilities(): Promise<void>;
}

export function capabilitySwitches(): CapabilitySwitches {
  const switches = capabilityNames.map((name) => capabilityRow(name, paintCapabilities));

  async function paintCapabilities() {
    const { features } = await qv2.featuresList();
    for (const { name, show } of switches) {
      const feature = features.find((listed) => listed.name === name);
      if (feature) show(feature);
    }
  }
  return { rows: switches.map(({ row }) => row), paintCapabilities };
}

function capabilityRow(name: CapabilityName, readAgain: () => Promise<void>) {
  const label = `capability_${name}` as const;
  const { row, text, slot } = settingRow(
    () => t(label),
    () => t(`${label}_hint`),
    () => t('device_label'),
  );
  row.dataset.capability = name;
  const notes = el('div');
  text.append(notes);

  const control = onOff({
    name: label,
    warnBeforeOff: name === 'checkpoints' ? 'capability_checkpoints_off' : undefined,
    async write(isOn) {
      try {
        await qv2.setFeature(name, isOn);
      } finally {
        // reads the switches again even after a failure: the switch may have been stored before a later step failed
        await readAgain();
      }
      return isOn;
    },
  });
  slot.append(control.toggle);

  function show(feature: ListedFeature) {
    control.show(feature.enabled, { locked: feature.locked });
    notes.replaceChildren(...notesOf(feature));
  }
  return { name, row, show };
}

function notesOf({ enabled, locked, supported, available, unavailable_reason = '' }: ListedFeature) {
  const notes: HTMLElement[] = [];
  if (supported === false) {
    notes.push(el('p', 'set-status muted', () => t('capability_windows_only')));
  } else if (enabled && available === false) {
    const reason = inOwnDirection(unavailable_reason);
    notes.push(el('p', 'set-status warn', () => tf('capability_unavailable', { reason })));
  }
  if (locked) notes.push(el('p', 'set-status muted', () => t('capability_locked')));
  return notes;
}
