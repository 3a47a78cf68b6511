// The messages about businesses, the session, the account and the app itself.
import type { Reauthorized } from '../records/action.ts';
import type {
  AccountPlanSummary,
  AppInfo,
  Business,
  BusinessList,
  BusinessOverview,
  ConnectOutcome,
  ConnectStarted,
  InviteCard,
  PasswordOutcome,
  SessionEnded,
  SessionState,
  WrittenMessage,
} from '../records/basics.ts';
import type {
  AllBusinessesAnswer,
  BusinessFile,
  BusinessMatter,
  ReviewChanges,
} from '../records/business.ts';
import type { DiagnosticsRecord } from '../records/problem.ts';
import { asks, tells, type Nothing } from './row.ts';

export const requests = {
  businessList: asks<[], BusinessList>().on('business:list'),
  /** Returns the id of the business that the main window shows. For pages in other windows. */
  openBusiness: asks<[], string>().on('business:open'),
  businessSelect: asks<[id: string], { id: string }>().on('business:select'),
  businessSave: asks<[name: string, id?: string], Business>().on('business:save'),
  businessMove: asks<[agent: string, id: string]>().on('business:move'),
  businessAll: asks<[], AllBusinessesAnswer>().on('business:all'),
  businessFile: asks<[id: string], BusinessFile>().on('business:file'),
  businessFileSave: asks<
    [id: string, changes?: { about?: string; review?: ReviewChanges }],
    BusinessFile
  >().on('business:file-save'),
  businessMatterSave: asks<
    [id: string, matterId: string, changes?: { title?: string; status?: 'done' }],
    BusinessMatter
  >().on('business:matter-save'),
  businessOverview: asks<[], BusinessOverview>().inBusiness('business:overview'),

  sessionState: asks<[], SessionState>().on('session:state'),
  startConnect: asks<[opts?: { signup?: unknown }], ConnectStarted>().on('connect:start', {
    send: (opts) => [{ signup: Boolean(opts?.signup) }],
  }),
  cancelConnect: asks<[], boolean>().on('connect:cancel'),
  loginPassword: asks<[email: string, password: string], PasswordOutcome>().on('connect:password'),
  disconnect: asks<[], { ok: true } & SessionEnded>().on('session:disconnect'),
  reauthorizeDevice: asks<[], Reauthorized>().on('device:reauthorize'),

  setLanguage: asks<[lang: string]>().on('auth:set-language'),
  accountPlan: asks<[], AccountPlanSummary>().inBusiness('account:plan'),
  accountReferral: asks<[], InviteCard>().on('account:referral'),
  openShare: asks<[target: string, text: string, link: string, subject?: string], boolean>().on(
    'app:open-share',
  ),
  /** Opens this message in the owner's mail program or in WhatsApp, from where the owner sends it. */
  shareMessage: asks<[target: string, message: WrittenMessage], boolean>().on('app:share-message'),
  openExternal: asks<[url: string], { ok: true } | { ok: false; error: string }>().on('shell:open'),
  copyText: asks<[text?: string], boolean>().on('clipboard:copy'),
  appInfo: asks<[], AppInfo>().on('app:info'),
  diagnostics: asks<[], DiagnosticsRecord>().on('app:diagnostics'),
  autostart: asks<[value?: boolean], boolean>().on('app:autostart'),
};

export const events = {
  onConnectDone: tells<[outcome: ConnectOutcome]>().on('connect:done'),
  onSessionExpired: tells<[Nothing]>().on('session:expired'),
  onSessionRestored: tells<[Nothing]>().on('session:restored'),
  onSessionEnded: tells<[ended: SessionEnded]>().on('session:ended'),
  onDeviceRevoked: tells<[revoked: { device_id: string; reason: string }]>().on('device:revoked'),
};
