// An account's single connection to Facebook, and the 200 ad accounts it gives access to.
import type { Accounts } from '../accounts/accounts.ts';
import { asText, Refusal, type Call, type Routes } from '../server/routes.ts';
import { isWrong, type Connections } from './connections.ts';

const clients = ['Olive Street Bakery', 'Levi Garden Design', 'Harbour Café', 'מאפיית הנמל', 'Corner Books'];

const adAccounts = Array.from({ length: 200 }, (_, at) => ({
  id: `act_${4400100 + at * 37}`,
  name: `${clients[at % clients.length]} ${Math.floor(at / clients.length) + 1}`,
  currency: at % 3 ? 'USD' : 'ILS',
  account_status: at % 7 === 3 ? 2 : 1,
}));

export function facebookRoutes({ accountOf }: Accounts, { store, beginSignIn }: Connections): Routes {
  const state = (call: Call) => store.providersOf(accountOf(call).id).facebook!;

  function connect(call: Call, mode: string) {
    if (isWrong(call.body.token) || isWrong(call.body.url))
      throw new Refusal(400, 'Facebook refused the token');
    Object.assign(state(call), { connected: true, mode, name: 'Dana Levi' });
    return { body: { ok: true } };
  }

  const facebook = '/api/connections/facebook';
  return {
    [`POST ${facebook}/connect`]: (call) => connect(call, 'token'),
    [`POST ${facebook}/connect-mcp`]: (call) => connect(call, 'mcp'),
    [`POST ${facebook}/refresh-token`]: (call) => connect(call, asText(state(call).mode)),
    [`GET ${facebook}/oauth/start`]: (call) => ({ body: { auth_url: beginSignIn(call, 'facebook') } }),
    [`GET ${facebook}/ad-accounts`]: (call) => {
      if (!state(call).connected) throw new Refusal(409, 'Facebook is not connected');
      return { body: { accounts: adAccounts } };
    },
    [`POST ${facebook}/disconnect`]: (call) => {
      Object.assign(state(call), { connected: false, mode: '' });
      store.remove(store.savedOf(call, 'facebook'));
      return { body: { ok: true } };
    },
  };
}
