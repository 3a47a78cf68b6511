import { Activity, useEffect, useMemo, useRef, useState } from 'react';
import { messageOf } from '../../../../shared/error-mark.ts';
import { saveOver } from '../../../controls/save-over.ts';
import { endCopies, isSame, openCopy, type WorkingCopy } from '../../../controls/working-copy.ts';
import {
  EarlierChangesNote,
  ErrorLine,
  Field,
  Options,
  useAsShown,
  useOwnPosition,
  useUnsavedWork,
} from '../../kit/index.ts';
import type { TemplateValidation } from '../../messages/templates.ts';
import { useI18n, useScreen } from '../../runtime/index.ts';
import { joined } from '../../../words/figures.ts';
import { useAudience, useAudienceRead } from '../audience.ts';
import { TemplateEditor, type TemplateAction } from './template-editor.tsx';
import {
  componentsOfDraft,
  draftOfItem,
  emptyTemplateDraft,
  filterTemplates,
  hasMoreThanText,
  nameOfCopy,
  parseTemplateButtons,
  templateItems,
  type TemplateDraft,
  type TemplateFilter,
  type TemplateItem,
  type TemplateLists,
} from './template-items.ts';
import { TemplateLibrary } from './template-library.tsx';
import { templateAt, templatesApi } from './templates-api.ts';

interface Open {
  /** New for each opening, so that a late answer can't change a template that was opened later. */
  opening: symbol;
  /** The template's id; empty for a new one. */
  id: string;
  /** The `key` of the template's `TemplateItem`, because two templates may have the same id. Unset after a save. */
  key?: string;
  /** What was saved, until the lists are read again. `before` are the old lists, which lack the saved text. */
  saved?: { draft: TemplateDraft; before?: TemplateLists };
  startsWith: 'edit' | 'delete';
  /** The template as it is stored. */
  base: TemplateDraft;
  draft: TemplateDraft;
  validation?: TemplateValidation;
}

const textsOf = ({ original: _, template_id: __, ...texts }: TemplateDraft) => texts;

/** `draft` with the edits that were made between `before` and `now`. */
const withEdits = (draft: TemplateDraft, before: TemplateDraft, now: TemplateDraft): TemplateDraft =>
  now === before
    ? draft
    : {
        ...draft,
        ...Object.fromEntries(
          Object.entries(now).filter(([key, value]) => !isSame(value, before[key as keyof TemplateDraft])),
        ),
      };

/** The library of templates, or the open template in its place. */
export default function Templates() {
  const { say } = useI18n();
  const { api, dashboard, busy, run } = useAudience();
  const templates = useMemo(() => templatesApi(api.request), [api]);
  const senders = dashboard.data?.senders ?? [];
  const [chosen, setChosen] = useState('');
  const sender = senders.find(({ id }) => id === chosen) ?? senders[0];
  const read = useAudienceRead(`templates ${sender?.id ?? ''}`, () => templates.lists(sender));
  const items = useMemo(() => (read.data ? templateItems(read.data) : []), [read.data]);
  const isAsShown = useAsShown();
  const [search, setSearch] = useState('');
  const [filter, setFilter] = useState<TemplateFilter>('all');
  const [open, setOpen] = useState<Open>();
  /** The draft that is being saved. The owner may go on typing meanwhile. */
  const [sent, setSent] = useState<TemplateDraft>();
  useOwnPosition(open ? 'template' : '');

  const selected =
    open && items.find(({ key, raw }) => (open.key ? key === open.key : !!open.id && raw.id === open.id));
  const newest = useRef(read.data);
  newest.current = read.data;
  if (open?.saved && selected && read.data !== open.saved.before) {
    const draft = draftOfItem(selected);
    const { name, template_id, original } = draft;
    const isSame = open.draft === open.saved.draft; // if not, the owner has gone on typing since the save
    setOpen({
      ...open,
      saved: undefined,
      base: draft,
      draft: isSame ? draft : { ...open.draft, name, template_id, original },
      validation: selected.raw.validation,
    });
  }

  const { copyOf } = useScreen();
  const copy = useRef<WorkingCopy<TemplateDraft>>(undefined);
  const placeOf = (item?: TemplateItem) =>
    copyOf(
      `template of ${sender?.id}`,
      item?.key,
      item?.raw.id ? templateAt(item.raw.id, sender) : undefined,
    );
  function openCopyOf(item: TemplateItem | undefined, base: TemplateDraft) {
    copy.current?.leave();
    copy.current = openCopy(placeOf(item), base);
    return copy.current.value();
  }
  useEffect(() => {
    if (!open || !copy.current) return;
    // the first save gives a new template its key, under which its unsaved edits are stored from then on
    if (copy.current.place.id !== placeOf(selected || undefined).id) {
      copy.current.end();
      openCopyOf(selected || undefined, open.base);
    }
    copy.current.mergeRecord(open.base);
    copy.current.change(open.draft);
  }, [open, selected?.key]);

  function show(item?: TemplateItem, startsWith: Open['startsWith'] = 'edit') {
    const { raw = undefined, key } = item ?? {};
    const base = item ? draftOfItem(item) : emptyTemplateDraft;
    const draft = openCopyOf(item, base);
    const { id = '', validation } = raw ?? {};
    setOpen({ opening: Symbol(), id, key, startsWith, base, draft, validation });
  }
  const isChanged = !!open && !isSame(open.draft, open.base);
  const name = isChanged ? (selected?.name.replaceAll('_', ' ') ?? say('New template')) : '';
  const mayLeave = useUnsavedWork(name, undefined, !!open && open.draft === sent, copy.current);
  const update = ({ opening }: Open, change: (now: Open) => Open | undefined) =>
    setOpen((now) => (now?.opening === opening ? change(now) : now));
  const keepOpen = (id: string, acted: Open) =>
    update(acted, (now) => ({
      ...now,
      ...{ id, key: undefined, startsWith: 'edit' },
      saved: { draft: acted.draft, before: newest.current },
      base: acted.draft,
    }));

  function bodyOf(draft: TemplateDraft) {
    let buttons;
    try {
      buttons = parseTemplateButtons(draft.buttons_json);
    } catch (fault) {
      throw new Error(say('The buttons aren’t valid JSON: {0}', [messageOf(fault)]));
    }
    if (!buttons) throw new Error(say('The buttons have to be a list: […]'));
    const { name, language, category, header_text, body_text, footer_text, template_id } = draft;
    return {
      ...{ name, language, category, header_text, body_text, footer_text, buttons },
      phone_number_id: sender?.id ?? '',
      template_id: selected?.source === 'official' ? selected.raw.id || template_id : template_id,
      ...(hasMoreThanText(draft) && componentsOfDraft(draft, buttons)),
    };
  }

  /** The open template as the platform has it now, or as it was opened if the platform no longer lists it. */
  async function storedNow(acted: Open) {
    const now = templateItems(await templates.lists(sender)).find(({ key }) => key === selected?.key);
    return now ? draftOfItem(now) : acted.base;
  }
  /** Saves a draft, keeping others' changes to the template. False if the owner chooses to go on editing. */
  async function saveDraftOver(acted: Open, id: string): Promise<Open | false> {
    const names: Record<string, string> = {
      ...{ name: say('Name'), language: say('Language'), category: say('Category') },
      ...{ body_text: say('Message'), header_text: say('Header'), footer_text: say('Footer') },
      buttons_json: say('Buttons (JSON)'),
    };
    const outcome = await saveOver<TemplateDraft, string>(copy.current!, {
      read: () => storedNow(acted),
      write: (draft) => api.writing.saveTemplateDraft(bodyOf(draft), id),
      nameOf: (field) => names[field] ?? field,
    });
    if (!outcome) return false;
    const saved = { ...acted, draft: outcome.value };
    update(acted, (now) => ({ ...now, draft: withEdits(outcome.value, acted.draft, now.draft) }));
    return saved;
  }
  /** Whether the owner sees the current text, since that is what WhatsApp is asked to approve. */
  function isTemplateShown(acted: Open) {
    let there = acted.base;
    return isAsShown({
      seen: textsOf(acted.base),
      read: async () => textsOf((there = await storedNow(acted))),
      show: () =>
        update(acted, (now) => ({ ...now, base: there, draft: withEdits(there, acted.base, now.draft) })),
    });
  }

  const actions: Record<TemplateAction, (acted: Open) => Promise<{ message: string } | false>> = {
    async validate(acted) {
      const { draft } = acted;
      const {
        name,
        language,
        category,
        components: _,
        ...validation
      } = await api.writing.checkTemplate(bodyOf(draft));
      const named = name && {
        name,
        language: language || draft.language,
        category: category || draft.category,
      };
      update(acted, (now) => {
        // what the owner has changed meanwhile stays
        const isSame = (['name', 'language', 'category'] as const).every(
          (key) => now.draft[key] === draft[key],
        );
        return { ...now, validation, draft: { ...now.draft, ...(isSame && named) } };
      });
      if (!validation.isValid)
        throw new Error(validation.errors.join('; ') || say('Fix the template before you submit it.'));
      return { message: say('This template is valid.') };
    },
    async save(acted) {
      const known = selected?.source === 'local' && selected.raw.id;
      if (known) {
        const saved = await saveDraftOver(acted, known);
        if (!saved) return false;
        keepOpen(known, saved);
      } else keepOpen(await api.writing.saveTemplateDraft(bodyOf(acted.draft)), acted);
      return { message: say('Draft saved') };
    },
    async submit(acted) {
      if (selected && !(await isTemplateShown(acted))) return false;
      const body = bodyOf(acted.draft);
      const isKnown = selected?.source === 'official' && body.template_id;
      const id = isKnown ? await templates.resubmit(body) : (await api.writing.submitTemplate(body)).id;
      keepOpen(id, acted);
      return { message: say('Submitted to WhatsApp. It can be used once it’s approved.') };
    },
    async duplicate(acted) {
      const copy = { ...bodyOf(acted.draft), name: nameOfCopy(acted.draft.name) };
      keepOpen(await api.writing.saveTemplateDraft(copy), acted);
      return { message: say('Copy saved as a draft') };
    },
    async remove(acted) {
      if (selected?.source === 'official')
        await templates.removeOfficial(sender?.id ?? '', selected.raw.name);
      else if (selected?.source === 'local' && selected.raw.id) await templates.removeLocal(selected.raw.id);
      else throw new Error(say('Email templates can’t be changed here.'));
      endCopies(placeOf(selected));
      update(acted, () => undefined);
      return { message: say('Template deleted') };
    },
  };

  const numbers = (
    <Field label={say('Templates of')}>
      <select
        value={sender?.id ?? ''}
        disabled={busy}
        onChange={({ target }) => {
          setChosen(target.value);
          setOpen(undefined); // the open template belongs to the previous account
        }}
      >
        {!senders.length && <option value="">{say('No WhatsApp number connected')}</option>}
        <Options
          of={senders.map((one) => [one.id, joined(one.account_alias || one.verified_name, one.phone)])}
        />
      </select>
    </Field>
  );
  const isOld = read.error !== undefined && !!read.data;
  return (
    <>
      {isOld && (
        <ErrorLine
          text={say('Couldn’t refresh the list. It may be out of date.')}
          onRetry={() => read.reload({ quiet: true })}
        />
      )}
      {open && copy.current && (
        <EarlierChangesNote
          copy={{
            ...copy.current,
            discard() {
              copy.current?.end();
              setOpen({ ...open, draft: open.base });
            },
          }}
        />
      )}
      {open && (
        <TemplateEditor
          startsWith={open.startsWith}
          draft={open.draft}
          validation={open.validation}
          selected={selected}
          isBusy={busy}
          onChange={(changes) => setOpen({ ...open, draft: { ...open.draft, ...changes } })}
          onAct={(action) =>
            run(async () => {
              if (action === 'save' || action === 'submit') setSent(open.draft);
              try {
                return await actions[action](open);
              } finally {
                setSent(undefined);
              }
            })
          }
          onRefresh={() => read.reload({ quiet: true })}
          onClose={async () => (await mayLeave()) && setOpen(undefined)}
        />
      )}
      <Activity mode={open ? 'hidden' : 'visible'}>
        {read.error !== undefined && !read.data && (
          <ErrorLine text={messageOf(read.error)} onRetry={() => read.reload()} />
        )}
        <TemplateLibrary
          items={filterTemplates(items, filter, search)}
          allItems={items}
          search={search}
          onSearch={setSearch}
          filter={filter}
          onFilter={setFilter}
          isLoading={!read.data && read.error === undefined}
          isBusy={busy}
          onOpen={show}
          onCreate={() => show()}
          onRefresh={() => run(async () => read.put(await templates.lists(sender)))}
          connectionControls={numbers}
        />
      </Activity>
    </>
  );
}
