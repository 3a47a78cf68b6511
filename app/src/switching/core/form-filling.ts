// Fills forms with test values that contain `MARKER`, submits them and records what they would have sent. Only runs if
// the capture's settings ask for it. From the first letter until the page is closed, all its requests are refused.
import { messageOf } from '../../shared/error-mark.ts';
import type { Clicks } from './clicks.ts';
import { pause, type Crawl } from './crawl-record.ts';
import { FILL_SENTINEL, MARKER } from './fill-marker.ts';
import { mayFillForm, type FillField, type FormDescription } from './fill-rules.ts';
import type { CaptureHost } from './host.ts';
import type { NetworkEvidence, Trigger } from './network-evidence.ts';
import { page, type PageCalls } from './page-calls.ts';
import { bringBack, recordOf, type Pass } from './pass.ts';
import { parseUrl } from './parse-url.ts';
import type { Report } from './report.ts';
import { SAFETY } from './safety.ts';
import { STAMP, type Seal } from './seal.ts';
import type { Settling } from './settling.ts';
import { normalizeUrl, sameOrigin } from './url-identity.ts';

/** A form as it appears in the page's record. */
interface FormRecord {
  name: string;
  selector: string;
  action: string;
  method: string;
  target?: string;
  submit: string[];
  loose?: boolean;
  fields: FillField[];
}

interface FillRecord {
  form: string;
  name: string;
  refused: boolean;
  reason: string;
  filled?: object[];
  skipped?: object[];
  submitted?: boolean;
  valid?: boolean;
  validation_message?: string;
  suppressed?: object[];
  neutralised?: object[];
  cleared?: number;
  leak?: string;
}

export type FormFilling = ReturnType<typeof makeFormFilling>;

export function makeFormFilling(
  crawl: Crawl,
  host: CaptureHost,
  report: Report,
  { exec, execAllFrames }: PageCalls,
  network: NetworkEvidence,
  seal: Seal,
  settling: Settling,
  { click }: Clicks,
) {
  async function fillScreenForms(pass: Pass) {
    const { settings } = crawl.now;
    const record = recordOf(pass);
    const forms = (record?.forms ?? []) as FormRecord[];
    if (!settings.fillForms || seal.fillDisabled() || !record || !forms.length) return;
    network.trigger = undefined; // requests from now on weren't caused by the control that was clicked last
    const budget = crawl.budget(pass.screen.id);
    const { template } = normalizeUrl(pass.item.url);
    const fills: FillRecord[] = [];
    Object.assign(record, { form_fills: fills });
    for (const [index, form] of forms.entries()) {
      const isSpent =
        budget.fills >= settings.fillsPerScreen ||
        (crawl.now.stats.fills ?? 0) >= settings.fillsPerCapture ||
        seal.fillDisabled();
      if (!crawl.isRunning() || seal.wasLost() || isSpent) break;
      const key = `${template}|${form.selector || index}`;
      const filledForms = (crawl.now.filledForms ??= {});
      if (filledForms[key]) continue;
      const told: FillRecord = {
        form: form.selector || String(index),
        name: form.name,
        refused: true,
        reason: await refusalOf(pass, form, forms),
      };
      fills.push(told);
      if (told.reason) {
        crawl.count('fillsSkipped');
        continue;
      }
      // noted before the form is filled, so that the same form is never filled again after a restart
      filledForms[key] = { at: Date.now(), screen: pass.screen.id };
      budget.fills++;
      crawl.count('fills');
      await crawl.save();
      await fill(pass, form, index, told);
    }
  }

  async function refusalOf(pass: Pass, form: FormRecord, forms: FormRecord[]): Promise<string> {
    const { screen, item, frame, frameId } = pass;
    const { allowedOrigins } = crawl.now;
    const sealed = seal.isLive();
    let guard = false;
    let guards: { sw: boolean; ws_seen: string } | undefined;
    if (sealed) {
      const isArmed = await exec(page.swArmSubmitGuard, [], frameId).catch(() => false);
      const states = await execAllFrames(page.swFillGuardState, [false], 'MAIN').catch(() => []);
      const own = states.find((one) => one.frameId === (frameId ?? 0))?.result;
      if (own?.present) guards = own;
      guard = isArmed === true && guards !== undefined;
    }
    const canary = sealed && (await seal.proveCanary(proofInPage));
    const action = parseUrl(form.action || item.url, item.url)?.href ?? '';
    const description: FormDescription = {
      name: form.name,
      is_form_element: !form.loose,
      loose: form.loose === true,
      method: form.method,
      target: form.target ?? '',
      fields: form.fields,
      has_submit: form.submit.length > 0,
      submit_label: form.submit[0] ?? '',
      submit_observed_xhr: seal.observedForms.has(
        JSON.stringify([screen.id, frame?.url ?? '', form.selector]),
      ),
      cross_origin_action: !sameOrigin(action, allowedOrigins),
      password_on_screen: forms.some(({ fields }) => fields.some(({ type }) => type === 'password')),
      frame_cross_origin: frame !== null && !sameOrigin(frame.url, allowedOrigins),
      service_worker: guards?.sw ?? false,
      websocket_seen: Boolean(guards?.ws_seen),
    };
    const verdict = mayFillForm(description, { sealed, canary, guard });
    return verdict.ok ? '' : verdict.reason;
  }

  const proofInPage = async (address: string) => {
    const [first] = await execAllFrames(page.swFillCanary, [address], 'MAIN');
    return first?.result.blocked ?? false;
  };

  async function fill(pass: Pass, form: FormRecord, index: number, told: FillRecord) {
    const { screen, frameId } = pass;
    const storage = await exec(page.swStorageSnapshot, [], frameId).catch(() => null);
    const label = form.submit[0] || 'form';
    const trigger: Trigger = { label, kind: 'fill', selector: form.selector };
    let failure: unknown;
    try {
      await seal.refuseAll(true);
      network.trigger = trigger;
      await fillAndSubmit(pass, form, index, told);
      await seal.flushRefusedWrites(screen.id);
      await network.drain(screen.id, trigger);
      await gatherHeldBack(pass, told, { ...trigger, from_filled_form: true });
      await seal.flushRefusedWrites(screen.id);
      const { url } = await settling.tab();
      if (url.toUpperCase().includes(MARKER)) {
        told.leak = `the marker reached the address bar: ${url.slice(0, 120)}`;
        report.warn('דליפה: הסימן הסינתטי הופיע בכתובת הדף');
      }
    } catch (error) {
      failure = error;
    }
    await cleanUp(pass, told, storage);
    if (!crawl.isRunning()) throw new Error('capture_interrupted');
    if (failure && !messageOf(failure).startsWith('source_')) crawl.fail(failure, 'fill: ');
  }

  async function fillAndSubmit(pass: Pass, form: FormRecord, formIndex: number, told: FillRecord) {
    const { settings } = crawl.now;
    const { frameId } = pass;
    const deadline = Date.now() + settings.fillMsPerForm;
    await execAllFrames(page.swFillGuardState, [true], 'MAIN');
    const options = {
      ...{ formIndex, selector: form.selector, stampAttr: STAMP, maxFields: settings.fillFieldsMax },
      sentinel: FILL_SENTINEL,
      noFillLabels: SAFETY.NO_FILL_LABELS,
      secretPatterns: SAFETY.SECRET_FIELD_PATTERNS,
      paymentPatterns: SAFETY.PAYMENT_FIELD_PATTERNS,
    };
    const answer = await exec(page.swFillForm, [options], frameId).catch((failure: unknown) => ({
      ok: false as const,
      reason: `inject: ${messageOf(failure).slice(0, 60)}`,
    }));
    if (!answer?.ok) {
      told.reason = answer?.reason || 'fill-failed';
      told.filled = answer && 'filled' in answer ? answer.filled : [];
      crawl.count('fillsSkipped');
      return;
    }
    const { filled, skipped, valid, validation_message, submit_occluded, submit_swid } = answer;
    Object.assign(told, { refused: false, filled, skipped, valid, validation_message, submitted: false });
    const name = (form.name || form.selector).slice(0, 40);
    report.say('fill', `מילאתי טופס בדיקה (${filled.length} שדות): ${name}`);
    await seal.flushRefusedWrites(pass.screen.id);
    if (!valid) told.reason = 'invalid-after-fill';
    else if (submit_occluded) told.reason = 'submit-occluded';
    else if (!submit_swid) told.reason = 'no-submit-control';
    else if (Date.now() > deadline) told.reason = 'time';
    else {
      told.submitted = await click(submit_swid, { frameId });
      await pause(600);
      await settling.settle(frameId);
    }
  }

  /** Records the requests that the page tried to send in ways that the interception of requests can't see. */
  async function gatherHeldBack(pass: Pass, told: FillRecord, trigger: Trigger) {
    const { item, frameId } = pass;
    const drained = await exec(page.swDrainSubmitGuard, [], frameId).catch(() => null);
    told.suppressed = (drained?.suppressed ?? []).map(({ method, action, pairs }) => {
      const written = pairs.map((pair) => pair.map(encodeURIComponent).join('=')).join('&');
      const isPost = method === 'post';
      const url = isPost ? action : `${action}${action.includes('?') ? '&' : '?'}${written}`;
      seal.keepWrite({
        ...{ method: isPost ? 'POST' : 'GET', url, body: isPost ? written : '', trigger },
        header_names: ['content-type'],
        reason: 'suppressed-native-submit',
      });
      return { method: isPost ? 'POST' : 'GET', action, fields: pairs.length };
    });
    const states = await execAllFrames(page.swFillGuardState, [false], 'MAIN').catch(() => []);
    const held = states.flatMap(({ result }) => (result?.present ? result.blocked : []));
    told.neutralised = held.map(({ what, detail }) => {
      const words = detail.split(' ');
      const address = what === 'sendBeacon' ? words[0] : what === 'websocket.send' ? '' : words[1];
      seal.keepWrite({
        ...{ method: 'POST', url: address || item.url, body: detail.slice(0, 1000), trigger },
        header_names: [],
        reason: `neutralised:${what}`,
      });
      return { what, detail: detail.slice(0, 200) };
    });
  }

  /** Runs after every form: empties the fields, then opens an empty page, and only then allows requests again. */
  async function cleanUp(
    pass: Pass,
    told: FillRecord,
    storage: ReturnType<typeof page.swStorageSnapshot> | null,
  ) {
    const cleared = await exec(page.swClearFill, [{ storage }], pass.frameId).catch(() => null);
    told.cleared = cleared?.restored ?? 0;
    if (cleared?.remaining_marker) {
      told.leak = [told.leak, 'the marker is still in the document'].filter(Boolean).join('; ');
      report.warn('הסימן הסינתטי נשאר בדף אחרי הניקוי');
    }
    const isRetired = await settling.retireDocument();
    if (!isRetired) {
      giveUp(pass, 'could not retire filled document');
      report.warn('מילוי הטפסים נעצר: לא ניתן לאמת שניקוי מסך הבדיקה הסתיים');
      const { windowId } = crawl.now;
      Object.assign(crawl.now, { windowId: null, tabId: null });
      if (windowId) await host.windows.remove(windowId).catch(() => {});
    }
    await seal.refuseAll(false).catch(() => {});
    network.trigger = undefined;
    // the owner has paused the capture, and this screen is captured again later
    if (!crawl.isRunning() && isRetired) return;
    const isBack = isRetired && (await bringBack(pass, settling).catch(() => false));
    if (isBack || (isRetired && !crawl.isRunning())) return;
    giveUp(pass, 'screen restoration failed after fill');
    report.warn('הסריקה הושהתה: המסך לא חזר למצב שניתן לאמת אחרי בדיקת הטופס');
  }

  function giveUp({ screen }: Pass, reason: string) {
    seal.disableFilling(reason);
    screen.isUnsafeToProbe = true;
    Object.assign(crawl.now, { status: 'paused', pause_reason: 'capture_failed' });
  }

  return { fillScreenForms };
}
