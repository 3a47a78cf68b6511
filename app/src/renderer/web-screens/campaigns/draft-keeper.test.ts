import { expect, test } from 'vitest';
import type { CampaignForm } from './campaign-form.ts';
import { openDraftKeeper, type CampaignDraft } from './draft-keeper.ts';

const refusal = (said: string) => Object.assign(new Error('בעברית'), { status: 409, said });
const formOf = (name: string) => ({ name, filters: { b: 1, a: 2 } }) as unknown as CampaignForm;

/** A stand-in for the platform that keeps one draft. It can lose the next answer. */
function platform() {
  const puts: string[] = [];
  let there: CampaignDraft | undefined;
  const play = { losesNext: false, changes: () => void there!.revision++ };
  const store = {
    async put(draft: CampaignDraft) {
      puts.push(`${draft.form.name} on ${draft.revision}`);
      await Promise.resolve();
      if ((there?.revision ?? 0) !== draft.revision) throw refusal('This draft was changed elsewhere');
      there = { ...structuredClone(draft), revision: draft.revision + 1 };
      if (!play.losesNext) return { id: there.id, revision: there.revision };
      play.losesNext = false;
      throw new Error('No answer came');
    },
    get: () => {
      const { form, revision } = there!;
      // the platform may return the fields in another order
      return Promise.resolve({ revision, form: { filters: { a: 2, b: 1 }, name: form.name } });
    },
  };
  return { store, puts, play };
}

test('saves run one after the other with the latest form, and an unchanged draft isn’t sent again', async () => {
  const { store, puts } = platform();
  const keeper = openDraftKeeper(store);
  let name = 'One';
  const first = keeper.save(() => formOf(name));
  const second = keeper.save(() => formOf(name));
  name = 'Two';
  expect(keeper.now.isSaving).toBe(true);
  await Promise.all([first, second]);
  expect(await keeper.save(() => formOf('Two'))).toEqual({ id: keeper.now.id, revision: 2 });
  expect(puts).toEqual(['One on 0', 'Two on 1']);
});

test('a conflict is recognized in any language, but our own save whose answer was lost isn’t one', async () => {
  const { store, puts, play } = platform();
  const keeper = openDraftKeeper(store);
  play.losesNext = true;
  await expect(keeper.save(() => formOf('One'))).rejects.toThrow('No answer came');
  expect(keeper.now.problem).toBe('failed');
  await keeper.save(() => formOf('Two'));
  expect(puts).toEqual(['One on 0', 'Two on 0', 'Two on 1']);
  expect(keeper.now).toMatchObject({ revision: 2, problem: '' });

  play.changes();
  await expect(keeper.save(() => formOf('Three'))).rejects.toThrow('בעברית');
  expect(keeper.now).toMatchObject({ revision: 2, problem: 'conflict', isSaving: false });
});
