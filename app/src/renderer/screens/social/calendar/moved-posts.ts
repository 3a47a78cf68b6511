// Moves a post to another day, hour or network. The post shows there at once, and goes back if the platform refuses.
import type { ScreenContext } from '../../host/index.ts';
import { failureText } from '../../kits/social/index.ts';
import type { Hub } from '../hub.ts';
import type { Slot } from '../post-records.ts';
import { postTime } from '../post-time.ts';
import type { Plan } from '../routes.ts';
import { t } from '../words.ts';
import { isAsWanted, type Target } from './moving.ts';
import type { PostsLoad } from './posts-load.ts';

interface Ways {
  changed(): void;
  /** Shows why a post couldn't be moved. Called with an empty text if it was moved. */
  sayTrouble(text: string): void;
}

export function movedPosts(ctx: ScreenContext, hub: Hub, posts: PostsLoad, { changed, sayTrouble }: Ways) {
  const moving = new Map<string, Slot>();

  return {
    isMoving: (id: string) => moving.has(id),
    /** All posts. Posts that are being moved show in their new places. */
    shown() {
      const loaded = posts.state.slots.map((slot) => moving.get(slot.id) ?? slot);
      const others = [...moving.values()].filter(({ id }) => !loaded.some((slot) => slot.id === id));
      return others.length ? [...loaded, ...others] : loaded;
    },
    async move(slot: Slot, at: number, target: Target) {
      if (moving.has(slot.id)) return;
      const { plan, ...place } = placeOf(slot, at, target, hub);
      if (!plan) {
        changed();
        return void hub.openSheet('schedule', { slot: { ...slot, ...place, at, format: '' }, from: slot });
      }
      const planned = { ...slot, ...place, at, status: 'planned', error: '' };
      moving.set(slot.id, planned);
      changed();
      let refusal = '';
      try {
        const saved = await hub.calls.changePost(slot.id, plan);
        // the post stays in its new place until the next load has come
        const kept = { ...planned, at: saved.at || at };
        posts.state.slots = [...posts.state.slots.filter(({ id }) => id !== slot.id), kept];
        if (!isAsWanted(slot, target, at, hub.zone()))
          ctx.toast(t('gantt.movedTo', { t: postTime(kept.at, hub.zone()) }), 'ok');
        void posts.load();
        void hub.loadItems();
      } catch (failure) {
        refusal = failureText(failure, t('genericError'));
      }
      moving.delete(slot.id);
      sayTrouble(refusal);
    },
  };
}

/**
 * The network and account of a post that is moved to `target`. `plan`, the change to send, is missing if the owner must
 * first choose an account.
 */
export function placeOf(
  { platform: own, account: ownAccount }: Slot,
  at: number,
  target: Target,
  hub: Pick<Hub, 'areAccountsRead' | 'usualAccount' | 'isAccountChosen'>,
): { platform: string; account: string; plan?: Plan } {
  const scheduled_at = new Date(at).toISOString();
  const platform = target.platform || own;
  if (platform === own)
    return { platform, account: ownAccount, plan: { scheduled_at, ...(target.platform && { platform }) } };
  // the post's own account belongs to the network that the post leaves
  const account = hub.usualAccount(platform);
  if (!hub.areAccountsRead() || !hub.isAccountChosen(platform, account)) return { platform, account };
  return { platform, account, plan: { scheduled_at, platform, account_id: account } };
}
