// The routes for a phone agent's capabilities, which are what it may look up and do for callers: configuring them by
// hand, scripted proposals, checks, and receipts of what was done.
import { openAppStore } from '../apps/app-store.ts';
import { openAppContents } from '../apps/contents-store.ts';
import type { Ground } from '../ground.ts';
import { asText, found, refuse, type Routes } from '../server/routes.ts';
import {
  action,
  codeByEmail,
  newId,
  openCapabilities,
  type Configuration,
  type Service,
} from './capability-store.ts';
import { BASE, expectVersion, type RouteHelpers } from './route-helpers.ts';
import type { Profile } from './records.ts';

export function capabilityRoutes(ground: Ground, { read, write, ofProfile }: RouteHelpers): Routes {
  const apps = ground.shared(openAppStore);
  const contents = ground.shared(openAppContents);
  const agent = `${BASE}/profiles/{profile}/service`;

  const serviceOf = ({ id }: Profile) => ground.shared(openCapabilities).of(id);
  const stateOf = (service: Service) => ({ ...service, disabled: false });
  const appsOf = (owner: string, { business_id }: Profile) => apps.appsOf(owner, business_id);

  /** The field names of an app's data by table. */
  function tablesOf(owner: string, profile: Profile, app: unknown): Map<string, string[]> {
    const tables = new Map<string, string[]>();
    for (const [path, text] of contents.of(found(appsOf(owner, profile), app)).files) {
      const [, name] = /^entities\/(.+)\.json$/.exec(path) ?? [];
      if (name) tables.set(name, Object.keys(Object(Object(JSON.parse(text)).properties)));
    }
    // every app has a table of its users
    return tables.set('Customer', ['customer_id', 'full_name', 'email', 'phone', 'branch']);
  }

  function issuesOf(
    owner: string,
    profile: Profile,
    { verifier, sources, actions, endpoints }: Configuration,
  ) {
    const isConnected = (id: string) => endpoints.some((one) => one.id === id && isAddress(one.url));
    const issues: { code: string; resource?: string }[] = [];
    if (!sources.length && !actions.length) issues.push({ code: 'no_capabilities' });
    for (const { id, name, kind, binding, endpoint, fields } of sources) {
      const isThere =
        kind === 'endpoint'
          ? isConnected(endpoint)
          : appsOf(owner, profile).some((app) => app.id === binding?.app_id) &&
            tablesOf(owner, profile, binding?.app_id).has(binding?.entity ?? '');
      if (!isThere || !fields.length) issues.push({ code: 'source_unavailable', resource: name || id });
    }
    for (const { id, name, endpoint } of actions)
      if (!isConnected(endpoint)) issues.push({ code: 'connection_required', resource: name || id });
    const isProtected =
      sources.some(({ visibility }) => visibility !== 'public') ||
      actions.some(({ requires_verification }) => requires_verification !== false);
    const verifies =
      verifier?.kind === 'endpoint' ? isConnected(verifier.endpoint) : !!verifier?.binding?.entity;
    if (isProtected && !verifies) issues.push({ code: 'verification_required' });
    return issues;
  }

  return {
    [`GET ${agent}`]: read(ofProfile((profile) => stateOf(serviceOf(profile)))),
    [`GET ${agent}/catalog`]: read(
      ofProfile((profile, { owner }) => ({
        apps: appsOf(owner, profile).map(({ id, name }) => ({ id, name })),
        currencies: ['ILS', 'USD', 'EUR'],
      })),
    ),
    [`GET ${agent}/entities`]: read(
      ofProfile((profile, { owner }, { query }) => {
        const tables = tablesOf(owner, profile, query.get('app_id'));
        return { entities: [...tables.keys()], fields: tables.get(query.get('entity') ?? '') ?? [] };
      }),
    ),
    [`PUT ${agent}`]: write(
      ofProfile((profile, { owner }, { body }) => {
        const service = serviceOf(profile);
        expectVersion(service.version, body.version);
        const configuration = configurationIn(body);
        checkLimits(configuration);
        if (configuration.enabled && issuesOf(owner, profile, configuration).length)
          throw refuse(422, 'capabilities_incomplete');
        const typed = Object.entries(Object(body.tokens) as object).flatMap(([id, token]) =>
          token ? [id] : [],
        );
        const tokens = new Set([...service.configured_tokens, ...typed]);
        Object.assign(service, {
          ...{ version: service.version + 1, configuration },
          configured_tokens: configuration.endpoints.flatMap(({ id }) => (tokens.has(id) ? [id] : [])),
        });
        return stateOf(service);
      }),
    ),
    [`POST ${agent}/check`]: read(
      ofProfile((profile, { owner }, { body }) => {
        const issues = issuesOf(owner, profile, configurationIn(body));
        return { ready: !issues.length, issues };
      }),
    ),
    [`POST ${agent}/propose`]: write(
      ofProfile((profile, { owner }, { body }) => {
        const { version } = serviceOf(profile);
        expectVersion(version, body.version);
        const chosen = (Array.isArray(body.app_ids) ? body.app_ids : []).map((id) => {
          const { name = '' } = found(appsOf(owner, profile), id);
          return { id: String(id), name, tables: tablesOf(owner, profile, id) };
        });
        return { ...propose(asText(body.message), chosen, configurationIn(body)), base_version: version };
      }),
    ),
    [`POST ${agent}/actions/{receipt}/status`]: write(
      ofProfile((profile, _, { ids }) => {
        const receipt = found(serviceOf(profile).actions, ids.receipt);
        if (['pending', 'unknown'].includes(receipt.status))
          Object.assign(receipt, {
            status: 'completed',
            receipt: { receipt_id: `R-${receipt.id.slice(-4)}` },
          });
        return {};
      }),
    ),
  };
}

const isAddress = (url: string) =>
  URL.canParse(url) && /^(https:\/\/|http:\/\/(127\.0\.0\.1|localhost)[:/])/.test(url);

function configurationIn({ configuration }: Record<string, unknown>): Configuration {
  const given = Object(configuration) as Configuration;
  if (![given.endpoints, given.sources, given.actions].every(Array.isArray))
    throw refuse(422, 'invalid_configuration');
  return given;
}

function checkLimits({ actions, endpoints }: Configuration) {
  for (const one of actions) {
    const amounts = [one.max_amount_minor, one.customer_daily_minor, one.daily_minor];
    const runs = [one.max_caller_daily_runs ?? 5, one.max_daily_runs ?? 100];
    const limits = one.kind === 'operation' ? runs : amounts;
    const isRising = limits.every(
      (limit, at) => Number.isInteger(limit) && limit >= Math.max(1, limits[at - 1] ?? 1),
    );
    if (!isRising) throw refuse(422, 'invalid_limits');
  }
  if (endpoints.some(({ url }) => url && !isAddress(url))) throw refuse(422, 'invalid_address');
}

/**
 * Proposes capabilities for a phone agent. The words of the goal, which the owner has typed, decide which. Later
 * messages add to earlier proposals.
 */
function propose(
  goal: string,
  apps: { id: string; name: string; tables: Map<string, string[]> }[],
  before: Configuration,
) {
  const isHebrew = /[א-ת]/.test(goal);
  const say = (english: string, hebrew: string) => (isHebrew ? hebrew : english);
  const speaksOf = (...words: RegExp[]) => words.some((word) => word.test(goal));
  const configuration: Configuration = { ...structuredClone(before), enabled: false };
  const missing: string[] = [];
  const isPublic = speaksOf(/public|catalog|product|opening hours/i, /קטלוג|מוצר|שעות/);

  for (const { id: app_id, name, tables } of apps) {
    const [entity, fields] = [...tables][0]!;
    if (configuration.sources.some(({ binding }) => binding?.app_id === app_id)) continue;
    configuration.sources.push({
      ...{ id: newId('source'), name: `${name}: ${entity}`, kind: 'app_entity', endpoint: '' },
      description: say('When the caller asks about it.', 'כשהפונה שואל על כך.'),
      binding: { app_id, entity, subject_field: isPublic ? '' : (fields[0] ?? ''), filters: {} },
      fields: fields.filter((field) => !isPublic || !/customer|email|phone|full_name/.test(field)),
      visibility: isPublic ? 'public' : 'customer',
    });
  }
  const first = apps[0];
  if (!isPublic && first) configuration.verifier ??= codeByEmail(first.id);
  const books = speaksOf(/appointment|\bbook/i, /תור|פגישה/);
  const refunds = speaksOf(/refund/i, /החזר/);
  if (books || refunds) {
    configuration.actions.push(
      action(
        books
          ? {
              name: say('Book an appointment', 'קביעת תור'),
              description: say('Only free times, after confirmation.', 'רק מועדים פנויים, אחרי אישור.'),
              parameters: [
                {
                  ...{ key: 'day', label: say('Day', 'יום'), required: true, choices: [] },
                  description: say('Ask which day suits them.', 'לשאול איזה יום מתאים.'),
                },
              ],
            }
          : {
              ...{ name: say('Refund an order', 'החזר על הזמנה'), kind: 'refund' },
              description: say('Only for orders of the last 14 days.', 'רק להזמנות מ־14 הימים האחרונים.'),
            },
      ),
    );
    missing.push(
      say('Connect the business system that carries this out.', 'לחבר את המערכת העסקית שמבצעת את הפעולה.'),
    );
  }
  if (!apps.length && !configuration.sources.length)
    missing.push(say('Choose an app that holds the information.', 'לבחור אפליקציה שבה נמצא המידע.'));
  const reply = say(
    'Here’s what I suggest. It’s off until you turn it on.\nCheck which fields are shared before you apply it.',
    'זו ההצעה שלי. היא כבויה עד להפעלה.\nכדאי לבדוק אילו שדות משותפים לפני ההחלה.',
  );
  return { reply, configuration, missing };
}
