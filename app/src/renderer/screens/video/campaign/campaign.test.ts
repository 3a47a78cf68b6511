import { expect, test } from 'vitest';
import { readJob } from '../records.ts';
import { conceptsToFilm, jobsByConcept, readConcept } from './records.ts';

test('what has a video, or one on its way, is not filmed again', () => {
  const concepts = ['new', 'made', 'begun', 'failed', 'open'].map((id) =>
    readConcept({ id, status: id === 'open' ? undefined : 'approved' }),
  );
  const job = (campaign_concept_id: string, status: string) => readJob({ campaign_concept_id, status });
  const jobs = jobsByConcept(
    [
      job('made', 'completed'),
      job('made', 'failed'), // the first try
      job('begun', 'submitting'),
      job('failed', 'failed'),
      job('elsewhere', 'pending'),
    ],
    concepts,
  );
  expect(Object.keys(jobs)).toEqual(['made', 'begun', 'failed']);
  expect(conceptsToFilm(concepts, jobs).map(({ id }) => id)).toEqual(['new', 'failed']);
});
