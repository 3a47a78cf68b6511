import type { ForeignApplication } from './application.ts';
import { backOffice } from './back-office.ts';
import { dataEditor } from './data-editor.ts';
import { guestHouse } from './guest-house.ts';
import { projectTracker } from './project-tracker.ts';
import { requestTracker } from './request-tracker.ts';
import { wiki } from './wiki.ts';
import { wordpress } from './wordpress.ts';

export const applications: Record<string, ForeignApplication> = {
  'request-tracker': requestTracker,
  wiki,
  'project-tracker': projectTracker,
  wordpress,
  'back-office': backOffice,
  'data-editor': dataEditor,
  'guest-house': guestHouse,
};
