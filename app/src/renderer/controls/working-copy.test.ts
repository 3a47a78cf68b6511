import { expect, test } from 'vitest';
import { gate } from '../../../../tests/support/gate.ts';
import { onOutdated } from '../shared/outdated.ts';
import { saveOver } from './save-over.ts';
import { copiesIn, endCopies, openCopy, type CopyPlace } from './working-copy.ts';

let places = 0;
const place = () => ({ id: `place ${places++}`, isRecord: true, name: () => 'Contacts' });
const record = { name: 'Ruth', city: 'Haifa', ticks: ['a'] };

test('what the owner has begun is laid over the record as it stands, until it ends', () => {
  const at = place();
  openCopy(at, record).change({ ...record, city: 'Acre', ticks: ['a', 'b'] });
  const again = openCopy(at, { ...record, name: 'Ruth Adler' });
  expect(again.value()).toEqual({ name: 'Ruth Adler', city: 'Acre', ticks: ['a', 'b'] });
  expect([again.cameBack, again.clashes()]).toEqual([true, []]);

  expect(again.mergeRecord({ ...record, city: 'Jaffa' }).city).toBe('Acre');
  expect(again.clashes()).toEqual(['city']);
  again.change({ ...again.value(), ticks: ['a'] }); // the owner changes the ticks back
  expect(again.clashes()).toEqual(['city']); // the clash must still be answered
  again.keepMine();
  expect([again.clashes(), again.isBegun()]).toEqual([[], true]);
  again.end();
  expect([again.value().city, openCopy(at, record).isBegun()]).toEqual(['Jaffa', false]);
});

test('what is being sent isn’t offered again: the next one begins, and a refused one comes back', async () => {
  const at = place();
  const [first, refusal] = [openCopy(at, record), gate()];
  first.change({ ...record, name: 'Noa' });
  const sent = first
    .send(() => refusal.opened.then(() => Promise.reject(new Error('503'))))
    .catch(() => 'refused');
  const returned: string[] = [];
  const next = openCopy(at, record, ({ name }) => returned.push(name));
  expect(next.isBegun()).toBe(false);
  refusal.open();
  expect(await sent).toBe('refused');
  await expect.poll(() => [returned, next.isBegun()]).toEqual([['Noa'], true]);
  next.end();

  // a draft that is saved while another form is open doesn't come back in that form
  const taken = gate();
  first.change({ ...record, name: 'Dan' });
  const saved = first.send(() => taken.opened).then(first.end);
  openCopy(at, record, ({ name }) => returned.push(name));
  taken.open();
  await saved;
  await new Promise((later) => setTimeout(later, 5));
  expect(returned).toEqual(['Noa']);

  const [busy, late] = [openCopy(at, record), gate()];
  busy.change({ ...record, name: 'Noa' });
  const done = busy.send(() => late.opened);
  const third = openCopy(at, record);
  third.change({ ...record, name: 'Gil' });
  late.open();
  await done;
  busy.end();
  expect(openCopy(at, record).value().name).toBe('Gil');
});

test('a save whose form has gone by then lets whatever shows the record read it again', async () => {
  const at = place();
  const [first, answer] = [openCopy(at, record), gate()];
  let readings = 0;
  onOutdated(() => readings++);
  const save = async (copy: typeof first, until?: Promise<unknown>) => {
    copy.change({ ...record, name: 'Noa' });
    await copy.send(async () => (await until, copy.end()));
  };
  await save(first);
  expect(readings).toBe(0);
  const saved = save(first, answer.opened);
  first.leave();
  answer.open();
  await saved;
  expect(readings).toBe(1);
});

test('the line above a record tells of what was there before it was opened, until that is saved', async () => {
  const at = place();
  openCopy(at, record).change({ ...record, city: 'Acre' });
  const [copy, answer] = [openCopy(at, record), gate()];
  const told: unknown[] = [copy.oldChanges()];
  copy.onTurn(() => told.push(copy.oldChanges()));
  const sent = copy.send(() => answer.opened.then(() => copy.saved(copy.value())));
  answer.open();
  await sent;
  copy.change({ ...record, city: 'Jaffa' });
  expect([...new Set(told)]).toEqual(['here', 'sent', undefined]);
});

test('a save undoes nothing that was changed elsewhere, and what is typed meanwhile stays unsaved', async () => {
  const copy = openCopy(place(), record);
  copy.change({ ...record, city: 'Acre' });
  const written: object[] = [];
  const outcome = await saveOver(copy, {
    read: async () => ({ ...record, ticks: [] }),
    async write(value) {
      written.push(value);
      copy.change({ ...value, name: 'R' });
      return 'saved';
    },
    nameOf: (field) => field,
  });
  expect([written, outcome?.saved]).toEqual([[{ name: 'Ruth', city: 'Acre', ticks: [] }], 'saved']);
  expect(copy.value()).toEqual({ name: 'R', city: 'Acre', ticks: [] });
  expect(copy.clashes()).toEqual([]);
});

const placeOf =
  (kind: string) =>
  (id: string): CopyPlace => ({ id: `${kind}|${id}`, isRecord: true, name: () => kind });
const open = (kind: string) => copiesIn<{ text: string }>(placeOf(kind), () => {});

test('each item of a list has what was begun on it, until that was sent or given up', async () => {
  const replies = open('reply');
  replies.set('a', { text: 'Half a pound' });
  replies.set('b', { text: 'At nine' });
  expect([open('reply').get('a')?.text, open('reply').ids(), open('note').ids()]).toEqual([
    'Half a pound',
    ['a', 'b'],
    [],
  ]);

  await replies.send('a', async () => {
    expect(open('reply').get('a')).toBeUndefined(); // no form opens with a reply that is being sent
    return false;
  });
  expect([open('reply').get('a')?.text, replies.get('a')?.text]).toEqual(['Half a pound', 'Half a pound']);

  await replies.send('a', async () => {
    replies.set('a', { text: 'The next one' });
    return true;
  });
  expect(open('reply').get('a')?.text).toBe('The next one');
  replies.delete('a');
  endCopies(placeOf('reply')('b'));
  expect([replies.get('a'), open('reply').ids()]).toEqual([undefined, []]);
});
