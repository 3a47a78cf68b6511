import type { Area } from './area.ts';

const BASE = '/api/kb';
const BOOK = `${BASE}/notebooks/{notebook}`;

export const brain: Area = {
  places: [],
  apart: {
    new: [
      ...[`POST ${BASE}/notebook-folders`, `POST ${BASE}/notebooks`, `POST ${BASE}/webhooks`],
      ...[
        `POST ${BOOK}/chat-sessions`,
        `POST ${BOOK}/notes`,
        `POST ${BOOK}/upload*`,
        'POST /api/meetings/join',
      ],
    ],
    own: [
      ...[`PUT ${BOOK}/folder`, `POST ${BOOK}/documents/{document}/restart-processing`],
      ...[`POST ${BASE}/trash/{batch}/restore`, `PATCH ${BASE}/webhooks/{webhook}`, `POST ${BOOK}/auto-sort`],
    ],
    version: [`POST ${BOOK}/documents/{document}/redaction/apply`, `POST ${BOOK}/redaction/runs/{run}/*`],
    fresh: [
      ...[`PUT ${BOOK}/redaction/policy`, `PUT ${BASE}/notebook-folders/{folder}`, `PUT ${BOOK}`],
      `PUT ${BOOK}/documents/{document}/name`,
    ],
    asks: [
      ...[`POST ${BOOK}/access-ping`, `POST ${BOOK}/documents/duplicate-check`, `POST ${BOOK}/query`],
      ...[`POST ${BOOK}/documents/{document}/redaction/recommend`, `POST ${BOOK}/redaction/scan`],
      'POST /api/meetings/{bot}/summarize',
    ],
    otherwise: [`POST ${BASE}/webhooks/{token}/ingest`],
  },
};
