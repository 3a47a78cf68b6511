import type { Ground } from '../ground.ts';
import type { Area } from '../server/area.ts';
import { phonesAtStart } from './phones.ts';
import { whatsAppRoutes } from './whatsapp.ts';

export const open = ({ accounts, businesses, shared }: Ground) =>
  ({ routes: whatsAppRoutes(accounts, businesses, shared(phonesAtStart)) }) satisfies Area;
