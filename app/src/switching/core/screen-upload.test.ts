import { expect, test } from 'vitest';
import type { Crawl } from './crawl-record.ts';
import type { Report } from './report.ts';
import type { ScreenMeta } from './screen-meta.ts';
import { makeScreenUpload } from './screen-upload.ts';

const refused = (status: number) => Object.assign(new Error(`refused: ${status}`), { status });
const rows = Array.from({ length: 12 }, (_, at) => [`${at}`]);
const meta = {
  ...{ screen_key: 'k', text: 'x'.repeat(9000), scripts: rows },
  tables: [{ rows, deep: { mode: 'pages', samples: rows } }],
} as unknown as ScreenMeta;

/** `answers` are the platform's answers, one after the other. */
function uploading(...answers: (Error | object)[]) {
  let isRunning = true;
  const sent: Record<string, unknown>[] = [];
  const failures: string[] = [];
  const crawl = {
    now: { captureId: 'c' },
    isRunning: () => isRunning,
    count: (name: string) => void failures.push(name),
    fail: (failure: Error, before: string) => void failures.push(before + failure.message),
  } as unknown as Crawl;
  const uploadScreen = async (_id: string, given: object) => {
    sent.push(given as Record<string, unknown>);
    const answer = answers.shift()!;
    if (answer instanceof Error) throw answer;
    return answer;
  };
  const upload = makeScreenUpload(crawl, { uploadScreen }, { say() {} } as unknown as Report);
  return { ...upload, sent, failures, pause: () => (isRunning = false) };
}

test('a screen that is too large is sent again without its least important parts', async () => {
  const { uploadScreenSafe, wasTooLarge, sent, failures } = uploading(refused(422), { screen: { id: '7' } });
  expect(await uploadScreenSafe(meta, {}, 'capture')).toEqual({ screen: { id: '7' } });
  expect(sent[0]).toBe(meta);
  expect(sent[1]).toMatchObject({ screen_key: 'k', scripts: rows, text: 'x'.repeat(2000) });
  expect(sent[1]!['tables']).toEqual([{ rows: rows.slice(0, 4), deep: { mode: 'pages' } }]);
  expect([wasTooLarge(), failures]).toEqual([false, []]);
});

test.each([
  ['too large even so', [refused(413), refused(413)], true],
  ['refused for another reason', [refused(403)], false],
])('a screen that is %s counts one error, and stops nothing here', async (_case, answers, isTooLarge) => {
  const { uploadScreenSafe, wasTooLarge, sent, failures } = uploading(...answers);
  const { status } = answers[0]!;
  expect(await uploadScreenSafe(meta, {}, 'probe')).toBeUndefined();
  expect(sent).toHaveLength(answers.length);
  expect(wasTooLarge()).toBe(isTooLarge);
  expect(failures).toEqual(['errors', `probe upload: refused: ${status}`]);
});

test('an upload that a pause ended is no failure: its page is captured again', async () => {
  const { uploadScreenSafe, failures, pause } = uploading(new Error('aborted'));
  pause();
  await expect(uploadScreenSafe(meta, {}, 'probe')).rejects.toThrow('capture_interrupted');
  expect(failures).toEqual([]);
});
