// The right to edit an owner's apps from a chat. Holders can pass it on. If a right is revoked, so are all rights that
// its holder has passed on.
import { randomUUID } from 'node:crypto';
import type { Accounts } from '../accounts/accounts.ts';
import { asText, Refusal, timeIn, timeNow, type Call, type Routes } from '../server/routes.ts';

interface Grant {
  id: string;
  app_id: string;
  owner: string;
  grantee_name: string;
  grantee_id: string;
  granted_by_name?: string;
  channel: string;
  created_at: string;
  ctx_type: string;
  ctx_value: string;
  /** Id of the grant from which this one was passed on. */
  from?: string;
}

interface Entry {
  owner: string;
  app_id: string;
  action: string;
  actor_name: string;
  actor_id: string;
  detail: string;
  channel: string;
  created_at: string;
}

export function openSystemGrants({ accountOf }: Accounts) {
  const everywhere = { owner: 'owner-dana', app_id: 'app-orders', ctx_type: 'global', ctx_value: '' };
  let grants: Grant[] = [
    {
      ...everywhere,
      id: 'grant-rina',
      grantee_name: 'Rina Adler',
      grantee_id: '+972 52-555-0198',
      channel: 'WhatsApp',
      created_at: timeIn(-300),
    },
  ];
  const log: Entry[] = [
    {
      owner: 'owner-dana',
      app_id: 'app-orders',
      action: 'edit',
      actor_name: 'Rina Adler',
      actor_id: '972525550198',
      detail: 'Changed the pickup hours on Fridays',
      channel: 'WhatsApp',
      created_at: timeIn(-26),
    },
    {
      owner: 'owner-dana',
      app_id: 'app-orders',
      action: 'edit_denied',
      actor_name: 'יואב',
      actor_id: '972525550144',
      detail: 'ניסיון לשנות מחירים',
      channel: 'WhatsApp',
      created_at: timeIn(-49),
    },
  ];

  function note(grant: Grant, action: string, actor?: Grant) {
    log.unshift({
      owner: grant.owner,
      app_id: grant.app_id,
      action,
      actor_name: actor?.grantee_name || 'Dana Levi',
      actor_id: actor?.grantee_id ?? 'owner',
      detail: grant.grantee_name || grant.grantee_id,
      channel: grant.channel,
      created_at: timeNow(),
    });
  }

  function add(grant: Omit<Grant, 'id' | 'created_at'>, giver?: Grant) {
    const made = { ...grant, id: randomUUID(), created_at: timeNow() };
    grants.push(made);
    note(made, 'grant', giver);
    return made;
  }

  function passedOnFrom(grant: Grant): Grant[] {
    return [grant, ...grants.filter(({ from }) => from === grant.id).flatMap(passedOnFrom)];
  }

  /** The holder of the newest grant passes it on to somebody else. */
  function passOn(name: string, phone: string) {
    const giver = grants.at(-1);
    if (!giver) throw new Refusal(404, 'Nobody holds a right');
    const { id: from, grantee_name: granted_by_name } = giver;
    add(
      { ...giver, grantee_name: name, grantee_id: phone, granted_by_name, from, channel: 'WhatsApp' },
      giver,
    );
  }

  const ofApp = <One extends { owner: string; app_id: string }>(all: One[], call: Call) => {
    const { id } = accountOf(call);
    return all.filter(({ owner, app_id }) => owner === id && app_id === call.query.get('app_id'));
  };

  const routes: Routes = {
    'GET /api/system-grants/config': (call) => {
      accountOf(call);
      return { body: { enabled: true } };
    },
    'GET /api/system-grants': (call) => ({ body: { grants: ofApp(grants, call) } }),
    'GET /api/system-grants/audit': (call) => ({ body: { audit: ofApp(log, call) } }),
    'POST /api/system-grants': (call) => {
      const [app_id = '', phone = '', name = '', ctx_type = '', ctx_value = ''] = [
        'app_id',
        'grantee_phone',
        'grantee_name',
        'ctx_type',
        'ctx_value',
      ].map((field) => asText(call.body[field]));
      if (phone.replace(/\D/g, '').length < 7) throw new Refusal(422, 'Enter a full phone number.');
      const { id: owner } = accountOf(call);
      const known = grants.some(
        (one) =>
          one.app_id === app_id &&
          one.grantee_id === phone &&
          one.ctx_type === ctx_type &&
          one.ctx_value === ctx_value,
      );
      if (known) return { body: { already: true } };
      const grant = { owner, app_id, ctx_type, ctx_value, grantee_name: name, grantee_id: phone };
      return { body: { grant: add({ ...grant, channel: 'Desktop' }) } };
    },
    'POST /api/system-grants/{id}/revoke': (call) => {
      const { id: owner } = accountOf(call);
      const grant = grants.find((one) => one.id === call.ids.id && one.owner === owner);
      if (!grant) throw new Refusal(404, 'This permission no longer exists.');
      const chain = passedOnFrom(grant);
      grants = grants.filter((one) => !chain.includes(one));
      for (const one of chain) note(one, 'revoke');
      return { body: { revoked_count: chain.length } };
    },
  };
  return { routes, passOn };
}
