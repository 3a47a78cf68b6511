// The owners, and their two ways to sign in: with a password, and with a code that they approve in the browser.
import { randomUUID } from 'node:crypto';
import { asText, Refusal, sessionOf, type Call, type Routes } from '../server/routes.ts';
import type { Plans } from '../credits-and-budgets/plan.ts';
import { openSignIns } from './sign-ins.ts';

export const practiceAccounts = [
  { id: 'owner-dana', email: 'dana@practice.example', password: 'practice', name: 'Dana Levi' },
  { id: 'owner-tom', email: 'tom@practice.example', password: 'practice', name: 'Tom Becker' },
];

export type Account = (typeof practiceAccounts)[number];
export type Accounts = ReturnType<typeof openAccounts>;

interface SignInCode {
  /** Shown to the owner. The app itself polls with `deviceCode`. */
  code: string;
  deviceCode: string;
  status: 'pending' | 'approved' | 'denied' | 'expired';
  /** Token of the new session, once the code is approved. */
  token?: string;
}

export function openAccounts(address: string, { planOf }: Plans, whenExpired: () => void) {
  const signIns = openSignIns(practiceAccounts);
  const passwords = new Map(practiceAccounts.map(({ id, password }) => [id, password]));
  const deleted = new Set<Account>();
  /** Accounts that need a second step after the password. */
  const withTwoSteps = new Set<string>();
  /** How often a test has made all short-lived tokens invalid. Newer tokens contain this number. */
  let bearersExpired = 0;
  const bearerOf = (token: string) =>
    token.replace('session', 'bearer') + (bearersExpired ? `.${bearersExpired}` : '');
  const codes: SignInCode[] = [];
  /** Valid API keys, by their full text. */
  const apiKeys = new Map<string, Account>();
  const changedNames = new Map<Account, string>();
  const languages = new Map<Account, string>();

  const nameOf = (account: Account) => changedNames.get(account) ?? account.name;
  const userRecord = (account: Account) => ({
    id: account.id,
    email: account.email,
    full_name: nameOf(account),
    plan: planOf(account).id,
    plan_label: planOf(account).label,
  });
  const accountOfId = (id?: string) => practiceAccounts.find((one) => one.id === id && !deleted.has(one));

  const signInOf = ({ headers }: Call) => signIns.find(sessionOf(headers));

  function accountOf(call: Call) {
    if (call.headers.authorization?.startsWith('Bearer practice-bearer')) return bearerAccountOf(call);
    const byKey = apiKeys.get(call.headers.authorization?.replace(/^Bearer /, '') ?? '');
    const account = byKey ?? accountOfId(signInOf(call)?.ownerId);
    if (!account) throw new Refusal(401, 'Not signed in');
    return account;
  }

  /** The account of a short-lived token, for routes that accept only this token, not the session. */
  function bearerAccountOf({ headers }: Call) {
    const bearer = headers.authorization?.replace(/^Bearer /, '') ?? '';
    const signIn = signIns.find(bearer.replace('bearer', 'session').replace(/\.\d+$/, ''));
    const account = accountOfId(signIn?.ownerId);
    if (!account || bearer !== bearerOf(signIn!.token)) throw new Refusal(401, 'Authentication required');
    return account;
  }

  function accountWith(email: string) {
    const account = practiceAccounts.find((one) => one.email === email && !deleted.has(one));
    if (!account) throw new Refusal(404, `No practice account has the e-mail "${email}"`);
    return account;
  }

  function decide(code: string, status: SignInCode['status']) {
    const waiting = codes.find((one) => one.code === code && one.status === 'pending');
    if (!waiting) throw new Refusal(404, `No sign-in code "${code}" is waiting`);
    return Object.assign(waiting, { status });
  }

  /**
   * Signs an owner in with a password. With two-step sign-in, the answer sets no cookie and asks for the second step.
   */
  function signIn(email: unknown, password: unknown) {
    const account = practiceAccounts.find((one) => one.email === asText(email).toLowerCase());
    if (!account || deleted.has(account) || passwords.get(account.id) !== password) {
      if (account) signIns.note(account.id, 'sign_in_password', 'failed');
      throw new Refusal(401, 'Incorrect email or password');
    }
    if (withTwoSteps.has(account.id)) return { account };
    signIns.note(account.id, 'sign_in_password');
    const { token } = signIns.begin(account.id);
    return { account, cookie: `qve2_session=${token}; Path=/; HttpOnly; SameSite=Strict` };
  }

  const routes: Routes = {
    'POST /api/auth/login': ({ body }) => {
      const { account, cookie } = signIn(body.email, body.password);
      if (!cookie) return { body: { challenge: randomUUID() } };
      return { headers: { 'set-cookie': cookie }, body: { user: userRecord(account) } };
    },
    'GET /api/auth/me': (call) => ({ body: { user: userRecord(accountOf(call)) } }),
    'GET /api/auth/session-token': (call) => {
      accountOf(call);
      return { body: { token: bearerOf(signInOf(call)?.token ?? '') } };
    },
    'POST /api/auth/logout': (call) => {
      accountOf(call);
      const own = signInOf(call);
      signIns.end((signIn) => signIn === own);
      return {};
    },
    'POST /api/auth/language': (call) => {
      languages.set(accountOf(call), asText(call.body.lang));
      return {};
    },

    'POST /api/agent-connect/start': () => {
      const code = `PLAY-${String(codes.length + 1).padStart(4, '0')}`;
      const deviceCode = randomUUID();
      codes.push({ code, deviceCode, status: 'pending' });
      const body = {
        device_code: deviceCode,
        user_code: code,
        verification_uri: `${address}/connect`,
        verification_uri_complete: `${address}/connect?code=${code}`,
        expires_in: 600,
        interval: 1,
      };
      return { body };
    },
    'GET /api/agent-connect/status': ({ query }) => {
      const found = codes.find(({ deviceCode }) => deviceCode === query.get('device_code'));
      if (!found) throw new Refusal(404, 'Unknown code');
      const { status, token } = found;
      return { body: token ? { status, token, token_type: 'platform_session' } : { status } };
    },
  };

  return {
    routes,
    accountOf,
    bearerAccountOf,
    signInOf,
    signIns,
    passwords,
    withTwoSteps,
    /** Deletes an account. After a restart of the platform it exists again. */
    deleteAccount(account: Account) {
      deleted.add(account);
      signIns.end(({ ownerId }) => ownerId === account.id);
    },
    apiKeys,
    nameOf,
    languageOf: (account: Account) => languages.get(account) ?? 'en',
    rename: (account: Account, name: string) => void changedNames.set(account, name),
    waitingCodes: () => codes.filter(({ status }) => status === 'pending').map(({ code }) => code),
    approveCode(code: string, email = practiceAccounts[0]!.email) {
      const { id } = accountWith(email);
      decide(code, 'approved').token = signIns.begin(id).token;
    },
    refuseCode: (code: string) => void decide(code, 'denied'),
    expireCode: (code: string) => void decide(code, 'expired'),
    sessionToken: (email: string) => signIns.tokenOf(accountWith(email).id),
    expireSession() {
      signIns.expire();
      whenExpired();
    },
    /** Makes all short-lived tokens invalid, so that pages have to request new ones. */
    expireBearers: () => void bearersExpired++,
    signIn,
    restoreSession: signIns.restore,
  };
}
