// Slideshows that are made automatically: each run is drawn, approved as if over WhatsApp, and published.
import { randomUUID } from 'node:crypto';
import type { Business } from '../businesses/businesses.ts';
import { openSocialAccounts } from '../connections/social-accounts.ts';
import type { Ground } from '../ground.ts';
import { openReferences } from '../graphics/references.ts';
import type { Area } from '../server/area.ts';
import { html, onPress } from '../server/page.ts';
import { asText, Refusal, timeNow, type Call, type Routes } from '../server/routes.ts';
import { openTimers } from '../server/timers.ts';
import { readyAutomations, targetOf, type Automation, type Run } from './ready-automations.ts';

const BASE = '/api/slideshow-automations';
const STEP_MS = 1200;

export function open({ accounts, businesses, errands, server, shared }: Ground) {
  const references = shared(openReferences);
  const socialOf = shared(openSocialAccounts);
  const previews = `${server.address}${BASE}/previews`;
  const kept = new Map<string, Automation[]>();
  const { later, stop } = openTimers();
  const schedules = new Map<string, NodeJS.Timeout>();
  let template = 'APPROVED';
  let hasPhone = true;

  function automationsOf(call: Call) {
    const { id } = businesses.openBusiness(call);
    const own = kept.get(id) ?? (id === 'business-bakery' ? readyAutomations(previews) : []);
    kept.set(id, own);
    return own;
  }
  function automationOf(call: Call) {
    const found = automationsOf(call).find(({ id }) => id === call.ids.id);
    if (!found) throw new Refusal(404, 'This automation no longer exists.');
    return found;
  }

  function begin(automation: Automation, business: Business) {
    const run: Run = { id: randomUUID(), status: 'queued', created_at: timeNow() };
    automation.runs.unshift(run);
    later(STEP_MS, () => {
      run.status = 'generating';
      later(STEP_MS, () => {
        Object.assign(run, {
          status: 'awaiting_approval',
          preview_url: `${previews}/${run.id}`,
          result: {
            concept: 'A loaf that keeps for five days',
            slide_count: 6,
            configuration_mix: { selected: { visual_style: 'photographic' } },
          },
        });
        errands.begin({
          place: 'consent',
          what: `the slideshow of “${automation.name}”`,
          finish: () => publish(automation, run, business),
          refuse: () => void (run.status = 'rejected'),
        });
      });
    });
  }

  function publish({ destination_ids }: Automation, run: Run, business: Business) {
    run.status = 'publishing';
    later(STEP_MS, () => {
      const platform_post_url = `${previews}/${run.id}`;
      const targets = socialOf(business)
        .accounts.filter(({ account_id }) => destination_ids.includes(account_id))
        .map(({ display_name, platform }) =>
          targetOf(display_name, platform, 'published', { platform_post_url }),
        );
      Object.assign(run, { status: 'published', platform_post_url });
      run.result = { ...run.result, publish_targets: targets };
    });
  }

  /** Plans the next run, if the automation is active. */
  function schedule(automation: Automation, business: Business) {
    clearTimeout(schedules.get(automation.id));
    automation.next_run_at = '';
    if (automation.status !== 'active') return;
    const ms = automation.interval_minutes * 60_000;
    automation.next_run_at = new Date(Date.now() + ms).toISOString();
    const next = () => {
      begin(automation, business);
      schedule(automation, business);
    };
    schedules.set(automation.id, later(ms, next));
  }

  function listed({ runs, ...automation }: Automation) {
    const run_status_counts: Record<string, number> = {};
    for (const { status } of runs) run_status_counts[status] = (run_status_counts[status] ?? 0) + 1;
    return {
      ...automation,
      feedback_count: automation.feedback.length,
      run_count: runs.length,
      run_status_counts,
      runs: runs.slice(0, 3),
    };
  }

  /** Stores the fields that were sent. */
  function write(automation: Automation, { body }: Call) {
    const { start_now, note, destination_type, ...sent } = body;
    const minutes = Number(sent.interval_minutes ?? automation.interval_minutes);
    if (!(minutes >= 15)) throw new Refusal(422, 'The shortest interval is 15 minutes.');
    Object.assign(automation, sent);
  }

  const noteOf = (call: Call) => {
    const note = automationOf(call).feedback.find(({ id }) => id === call.ids.note);
    if (!note) throw new Refusal(404, 'This note no longer exists.');
    return note;
  };

  const routes: Routes = {
    [`GET ${BASE}/readiness`]: (call) => {
      const business = businesses.openBusiness(call);
      return {
        body: {
          whatsapp: { ready: true, verified_recipients: hasPhone ? ['+972 50-123-4567'] : [] },
          template: {
            ready: template === 'APPROVED',
            status: template,
            name: 'video_slideshow_approval',
            language: 'he',
          },
          zernio: {
            accounts: socialOf(business).accounts.map((account) => ({
              ...account,
              status: account.status === 'active' ? 'connected' : account.status,
            })),
          },
        },
      };
    },
    [`GET ${BASE}`]: (call) => ({ body: { automations: automationsOf(call).map(listed) } }),
    [`POST ${BASE}`]: (call) => {
      const business = businesses.openBusiness(call);
      const note = asText(call.body.note).trim();
      const automation: Automation = {
        id: randomUUID(),
        name: '',
        status: 'active',
        source_mode: 'form_mix',
        source_ids: [],
        configuration: {},
        interval_minutes: 1440,
        timezone: 'UTC',
        approval_phone: '',
        destination_ids: [],
        publish_options: {},
        next_run_at: '',
        feedback: note ? [{ id: randomUUID(), text: note }] : [],
        runs: [],
      };
      write(automation, call);
      automationsOf(call).unshift(automation);
      schedule(automation, business);
      if (call.body.start_now) begin(automation, business);
      return { body: listed(automation) };
    },
    [`PATCH ${BASE}/{id}`]: (call) => {
      const business = businesses.openBusiness(call);
      const automation = automationOf(call);
      write(automation, call);
      schedule(automation, business);
      if (call.body.start_now) begin(automation, business);
      return { body: listed(automation) };
    },
    [`DELETE ${BASE}/{id}`]: (call) => {
      const own = automationsOf(call);
      const automation = automationOf(call);
      own.splice(own.indexOf(automation), 1);
      clearTimeout(schedules.get(automation.id));
      return { body: { ok: true } };
    },
    [`POST ${BASE}/{id}/run-now`]: (call) => {
      begin(automationOf(call), businesses.openBusiness(call));
      return { body: { ok: true } };
    },
    [`POST ${BASE}/{id}/duplicate`]: (call) => {
      const automation = automationOf(call);
      const copy: Automation = {
        ...structuredClone(automation),
        id: randomUUID(),
        name: `${automation.name} (copy)`,
        status: 'paused',
        next_run_at: '',
        runs: [],
      };
      automationsOf(call).unshift(copy);
      return { body: listed(copy) };
    },
    [`GET ${BASE}/{id}/runs`]: (call) => {
      const { runs } = automationOf(call);
      const first = Number(call.query.get('offset')) || 0;
      const last = first + (Number(call.query.get('limit')) || 25);
      return { body: { runs: runs.slice(first, last), total: runs.length } };
    },
    [`POST ${BASE}/{id}/feedback`]: (call) => {
      const note = { id: randomUUID(), text: asText(call.body.text).trim() };
      automationOf(call).feedback.push(note);
      return { body: note };
    },
    [`PATCH ${BASE}/{id}/feedback/{note}`]: (call) => {
      const note = noteOf(call);
      note.text = asText(call.body.text).trim();
      return { body: note };
    },
    [`DELETE ${BASE}/{id}/feedback/{note}`]: (call) => {
      const { feedback } = automationOf(call);
      feedback.splice(feedback.indexOf(noteOf(call)), 1);
      return { body: { ok: true } };
    },

    [`POST ${BASE}/reference-assets`]: (call) => references.keep(accounts.accountOf(call).id, call),
    [`GET ${BASE}/reference-assets/{id}`]: (call) => references.reply(accounts.accountOf(call).id, call),
    [`GET ${BASE}/previews/{run}`]: ({ ids }) => ({ body: `The slideshow of run ${ids.run}` }),

    'POST /control/automation-template': onPress(({ status }) => controls.setTemplate(status || 'APPROVED')),
    'POST /control/automation-phone': onPress(({ verified }) => controls.verifyPhone(!!verified)),
  };

  const controls = {
    /** Sets the status of the WhatsApp template for approvals: "APPROVED", "PENDING", "REJECTED" or "MISSING". */
    setTemplate: (status: string) => void (template = status),
    verifyPhone: (isVerified: boolean) => void (hasPhone = isVerified),
  };

  const section = () => html`
    <h2>Slideshow automations</h2>
    <p>A run waits for its approval under “In the browser”.</p>
    <form method="post" action="/control/automation-template">
      The approval message is ${template}:
      ${['APPROVED', 'PENDING', 'REJECTED', 'MISSING'].map(
        (status) => html`<button name="status" value="${status}">${status}</button> `,
      )}
    </form>
    <form method="post" action="/control/automation-phone">
      The owner’s phone is
      <button name="verified" value="yes">verified</button>
      <button name="verified" value="">not verified</button>
    </form>
  `;

  return { routes, controls, section, end: stop } satisfies Area;
}
