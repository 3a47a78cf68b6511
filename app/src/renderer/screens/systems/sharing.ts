// Who may use a system (an app). The list is read when its dialog opens, and changed by one call at a time.
import { route } from '../../../shared/platform-path.ts';
import { orFound } from '../../shared/unanswered.ts';
import { asRecord, asText, listIn, type ScreenContext } from '../host/index.ts';

export interface Collaborator {
  id: string;
  email: string;
  role: 'editor' | 'viewer';
  /** Whether the person has joined. False for a person who was only invited. */
  isActive: boolean;
}

interface InviteLink {
  enabled: boolean;
  url: string;
}

export interface AppSharing {
  can_manage: boolean;
  owner: string;
  collaborators: Collaborator[];
  invite_link: InviteLink;
}

export async function readSharing(ctx: ScreenContext, id: string): Promise<AppSharing> {
  const sharing = asRecord(await ctx.get(route`/api/apps/${id}/share`));
  return {
    can_manage: sharing.can_manage !== false,
    owner: asText(asRecord(sharing.owner).email),
    collaborators: readPeople(sharing) ?? [],
    invite_link: readLink(sharing),
  };
}

/** Returns the new list of people who have access; undefined if the platform sent none. */
export function invite(ctx: ScreenContext, id: string, email: string, role: string) {
  const path = route`/api/apps/${id}/share/collaborators`;
  return orFound(
    path,
    async () => {
      const answer = await ctx.api('POST', path, { email, role });
      return { people: readPeople(answer), isSent: asRecord(answer).email_sent === true };
    },
    async () => {
      const { collaborators } = await readSharing(ctx, id);
      const isThere = collaborators.some((one) => one.email.toLowerCase() === email.toLowerCase());
      return isThere ? { people: collaborators, isSent: false } : undefined;
    },
  );
}

export function changeRole(ctx: ScreenContext, id: string, person: string, role: string) {
  const path = route`/api/apps/${id}/share/collaborators/${person}`;
  return orFound(
    path,
    async () => readPeople(await ctx.api('PATCH', path, { role })),
    async () => {
      const { collaborators } = await readSharing(ctx, id);
      return collaborators.some((one) => one.id === person && one.role === role) ? collaborators : undefined;
    },
  );
}

export function removePerson(ctx: ScreenContext, id: string, person: string) {
  const path = route`/api/apps/${id}/share/collaborators/${person}`;
  return orFound(
    path,
    async () => readPeople(await ctx.api('DELETE', path)),
    async () => {
      const { collaborators } = await readSharing(ctx, id);
      return collaborators.some((one) => one.id === person) ? undefined : collaborators;
    },
  );
}

export function switchLink(ctx: ScreenContext, id: string, enabled: boolean) {
  const path = route`/api/apps/${id}/share/link`;
  return orFound(
    path,
    async () => readLink(await ctx.api('SET', path, { enabled })),
    async () => {
      const { invite_link } = await readSharing(ctx, id);
      return invite_link.enabled === enabled ? invite_link : undefined;
    },
  );
}

function readPeople(answer: unknown): Collaborator[] | undefined {
  if (!Array.isArray(asRecord(answer).collaborators)) return undefined;
  return listIn(answer, 'collaborators')
    .map(asRecord)
    .map(({ id, email, role, status }) => ({
      id: asText(id),
      email: asText(email),
      role: role === 'viewer' ? 'viewer' : 'editor',
      isActive: status === 'active',
    }));
}

function readLink(answer: unknown): InviteLink {
  const { enabled, url } = asRecord(asRecord(answer).invite_link);
  return { enabled: enabled === true, url: asText(url) };
}
