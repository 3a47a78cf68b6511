// Creates an item, which is a piece of content on the social hub's board, from a new post, step by step. After a
// failure the next try goes on at the step that failed, so that one post never becomes two items.
import { stepPause, type ScreenContext } from '../../host/index.ts';
import { uploadVersion } from '../../kits/social/index.ts';
import { readOutcome } from '../records.ts';
import type { HubCalls } from '../routes.ts';
import { t } from '../words.ts';
import { CAPTION_MAX, draftKind, draftTitle, type Draft } from './draft.ts';

const WAITS = 60;
const WAIT_MS = 2000;

/** What the platform already has of the post. */
interface Made {
  item: string;
  facts: string;
  text: string;
  /** For each file that was sent, the id that it has as a version of the item. */
  versions: Map<File, string>;
  /** Files that were sent, but may not have arrived. */
  unsure: Set<File>;
}

export const nothingMade = (): Made => ({
  ...{ item: '', facts: '', text: '', versions: new Map(), unsure: new Set() },
});

interface Ways {
  ctx: ScreenContext;
  calls: HubCalls;
  say(progress: string): void;
}

/** Creates the post, and returns whether it is approved: not if its files take too long to prepare. */
export async function makePost(
  made: Made,
  { text, files }: Draft,
  { platform, business }: { platform: string; business: string },
  { ctx, calls, say }: Ways,
): Promise<boolean> {
  const kind = draftKind(files);
  const facts = { title: draftTitle({ text, files }), kind, platforms: platform ? [platform] : [] };
  if (!made.item) made.item = (await calls.addItem({ ...facts, business_id: business, stage: 'idea' })).id;
  else if (made.facts !== JSON.stringify(facts)) await calls.changeItem(made.item, facts);
  made.facts = JSON.stringify(facts);

  const { item } = made;
  if (text !== made.text)
    await calls.saveCopy(item, { platform: 'default', caption: text.slice(0, CAPTION_MAX) });
  made.text = text;

  for (const [at, file] of files.entries()) {
    if (made.unsure.has(file)) await lookFor(file);
    if (!made.versions.has(file)) await send(file, files.length > 1 ? `${at + 1}/${files.length} · ` : '');
  }
  const isReady = !files.length || (await becomeReady());
  const versions = files.map((file) => made.versions.get(file)!);
  if (!isReady) return false;
  if (kind === 'carousel') await calls.saveSlides(item, versions);
  await calls.approve(item, versions[0]);
  return true;

  async function send(file: File, n: string) {
    const tell = (share: number) => say(t('sched.compose.uploading', { n, p: Math.round(share * 100) }));
    tell(0);
    made.unsure.add(file);
    const { version } = readOutcome(await uploadVersion(ctx, item, file, { onProgress: tell }));
    made.unsure.delete(file);
    if (version.state === 'failed') fail(file, version.error);
    made.versions.set(file, version.id);
  }

  /** Checks whether a file was received although the answer to its upload was lost. */
  async function lookFor(file: File) {
    const { versions } = await calls.item(item);
    const known = new Set(made.versions.values());
    const arrived = versions.find(
      ({ id, filename, state }) => filename === file.name && state !== 'failed' && !known.has(id),
    );
    if (arrived) made.versions.set(file, arrived.id);
    made.unsure.delete(file);
  }

  async function becomeReady() {
    say(t('sched.compose.preparing'));
    for (let wait = 0; wait < WAITS; wait++) {
      if (wait) await stepPause(WAIT_MS);
      const { versions } = await calls.item(item);
      const own = files.map((file) => ({
        file,
        version: versions.find(({ id }) => id === made.versions.get(file)),
      }));
      const lost = own.find(({ version }) => version?.state === 'failed');
      if (lost) fail(lost.file, lost.version!.error);
      if (own.every(({ version }) => version?.state === 'ready')) return true;
    }
    return false;
  }

  function fail(file: File, why: string): never {
    made.versions.delete(file);
    throw new BadFile(t('review.versionFailed', { n: file.name, e: why }));
  }
}

/** An error whose message is written for the owner. */
export class BadFile extends Error {}
