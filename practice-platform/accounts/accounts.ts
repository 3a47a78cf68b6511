// The owners and the two ways to sign in: by password, and by a code that is approved in the browser.
import { randomUUID } from 'node:crypto';
import { asText, Refusal, sessionOf, type Call, type Routes } from '../server/routes.ts';

export const practiceAccounts = [
  { id: 'owner-dana', email: 'dana@practice.example', password: 'practice', name: 'Dana Levi' },
  { id: 'owner-tom', email: 'tom@practice.example', password: 'practice', name: 'Tom Becker' },
];

export type Account = (typeof practiceAccounts)[number];
export type Accounts = ReturnType<typeof openAccounts>;

interface SignInCode {
  /** Shown to the owner; the app itself polls with the device code. */
  code: string;
  deviceCode: string;
  status: 'pending' | 'approved' | 'denied' | 'expired';
  account?: Account;
}

/** The same in every run: an app that is signed in stays so when the practice platform starts again. */
const tokenOf = (account: Account) => `practice-session-${account.id}`;

const bearerOf = (account: Account) => `practice-bearer-${account.id}`;

export function openAccounts(address: string, whenExpired: () => void) {
  const signedIn = new Set(practiceAccounts);
  const codes: SignInCode[] = [];
  /** The API keys in force, by their full text. */
  const apiKeys = new Map<string, Account>();
  const changedNames = new Map<Account, string>();
  const languages = new Map<Account, string>();

  const nameOf = (account: Account) => changedNames.get(account) ?? account.name;
  const userRecord = (account: Account) => ({
    id: account.id,
    email: account.email,
    full_name: nameOf(account),
    plan: 'business',
    plan_label: 'Business',
  });

  function accountOf({ headers }: Call) {
    const byKey = apiKeys.get(headers.authorization?.replace(/^Bearer /, '') ?? '');
    if (byKey) return byKey;
    const token = sessionOf(headers);
    const account = practiceAccounts.find((one) => tokenOf(one) === token);
    if (!account || !signedIn.has(account)) throw new Refusal(401, 'Not signed in');
    return account;
  }

  /** For the routes that don't take the session, only the short-lived token made of it. */
  function bearerAccountOf({ headers }: Call) {
    const account = practiceAccounts.find((one) => headers.authorization === `Bearer ${bearerOf(one)}`);
    if (!account || !signedIn.has(account)) throw new Refusal(401, 'Authentication required');
    return account;
  }

  function accountWith(email: string) {
    const account = practiceAccounts.find((one) => one.email === email);
    if (!account) throw new Refusal(404, `No practice account has the e-mail "${email}"`);
    return account;
  }

  function decide(code: string, status: SignInCode['status'], account?: Account) {
    const waiting = codes.find((one) => one.code === code && one.status === 'pending');
    if (!waiting) throw new Refusal(404, `No sign-in code "${code}" is waiting`);
    Object.assign(waiting, { status, account });
  }

  const routes: Routes = {
    'POST /api/auth/login': ({ body }) => {
      const account = practiceAccounts.find(
        ({ email, password }) => email === asText(body.email).toLowerCase() && password === body.password,
      );
      if (!account) throw new Refusal(401, 'Incorrect email or password');
      signedIn.add(account);
      const cookie = `qve2_session=${tokenOf(account)}; Path=/; HttpOnly; SameSite=Strict`;
      return { headers: { 'set-cookie': cookie }, body: { user: userRecord(account) } };
    },
    'GET /api/auth/me': (call) => ({ body: { user: userRecord(accountOf(call)) } }),
    'GET /api/auth/session-token': (call) => ({ body: { token: bearerOf(accountOf(call)) } }),
    'POST /api/auth/logout': (call) => {
      signedIn.delete(accountOf(call));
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
      const { status, account } = found;
      return {
        body: account ? { status, token: tokenOf(account), token_type: 'platform_session' } : { status },
      };
    },
  };

  return {
    routes,
    accountOf,
    bearerAccountOf,
    apiKeys,
    nameOf,
    languageOf: (account: Account) => languages.get(account) ?? 'en',
    rename: (account: Account, name: string) => void changedNames.set(account, name),
    waitingCodes: () => codes.filter(({ status }) => status === 'pending').map(({ code }) => code),
    approveCode(code: string, email = practiceAccounts[0]!.email) {
      const account = accountWith(email);
      decide(code, 'approved', account);
      signedIn.add(account);
    },
    refuseCode: (code: string) => decide(code, 'denied'),
    expireCode: (code: string) => decide(code, 'expired'),
    sessionToken: (email: string) => tokenOf(accountWith(email)),
    expireSession() {
      signedIn.clear();
      whenExpired();
    },
    restoreSession: () => practiceAccounts.forEach((account) => signedIn.add(account)),
  };
}
