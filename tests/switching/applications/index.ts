import type { ForeignApplication } from './application.ts';
import { projectTracker } from './project-tracker.ts';
import { requestTracker } from './request-tracker.ts';
import { wiki } from './wiki.ts';

export const applications: Record<string, ForeignApplication> = {
  'request-tracker': requestTracker,
  wiki,
  'project-tracker': projectTracker,
};
