// Which conversation stands under which heading of the list, and what moving it to another one changes.
import type { ConversationGroup } from '../../../../shared/records/agent.ts';
import type { ConversationPatch, ConversationSummary } from '../../../../shared/records/chat.ts';

export type SectionKey = 'pinned' | `g:${string}` | 'rest';

export interface ConversationSection {
  key: SectionKey;
  items: ConversationSummary[];
  group?: ConversationGroup;
  /** It is the only section, and needs no heading. */
  bare?: boolean;
}

/** The pinned ones, each group, the rest. An empty group keeps its section, so that something can be dropped there. */
export function conversationSections(
  conversations: ConversationSummary[],
  groups: ConversationGroup[],
): ConversationSection[] {
  const pinned = conversations.filter(({ pinned }) => pinned);
  const inGroup = (id?: string) =>
    conversations.filter((conv) => !conv.pinned && groupOf(conv, groups)?.id === id);

  const sections: ConversationSection[] = pinned.length ? [{ key: 'pinned', items: pinned }] : [];
  for (const group of groups) sections.push({ key: `g:${group.id}`, items: inGroup(group.id), group });
  return [...sections, { key: 'rest', items: inGroup(undefined), bare: !sections.length }];
}

/** A conversation goes on naming a group that was deleted; that counts as none. */
export function groupOf(conv: ConversationSummary, groups: ConversationGroup[]) {
  return groups.find(({ id }) => id === conv.group);
}

/** Null when the conversation is there already. Pinning keeps its group, for the day it is unpinned. */
export function patchForMove(conv: ConversationSummary, target: SectionKey): ConversationPatch | null {
  if (target === 'pinned') return conv.pinned ? null : { pinned: true };
  const group = target === 'rest' ? '' : target.slice('g:'.length);
  if (conv.pinned) return { group, pinned: false };
  return group === (conv.group ?? '') ? null : { group };
}
