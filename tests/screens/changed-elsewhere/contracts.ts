import type { Area } from './area.ts';

const BASE = '/api/contracts';
const ONE = `${BASE}/envelopes/{id}`;
const SPACE = `${BASE}/workspaces/{wid}`;

export const contracts: Area = {
  places: [],
  apart: {
    new: [
      ...[
        `POST ${BASE}/workspaces`,
        `POST ${SPACE}/api-keys`,
        `POST ${SPACE}/assets/{kind}`,
        `POST ${SPACE}/clauses`,
      ],
      ...[`POST ${SPACE}/compose`, `POST ${SPACE}/envelopes`, `POST ${SPACE}/files`, `POST ${SPACE}/members`],
      ...[`POST ${SPACE}/option-list*`, `POST ${SPACE}/templates`, `POST ${ONE}/signing-link`],
    ],
    own: [
      ...[`POST ${ONE}/archive`, `POST ${ONE}/void`, `POST ${ONE}/remind`, `PUT ${ONE}/reminder-schedule`],
      ...[`POST ${ONE}/recipients/{recipient}/remind`, `POST ${ONE}/deliveries/{delivery}/retry`],
      ...[`POST ${ONE}/change-requests/{request}/resolve`, `POST ${BASE}/templates/{id}/archive`],
      ...[`POST ${SPACE}/bulk-actions`, `PUT ${SPACE}/webhook`],
    ],
    version: [
      ...[`POST ${ONE}/send`, `PUT ${ONE}/lifecycle`, `PUT ${ONE}/management`, `PUT ${ONE}/signing-password`],
      ...[
        `PUT ${BASE}/templates/*`,
        `POST ${BASE}/templates/{id}/bulk`,
        `PUT ${SPACE}/assets/{kind}/{asset}`,
      ],
      ...[`PUT ${SPACE}/clauses/{id}`, `PUT ${SPACE}/option-lists/{id}`, `PUT ${SPACE}/envelopes/{id}`],
      `PUT ${SPACE}/delivery-defaults`,
    ],
    asks: [
      ...[`POST ${ONE}/analysis`, `POST ${ONE}/copy`, `POST ${BASE}/files/{file}/field-suggestions`],
      ...[`POST ${BASE}/templates/{id}/bulk-preview`, `POST ${SPACE}/mail-preview`, `POST ${SPACE}/validate`],
      `POST ${SPACE}/evidence.zip`,
    ],
    otherwise: ['POST /api/contracts-public/*', `POST ${BASE}/v1/templates/{id}/envelopes`],
  },
};
