// The tab that checks whether an avatar can be published, shows its unpublished changes and history, and duplicates it.
import { openCopy } from '../../../controls/working-copy.ts';
import { asList, asNumber, asRecord, asText, fmtDate, h, listIn, waitingNote } from '../../host/index.ts';
import { button, field, icon, input, type Child } from '../../kits/making/index.ts';
import { joined } from '../../../words/figures.ts';
import { changedFields, same } from '../config.ts';
import type { Avatar, Config } from '../records.ts';
import { t, word } from '../words.ts';
import { fold, hint } from './controls.ts';
import type { Editor } from './editor.ts';
import { addressOf } from './open-avatar.ts';

const labels: Record<string, () => string> = {
  name: () => t('a:avatarCopy.name'),
  instructions: () => t('a:avatarCopy.instructions'),
  knowledge: () => t('a:avatarCopy.knowledge'),
  greeting: () => t('a:avatarCopy.greeting'),
  language: () => t('a:avatarCopy.language'),
  source: () => t('a:avatarCopy.appearance'),
  media_url: () => t('a:avatarCopy.media'),
  voice_name: () => t('voice'),
  voice_id: () => t('voice'),
  face_id: () => t('a:avatarCopy.face'),
  rights_confirmed: () => t('cr_av_field_rights'),
  interaction: () => t('a:interactionCopy.interactions'),
  experience: () => t('cr_av_tab_experience'),
  allowed_origins: () => t('a:avatarCopy.origins'),
  max_call_duration: () => t('a:avatarCopy.duration'),
  daily_call_limit_per_user: () => t('a:avatarCopy.daily'),
  engine: () => t('a:rivedoCopy.engine'),
  persona_id: () => t('a:rivedoCopy.persona'),
};
const labelOf = (field: string) => (Object.hasOwn(labels, field) ? labels[field]!() : field);

/** The published configuration; undefined if it isn't known. */
function publishedConfig({ runtime, revision }: Avatar, saved: Config): Config | undefined {
  if (runtime.publishedConfig) return runtime.publishedConfig;
  const isSaved = runtime.publishedRevision === revision;
  return isSaved && !runtime.isUncertain && !runtime.isPublishingInteractions ? saved : undefined;
}

interface Event {
  action: string;
  revision: number;
  createdAt: string;
  fields: string[];
}

const readEvent = (value: unknown): Event => {
  const { action, revision, created_at, fields } = asRecord(value);
  return {
    action: asText(action),
    revision: asNumber(revision),
    createdAt: asText(created_at),
    fields: asList(fields).map(asText),
  };
};

export function reviewTab(editor: Editor) {
  const { ctx, open, config, routes, redraw } = editor;
  const own = open();
  const isOpen = () => ctx.alive && editor.library.memory.open === own;
  const begin = ctx.newest();
  let history: { events: Event[]; isPartial: boolean } | 'failed' | undefined;
  /** The revision for which the history was requested. */
  let askedFor = 0;
  let isChecking = false;
  /** The configuration that passed the readiness check. After any change to it, the check has to be repeated. */
  let ready: Config | undefined;
  const usualName = () => `${editor.name()} — ${t('a:operationsCopy.draft')}`;
  /** Keeps the name typed for a duplicate. */
  const begun = openCopy<{ name?: string }>(
    ctx.host.copyOf('avatar copy', own.avatar.id, addressOf(own.avatar)),
    {},
  );
  ctx.onLeave(begun.leave);

  async function askForHistory({ id, revision }: Avatar) {
    const isWanted = begin();
    [askedFor, history] = [revision, undefined];
    try {
      const answer = await routes.history(id);
      if (!isWanted()) return;
      const { partial } = asRecord(answer);
      history = { events: listIn(answer, 'items').map(readEvent), isPartial: !!partial };
    } catch {
      if (!isWanted()) return;
      history = 'failed';
    }
    redraw();
  }

  async function check() {
    if (isChecking) return;
    const checked = config();
    [isChecking, ready] = [true, undefined];
    editor.clearProblem();
    redraw();
    try {
      const { ready: isReady, issue } = asRecord(await routes.readiness(checked));
      isChecking = false;
      if (!isOpen()) return;
      if (!same(config(), checked)) return redraw();
      if (isReady !== true) return editor.fail(new Error(asText(issue) || 'error'));
      ready = checked;
    } catch (failure) {
      isChecking = false;
      if (isOpen()) editor.fail(failure);
      return;
    }
    redraw();
  }

  function changes(): Child {
    const { avatar, saved } = open();
    const published = publishedConfig(avatar, saved);
    if (!published) return hint(t('a:operationsCopy.baselineMissing'));
    const changed = [...new Set(changedFields(config(), published).map(labelOf))];
    if (!changed.length) return hint(t('a:operationsCopy.noChanges'));
    return [
      h(
        'ul.av-bullets',
        changed.map((label) => h('li', label)),
      ),
      h(
        '.ns-row',
        button(t('a:operationsCopy.restore'), () => editor.restore(published), {
          kind: 'plain',
          icon: 'rewind',
        }),
      ),
      hint(t('a:operationsCopy.restoreHint')),
    ];
  }

  function copy(): Child {
    const copyName = begun.value().name ?? usualName();
    const name = input({
      maxLength: 100,
      value: copyName,
      oninput() {
        begun.change({ name: name.value });
        act.disabled = !name.value.trim();
      },
    });
    const act = button(
      t('a:operationsCopy.duplicateAction'),
      () => begun.send(() => editor.duplicate(name.value.trim(), begun.end)),
      {
        kind: 'plain',
        icon: 'copy',
        disabled: !copyName.trim(),
      },
    );
    return fold(
      'duplicate',
      t('ck_duplicate'),
      false,
      hint(t('a:operationsCopy.duplicateHelp')),
      field(t('a:operationsCopy.duplicateName'), name),
      h('.ns-row', act),
    );
  }

  function events(): Child {
    if (history === 'failed') return h('p.failure', { role: 'alert' }, t('a:operationsCopy.loadError'));
    if (!history) return waitingNote();
    if (!history.events.length) return hint(t('a:operationsCopy.auditEmpty'));
    return [
      h(
        'ol.ns-stack',
        history.events.map(({ action, revision, createdAt, fields }) =>
          h(
            'li',
            h('strong', word(`a:operationsCopy.${action}`) || t('a:operationsCopy.edited')),
            ` ${joined(`${t('a:operationsCopy.revision')} ${revision}`, fmtDate(createdAt))}`,
            fields.length > 0 && h('p.ns-faint', fields.map(labelOf).join(' · ')),
          ),
        ),
      ),
      history.isPartial && hint(t('a:operationsCopy.partial')),
    ];
  }

  return {
    draw(): Child {
      const { avatar } = open();
      if (avatar.id && askedFor !== avatar.revision) void askForHistory(avatar);
      const isReady = ready && same(ready, config());
      return [
        h('div', h('h2', t('a:operationsCopy.setup')), hint(t('a:operationsCopy.checkHint'))),
        h(
          '.ns-row',
          button(t(isChecking ? 'loading_short' : 'a:operationsCopy.check'), check, {
            kind: 'plain',
            icon: 'check',
          }),
        ),
        isReady && h('p.ck-ok', { role: 'status' }, icon('check', 14), ' ', t('a:operationsCopy.ready')),
        h('section.ns-stack', h('h3', t('a:operationsCopy.changed')), changes()),
        avatar.id && copy(),
        avatar.id && fold('audit', t('a:operationsCopy.audit'), false, events()),
      ];
    },
  };
}
