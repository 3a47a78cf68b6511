// The owner's profile, which the tabs for details and security share.
import { asRecord, texts, type ScreenContext } from '../host/index.ts';

export interface AccountProfile {
  full_name: string;
  email: string;
  picture_url: string;
  /** "email" for an account with its own password, else the name of the outside provider. */
  auth_provider: string;
  /** Whether the account has a password. Undefined if the platform doesn't tell. */
  has_password?: boolean;
  plan_label: string;
  role: string;
  created_date: string;
  ai_personality: string;
  ai_response_length: string;
}

interface ProfileChange {
  full_name: string;
  ai_personality: string;
  ai_response_length: string;
  current_password?: string;
  new_password?: string;
}

function readProfile(answer: unknown): AccountProfile {
  const profile = asRecord(answer);
  return {
    ...texts(profile, 'full_name', 'email', 'picture_url', 'auth_provider', 'plan_label', 'role'),
    ...texts(profile, 'created_date', 'ai_personality', 'ai_response_length'),
    has_password: typeof profile.has_password === 'boolean' ? profile.has_password : undefined,
  };
}

export const loadProfile = async (ctx: ScreenContext) => readProfile(await ctx.get('/api/auth/profile'));

/** Saves a change. Returns only the fields that the platform has sent back. */
export const saveProfile = async (ctx: ScreenContext, change: ProfileChange) => {
  const answer = asRecord(await ctx.api('PUT', '/api/auth/profile', change));
  const read = readProfile(answer);
  return Object.fromEntries(
    Object.entries(read).filter(([name]) => answer[name] !== undefined),
  ) as Partial<AccountProfile>;
};

export type ProfileRecord = ReturnType<typeof profileRecord>;

export function profileRecord(readAgain: () => Promise<AccountProfile>) {
  const listeners: ((profile: AccountProfile) => void)[] = [];
  let known: AccountProfile | undefined;

  function take(profile: AccountProfile) {
    known = profile;
    for (const listener of listeners) listener(profile);
  }

  return {
    take,
    merge: (change: Partial<AccountProfile>) => known && take({ ...known, ...change }),
    /** Runs `listener` at once if the profile is known, and after each change. */
    follow(listener: (profile: AccountProfile) => void) {
      listeners.push(listener);
      if (known) listener(known);
    },
    /** Reads the profile again; undefined if that fails. A save replaces the whole record, so it needs the latest. */
    fresh: () => readAgain().catch(() => undefined),
  };
}
