// Saves an avatar: never twice, never over a newer version, and without losing what the owner changes meanwhile.
import { qv2 } from '../../../shared/qv2.ts';
import { changedFields, cleaned, includesAll, isRivedo, linesOf, rebased, same } from '../config.ts';
import type { Library } from '../library.ts';
import type { Avatar, Config } from '../records.ts';
import { codeOf, Issue } from '../words.ts';
import { interactionIssue } from './interaction-rules.ts';
import type { OpenAvatar } from './open-avatar.ts';

type Shelf = Pick<Library, 'putFirst' | 'reload' | 'rowOf' | 'whenFresh'> & {
  memory: Pick<Library['memory'], 'avatars'>;
  routes: Pick<Library['routes'], 'create' | 'save'>;
};

/** Merges a version saved elsewhere into the open avatar. False if the owner has to decide about a field. */
export function follow(of: OpenAvatar, newer: Avatar): boolean {
  const { config } = of.avatar;
  const isClash = (field: string) =>
    !same(newer.config[field], of.saved[field]) && !same(newer.config[field], config[field]);
  if (changedFields(config, of.saved).some(isClash)) {
    of.newer = newer;
    return false;
  }
  of.avatar = { ...newer, config: rebased(config, of.saved, newer.config) };
  Object.assign(of, { saved: newer.config, newer: undefined, notice: 'a:avatarCopy.updatedElsewhere' });
  of.drawing++;
  return true;
}

export function avatarSaving(library: Shelf) {
  const { memory, routes } = library;

  /** Puts a saved avatar into the editor. What the owner has changed since `base` was sent stays unsaved. */
  function accept(of: OpenAvatar, saved: Avatar, base: Config) {
    of.avatar = { ...saved, config: rebased(of.avatar.config, base, saved.config) };
    of.saved = saved.config;
    of.newer = undefined;
    library.putFirst(saved);
  }

  async function saveExisting(of: OpenAvatar, sent: Config, isPublishing: boolean): Promise<Avatar> {
    const { id, revision } = of.avatar;
    try {
      return await routes.save(id, sent, revision);
    } catch (failure) {
      if (codeOf(failure) !== 'stale_revision') throw failure;
      await library.reload();
      const newer = library.rowOf(id);
      // the newer version comes from an earlier try of this save, whose answer was lost
      if (newer && includesAll(newer.config, sent)) return newer;
      of.attempt = undefined;
      // the owner must see the merged version before it is published
      if (!newer || !follow(of, newer) || isPublishing) throw failure;
      return routes.save(id, cleaned(of.avatar.config), newer.revision);
    }
  }

  /** Creates the avatar. If the answer to an earlier try was lost, first looks in the list for the avatar it made. */
  async function saveFirst(of: OpenAvatar, sent: Config): Promise<Avatar> {
    const { lost } = of;
    if (lost) {
      await library.reload();
      const made = memory.avatars.find(
        ({ id, config }) => !lost.known.includes(id) && includesAll(config, lost.sent),
      );
      of.lost = undefined;
      if (made) await qv2.settleWrite('/api/avatars');
      if (made && includesAll(made.config, sent)) return made;
      if (made) return routes.save(made.id, sent, made.revision);
    }
    const known = memory.avatars.map(({ id }) => id);
    try {
      return await routes.create(sent);
    } catch (failure) {
      if (!Object(failure).status) of.lost = { sent, known };
      throw failure;
    }
  }

  /** Saves the avatar with the owner's changes. Nothing is sent when a local check fails. */
  async function persist(of: OpenAvatar, { isPublishing = false } = {}): Promise<Avatar> {
    const draft = of.avatar.config;
    const sent = cleaned(draft);
    const issue = isPublishing && !isRivedo(sent) && interactionIssue(sent.interaction);
    if (issue) throw new Issue(issue.code, [issue.field]);
    // a list of blank lines would become an empty list, which allows every website
    if (linesOf(draft.allowed_origins).length && !linesOf(sent.allowed_origins).length)
      throw new Issue('origins_required');
    await library.whenFresh();
    if (of.newer) throw new Issue('stale_revision');
    const saved = await (of.avatar.id ? saveExisting(of, sent, isPublishing) : saveFirst(of, sent));
    accept(of, saved, draft);
    return saved;
  }

  return { accept, persist };
}
