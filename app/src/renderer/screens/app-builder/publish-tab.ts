// The addresses of an app on the web, and its published version.
import { route } from '../../../shared/platform-path.ts';
import { appInfo } from '../../shared/app-info.ts';
import { onEnter } from '../../shared/keys.ts';
import { ownerWaits } from '../../shared/owner-waits.ts';
import { isAsShown } from '../../controls/as-shown.ts';
import { keepFields, type Values } from '../../controls/kept-fields.ts';
import { saveOver } from '../../controls/save-over.ts';
import { openCopy } from '../../controls/working-copy.ts';
import { failureLine } from '../../controls/fields.ts';
import { sayFailed } from '../../controls/failure-lines.ts';
import { inOwnDirection } from '../../words/isolate.ts';
import { badge, fill, h, loadedView, openAddress } from '../host/index.ts';
import {
  button,
  copyAndTell,
  errorText,
  field,
  input,
  toast,
  type MakingContext,
} from '../kits/making/index.ts';
import type { OpenApp, TabView } from './open-app.ts';
import type { Publication } from './routes.ts';
import { unsavedEdits } from './unsaved-edits.ts';
import { t } from './words.ts';

const asSubdomain = (typed: unknown) => String(typed).trim().toLowerCase();

export function publishTab(ctx: MakingContext, app: OpenApp): TabView {
  let paintButton = () => {};
  async function load() {
    const [publication, { app_domain }] = await Promise.all([app.routes.publication(), appInfo()]);
    return { ...publication, domain: app_domain };
  }
  const view = loadedView(ctx.host, {
    load,
    paint: card,
    failed: t('cr_st_publication_failed'),
  });

  function card(found: Publication & { domain: string }) {
    const { customDomain, subdomain, domain, published, version } = found;
    const direct = ctx.absolute(`/p/${encodeURIComponent(app.id)}`);
    const custom = customDomain && `https://${customDomain}`;
    const primary = custom || (subdomain && `https://${subdomain}.${domain}`) || direct;
    const state = published
      ? badge(`${t('w:studio.publish.statusPublished')} · ${t('w:studio.version')} ${version}`, 'ok')
      : badge(t('w:studio.publish.statusUnpublished'));
    const go = button(
      t(published ? 'w:studio.publishSheet.republish' : 'w:studio.publishSheet.publish'),
      () => publish(found, primary),
      { kind: 'primary', icon: 'send' },
    );
    const line = h('.ns-row.ns-end', go);
    paintButton = () => {
      go.disabled = app.isBuilding;
      // disabled buttons show no tooltip, so the row around them has it
      if (app.isBuilding) line.dataset.tip = t('cr_st_publish_busy');
      else delete line.dataset.tip;
    };
    paintButton();
    return h(
      'section.ns-card.ns-stack',
      h(
        '.ns-row',
        h(
          '.ns-grow',
          h('h2', t('w:studio.publishSheet.title')),
          h('p.muted', t('w:studio.publishSheet.lead')),
        ),
        state,
      ),
      published && version && h('p', t('w:studio.publishSheet.replaces', { version })),
      custom && addressRow(t('w:studio.publish.customDomain'), custom),
      subdomainRow(subdomain, domain),
      addressRow(t('w:studio.publish.directLink'), direct),
      line,
    );
  }

  const addressRow = (label: string, address: string) =>
    h(
      '.ns-row.studio-address',
      { 'data-named-row': '' },
      named(label, address),
      button(t('copy'), () => copyAndTell(address), { kind: 'plain', icon: 'copy' }),
      button('', () => openAddress(address), { icon: 'external', title: t('w:studio.publishSheet.open') }),
    );

  const named = (label: string, value: string) =>
    h('.ns-grow', h('p.ns-faint', { 'data-row-name': '' }, label), h('bdi.literal', { dir: 'ltr' }, value));

  function subdomainRow(subdomain: string, domain: string) {
    const label = t('w:studio.publish.qvSubdomain');
    const row = h('div');
    const place = ctx.host.copyOf('subdomain', app.id, route`/api/apps/${app.id}`);

    function rest() {
      const edit = button(t('edit'), () => change().focus(), {
        kind: 'plain',
        icon: 'edit',
      });
      fill(row, h('.ns-row.studio-address', named(label, subdomain ? `${subdomain}.${domain}` : '—'), edit));
      return edit;
    }

    function change() {
      const box = input({ value: subdomain, dir: 'ltr', spellcheck: 'false', autocapitalize: 'off' });
      const why = failureLine();
      const save = button(t('save'), write, { kind: 'primary' });
      const cancel = button(t('cancel'), giveUp, { kind: 'plain' });
      box.onkeydown = onEnter(() => save.click());
      const form = h('.ns-stack', field(label, box), why, h('.ns-row.ns-end', cancel, save));
      const kept = keepFields(form, { ...place, fields: { box } });
      fill(row, form);
      return box;

      function giveUp() {
        kept.end();
        rest().focus();
      }

      async function write() {
        if (!asSubdomain(box.value)) return;
        fill(why);
        try {
          const saved = await saveOver<Values, unknown>(kept, {
            read: async () => ({ box: (await app.routes.publication()).subdomain }),
            write: (value) => app.routes.setSubdomain(asSubdomain(value.box)),
            nameOf: () => label,
            signal: ctx.host.signal,
          });
          if (saved) await view.reload();
        } catch (failure) {
          sayFailed(why, failure, errorText(failure));
          box.focus();
        }
      }
    }

    const begun = openCopy(place, { box: subdomain });
    begun.leave();
    if (begun.isBegun()) change();
    else rest();
    return row;
  }

  /** Asks about unsaved edits, because publishing takes only the saved files. */
  async function mayLeaveOutEdits() {
    const paths = unsavedEdits(ctx, app.id).ids();
    const text = t('cr_st_publish_unsaved', { files: paths.map(inOwnDirection).join(', ') });
    return !paths.length || ctx.confirmDo(t('cr_st_unsaved'), text, t('cr_st_publish_without'));
  }

  async function publish(seen: Awaited<ReturnType<typeof load>>, address: string) {
    if (!(await mayLeaveOutEdits()) || app.isBuilding) return;
    let version: string;
    let hasWaited: () => boolean;
    try {
      // meanwhile a colleague may have published another version or changed the address
      const isSeen = await isAsShown(view.node, { seen, read: load, show: (now) => view.repaint(now) });
      if (!isSeen) return toast(t('seen_changed'), 'error');
      hasWaited = ownerWaits({ inWindow: true });
      version = await app.routes.publish();
    } catch (failure) {
      return ctx.host.toastFailure(failure, `${t('w:studio.publishFailed')}: ${errorText(failure)}`);
    }
    if (!app.isOpen()) return;
    const title = t('w:studio.publishSheet.liveTitle');
    // if the owner is doing something else by now, no dialog interrupts them, and the clipboard stays as it is
    if (!hasWaited()) toast(title, 'ok');
    else {
      await copyAndTell(address);
      await ctx.dialog(
        title,
        h(
          '.ns-stack',
          h('p', t('w:studio.publishSheet.liveVersion', { version })),
          addressRow(t('w:studio.publish.primaryDomain'), address),
        ),
        [{ label: t('close'), value: null, kind: 'primary' }],
      );
    }
    if (app.isOpen()) await view.reload();
  }

  return { node: h('.ns-page', view.node), refresh: view.reload, onBuild: () => paintButton() };
}
