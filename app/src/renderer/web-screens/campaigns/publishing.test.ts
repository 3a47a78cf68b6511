import { expect, test } from 'vitest';
import type { CampaignForm } from './campaign-form.ts';
import { openPublishing } from './publishing.ts';

/** A platform with a draft that can be published once. Calls may be lost on their way ("cut") or back ("lost"). */
function platform() {
  const there = { id: 'draft', revision: 0, text: '', published: '' };
  const call = <Answer>(how: string, act: () => Answer): Answer => {
    if (how === 'cut') throw new Error('No answer came');
    const answer = act();
    if (how === 'lost') throw new Error('No answer came');
    return answer;
  };
  const refuse = (said: string) => {
    throw Object.assign(new Error(said), { status: 409, said });
  };
  return {
    there,
    save: (name: string, how = '') =>
      call(how, () => {
        if (there.text === name) return there;
        if (there.published) refuse('This draft has already been published');
        return Object.assign(there, { text: name, revision: there.revision + 1 });
      }),
    confirm: (name: string, revision: number, how = '') =>
      call(how, () => {
        if (there.published) refuse('This draft has already been published');
        if (there.revision !== revision) refuse('This draft was changed elsewhere');
        there.published = name;
      }),
  };
}

// each try: the campaign's name at that time, and how its save and its confirmation fail, if they do
test.each<[string, [name: string, save?: string, confirm?: string][], outcome: string, published: string]>([
  ['answered at once', [['One']], 'as it is', 'One'],
  ['sent again as it was', [['One', '', 'lost'], ['One']], 'as it is', 'One'],
  ['sent again after a try that never arrived', [['One', '', 'cut'], ['Two']], 'as it is', 'Two'],
  ['changed after a try that had worked', [['One', '', 'lost'], ['Two']], 'as it was', 'One'],
  [
    'changed after a try that had worked, and cut off while the change was saved',
    [['One', '', 'lost'], ['Two', 'cut'], ['Two']],
    ...(['as it was', 'One'] as const),
  ],
])(
  'publishing a campaign that was %s reports which version went out',
  async (_, tries, outcome, published) => {
    const { save, confirm, there } = platform();
    let now: (typeof tries)[number] = [''];
    const publish = openPublishing(async ({ name }, { revision }) => confirm(name, revision, now[2]));
    const attempt = () => publish({ name: now[0] } as CampaignForm, async () => save(now[0], now[1]));
    for (now of tries.slice(0, -1)) await expect(attempt()).rejects.toThrow('No answer came');
    now = tries.at(-1)!;
    expect([await attempt(), there.published]).toEqual([outcome, published]);
  },
);

test('a draft that somebody else has published can’t be published again', async () => {
  const { save, confirm } = platform();
  const { revision } = save('Theirs');
  confirm('Theirs', revision);
  const publish = openPublishing(async ({ name }, draft) => confirm(name, draft.revision));
  await expect(publish({ name: 'Ours' } as CampaignForm, async () => save('Ours'))).rejects.toThrow(
    'already been published',
  );
});
