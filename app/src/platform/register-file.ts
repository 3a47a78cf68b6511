/** Reads and writes the change register's file. If it can't be encrypted, the owner's texts are left out. */
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { asFields, asList, asNumber, textOrJson } from '../foundation/outside-values.ts';
import { isLocked, readSealed, writeSealed } from '../foundation/sealed-file.ts';
import type { SecretStorage } from '../foundation/secret-storage.ts';
import { loadConfig } from '../settings/settings-record.ts';
import { apiBase } from './address.ts';
import type { Outcome, RegisterStore, StoredChange } from './change-register.ts';
import { byTrace } from './request.ts';

export function registerFile(profile: string, secrets: SecretStorage): RegisterStore {
  const file = join(profile, 'on-its-way.bin');
  const owner = () => `${apiBase()}:${loadConfig().owner_id ?? ''}`;
  let isEmpty = false;
  return {
    lookUp: byTrace,
    read() {
      if (isLocked(file, secrets)) return undefined;
      const stored = asFields(readSealed(file, secrets));
      if (stored.owner !== owner()) return { changes: [], outcomes: [] };
      return {
        changes: asList(stored.changes)
          .map(storedChange)
          .filter((one) => one !== undefined),
        outcomes: asList(stored.outcomes).filter(isOutcome),
      };
    },
    write({ changes, outcomes }) {
      const wasEmpty = isEmpty;
      isEmpty = !changes.length && !outcomes.length;
      if (isEmpty && wasEmpty) return;
      const shown = secrets.available() ? changes : changes.map((one) => ({ ...one, fields: undefined }));
      writeSealed(file, secrets, { owner: owner(), changes: shown, outcomes });
    },
    clear() {
      rmSync(file, { force: true });
      isEmpty = true;
    },
  };
}

function storedChange(given: unknown): StoredChange | undefined {
  const { id, path, effect, fields, print, ...others } = asFields(given);
  if (typeof id !== 'string' || typeof path !== 'string' || typeof print !== 'string') return undefined;
  return {
    ...{ id, path, print },
    isNamed: others.isNamed === true,
    effect: effect === 'same' ? 'same' : 'new',
    business: textOrJson(others.business),
    about: textOrJson(others.about),
    sentAt: asNumber(others.sentAt),
    leftAt: asNumber(others.leftAt),
    anyBusiness: others.anyBusiness === true,
    ...(fields !== undefined && { fields: asFields(fields) }),
  };
}

function isOutcome(given: unknown): given is [string, Outcome] {
  const [id, outcome] = asList(given);
  return typeof id === 'string' && (outcome === 'done' || outcome === 'refused');
}
