// What the owner typed and has not sent: one draft for each agent and conversation, and beside it each message that was
// sent there until its answer is here. They reach the disk only encrypted, in one file for each account; on a computer that
// cannot encrypt they last for this launch.
import { readFileSync, renameSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { sha256 } from '../foundation/file-digest.ts';
import { replaceFile } from '../foundation/json-file.ts';
import type { SecretStorage } from '../foundation/secret-storage.ts';
import { apiBase } from '../platform/address.ts';
import { loadSessionSecret } from '../settings/session-secret.ts';
import { loadConfig } from '../settings/settings-record.ts';
import { cut } from '../shared/cut.ts';
import { BEGUN, type LeavingMessage } from '../shared/records/chat.ts';
import { shell } from '../shell/index.ts';
import type { SessionService } from './session-services.ts';

const LONGEST_DRAFT = 100_000;
const MOST_DRAFTS = 50;
const MOST_CHARACTERS = 500_000;
const LARGEST_FILE = 2_000_000;
const LONGEST_ID = 200;

/** By agent and conversation; a message on its way has the id of its change as a third. */
type Drafts = Map<string, { text: string; at: number }>;

let store: ReturnType<typeof createDraftStore> | undefined;

/** Made on first use: the keyring is there only once the app is ready. */
export function composerDrafts() {
  return (store ??= createDraftStore(join(shell.app.folder('profile'), 'drafts'), shell.secrets));
}

/** A session that is merely replaced keeps them: without a keyring they are nowhere else. */
export const draftsService: SessionService = {
  start() {},
  stop(reason) {
    if (reason === 'signed_out') store?.forgetMemory();
  },
};

/** Whose drafts a page may ask for: only those of the account that is signed in, on this platform. */
export function draftOwner(account: string): string {
  const { owner_id } = loadConfig();
  if (!owner_id || account !== owner_id || !loadSessionSecret()) throw new Error('sign_in_required');
  return `${apiBase()}:${owner_id}`;
}

export function createDraftStore(folder: string, secrets: SecretStorage, clock = Date.now) {
  const owners = new Map<string, { file: string; drafts: Drafts; persistent: boolean }>();

  function load(owner: string) {
    if (!owner) throw new Error('sign_in_required');
    const file = join(folder, `${sha256(owner)}.bin`);
    const held = owners.get(file) ?? { file, drafts: new Map(), persistent: false };
    // A keyring can be unlocked late: what was typed until then joins the stored drafts instead of replacing them.
    if (!held.persistent && secrets.available()) {
      held.drafts = new Map([...storedDrafts(file, secrets), ...held.drafts]);
      held.persistent = true;
    }
    owners.set(file, held);
    return held;
  }

  function change(owner: string, edit: (drafts: Drafts) => void) {
    const { file, drafts, persistent } = load(owner);
    edit(drafts);
    prune(drafts);
    if (persistent) replaceFile(file, secrets.encrypt(JSON.stringify(Object.fromEntries(drafts))));
    return { persistent };
  }

  /** The newest also when the clock stands still or was set back. */
  const now = (drafts: Drafts) => Math.max(clock(), ...[...drafts.values()].map((draft) => draft.at + 1));

  return {
    read(owner: string, agent: string, conversation = '') {
      const key = keyOf(agent, conversation);
      const { drafts, persistent } = load(owner);
      return { text: cut(drafts.get(key)?.text, LONGEST_DRAFT), persistent };
    },

    /** The empty text deletes the draft. */
    write(owner: string, agent: string, conversation = '', text = '') {
      const key = keyOf(agent, conversation);
      if (typeof text !== 'string' || text.length > LONGEST_DRAFT) throw new Error('draft_too_large');
      return change(owner, (drafts) => {
        if (text) drafts.set(key, { text, at: now(drafts) });
        else drafts.delete(key);
      });
    },

    /** It was a draft until now. */
    leaves(owner: string, agent: string, conversation: string, id: string, text: string) {
      const key = keyOf(agent, conversation, id);
      change(owner, (drafts) => {
        const draft = keyOf(agent, conversation);
        if (drafts.get(draft)?.text === text) drafts.delete(draft);
        drafts.set(key, { text: cut(text, LONGEST_DRAFT), at: now(drafts) });
      });
    },

    /** Its answer is here, or its words are a draft again. */
    hasLeft(owner: string, id: string) {
      change(owner, (drafts) => {
        for (const key of drafts.keys()) if (placeIn(key).id === id) drafts.delete(key);
      });
    },

    leaving: (owner: string): LeavingMessage[] =>
      [...load(owner).drafts].flatMap(([key, { text }]) => {
        const { id = '', ...place } = placeIn(key);
        return id || place.conversation.startsWith(BEGUN) ? [{ id, ...place, text }] : [];
      }),

    forgetMemory: () => owners.clear(),
  };
}

function keyOf(agent: string, conversation: string, ...change: string[]): string {
  const ids = [agent, conversation, ...change];
  if (!agent || ids.some((id) => typeof id !== 'string' || id.length > LONGEST_ID)) {
    throw new Error('invalid_draft_context');
  }
  return JSON.stringify(ids);
}

function placeIn(key: string) {
  const [agentId = '', conversation = '', id] = JSON.parse(key) as string[];
  return { agentId, conversation, id };
}

function prune(drafts: Drafts) {
  const newestFirst = [...drafts].sort(([, one], [, other]) => other.at - one.at);
  let characters = 0;
  for (const [index, [key, { text }]] of newestFirst.entries()) {
    characters += text.length;
    if (index >= MOST_DRAFTS || characters > MOST_CHARACTERS) drafts.delete(key);
  }
}

/** Only a missing file is empty. One that makes no sense is set aside; one that can't be read fails the call. */
function storedDrafts(file: string, secrets: SecretStorage): Drafts {
  const size = statSync(file, { throwIfNoEntry: false })?.size;
  if (size === undefined) return new Map();
  const drafts = size <= LARGEST_FILE ? decode(readFileSync(file), secrets) : undefined;
  if (!drafts) renameSync(file, `${file}.broken-${Date.now()}`);
  return drafts ?? new Map();
}

function decode(bytes: Buffer, secrets: SecretStorage): Drafts | undefined {
  let stored: unknown;
  try {
    stored = JSON.parse(secrets.decrypt(bytes));
  } catch {
    return undefined;
  }
  if (!stored || typeof stored !== 'object' || Array.isArray(stored)) return undefined;
  const drafts: Drafts = new Map();
  for (const [key, draft] of Object.entries(stored)) {
    if (typeof draft?.text === 'string') drafts.set(key, { text: draft.text, at: Number(draft.at) || 0 });
  }
  return drafts;
}
