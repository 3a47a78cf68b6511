// Sorts the conversations into the sections of the list, and finds what moving one to another section changes.
import type { ConversationGroup } from '../../../../shared/records/agent.ts';
import type { ConversationPatch, ConversationSummary } from '../../../../shared/records/chat.ts';

export type SectionKey = 'pinned' | `g:${string}` | 'rest';

export interface ConversationSection {
  key: SectionKey;
  items: ConversationSummary[];
  group?: ConversationGroup;
  /** True if this is the list's only section, which then needs no heading. */
  bare?: boolean;
}

/** Pinned conversations, each group, then the rest. Empty groups stay, as places to drop on. */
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

/** The group of a conversation. A conversation may still name a deleted group, which counts as none. */
export function groupOf(conv: ConversationSummary, groups: ConversationGroup[]) {
  return groups.find(({ id }) => id === conv.group);
}

/** The change that moves a conversation to a section; null if it is already there. Pinning keeps its group. */
export function patchForMove(conv: ConversationSummary, target: SectionKey): ConversationPatch | null {
  if (target === 'pinned') return conv.pinned ? null : { pinned: true };
  const group = target === 'rest' ? '' : target.slice('g:'.length);
  if (conv.pinned) return { group, pinned: false };
  return group === (conv.group ?? '') ? null : { group };
}
