// The messages about the launcher, the panels that the main window opens, and the pages placed inside that window.
import type { DocumentBlocks } from '../document-blocks.ts';
import type { PageRect, PlacedPageName } from '../page-rect.ts';
import type { PagePicture, PreviewAction, PreviewState } from '../records/preview.ts';
import type { WebScreenFetchRequest, WebScreenFetchResponse } from '../records/screen.ts';
import type { PlacedBounds, TeamFeed } from '../records/team.ts';
import type { KeyPress } from '../shortcut-keys.ts';
import { asks, tells, type Nothing } from './row.ts';

export const requests = {
  /** Returns the text size as a level from -3 to 5, after changing it unless `action` is "get". */
  zoom: asks<[action: 'in' | 'out' | 'reset' | 'get'], number>().on('app:zoom'),

  /**
   * Tells the main process that the owner has left a screen, or a part of it. Changes being sent from there go on. If
   * the screen is opened again and sends the same change, it gets the answer to the earlier one.
   */
  leaveVisit: asks<[visit: string], void>().on('window:leave-visit'),
  /** Gives the keyboard focus to a page in the main window. "window" is the main window's own page. */
  focusPage: asks<[page: PlacedPageName | 'window'], void>().on('window:focus-page'),

  embedShow: asks<[name: string, bounds?: PageRect], boolean>().inBusiness('embed:show'),
  embedPlace: asks<[bounds?: PageRect], void>().on('embed:place'),
  embedHide: asks<[], void>().on('embed:hide'),
  embedReload: asks<[], void>().on('embed:reload'),
  embedBrowser: asks<[], void>().on('embed:browser'),
  embedPlaceOf: asks<[], string>().on('embed:place-of'),
  embedBounds: asks<[], Record<string, PlacedBounds>>().on('embed:bounds'),

  previewOpen: asks<[url: string], PreviewState>().on('preview:open'),
  previewPlace: asks<[bounds?: PageRect], void>().on('preview:place'),
  previewHide: asks<[], void>().on('preview:hide'),
  previewGo: asks<[action: PreviewAction], PreviewState>().on('preview:go'),
  /** `name` is the download's file name, which is needed if the address has no file ending. */
  previewDoc: asks<[url: string, name?: string], DocumentBlocks>().inBusiness('preview:doc'),
  pageThumb: asks<[url: string, age?: number], PagePicture | null>().on('preview:thumb'),

  openAuthed: asks<[urlPath: string], boolean>().on('web:open-authed'),
  openTeam: asks<[], boolean>().inBusiness('team:open'),
  teamFeedOpen: asks<[key: string], boolean>().on('team:feed-open'),

  launcherHide: asks<[], boolean>().on('launcher:hide'),
  launcherResize: asks<[height: number], boolean>().on('launcher:resize'),
  launcherOpenMain: asks<[agentId?: string], boolean>().on('launcher:open-main'),

  webScreenFetch: asks<[request: WebScreenFetchRequest], WebScreenFetchResponse>().on('webscreen:fetch', {
    askedBy: { page: 'main-window', refusal: { failure: 'web screen: not the main window' } },
  }),
  webScreenOrigin: asks<[], string>().on('webscreen:origin'),
};

export const events = {
  onLauncherFocus: tells().on('launcher:focus'),
  onOpenWaiting: tells<[Nothing]>().on('open-waiting'),
  onOpenPermissions: tells<[Nothing]>().on('open-permissions'),
  onOpenDiagnostics: tells<[why: { reason?: 'device_revoked' }]>().on('open-diagnostics'),
  onOpenUpdates: tells<[Nothing]>().on('open-updates'),

  /** The owner pressed a shortcut in the page `from` over this one or, if `from` is empty, in another window. */
  onShortcut: tells<[press: KeyPress, from: PlacedPageName | '']>().on('window:shortcut'),

  /** Whether any page of the window has the keyboard focus. */
  onKeyboard: tells<[isHere: boolean]>().on('window:keyboard'),

  /** Sent after each `onShortcut`: the keys pressed after the shortcut, before this page got the keyboard focus. */
  onLateKeys: tells<[presses: KeyPress[]]>().on('window:late-keys'),

  // After these events, the window's page must measure again where the live team's page or the preview belongs.
  onEmbedReplace: tells().on('embed:replace'),
  onPreviewReplace: tells().on('preview:replace'),
  onPreviewFile: tells<[file: { url: string; name: string }]>().on('preview:file'),
  onPreviewState: tells<[state: PreviewState]>().on('preview:state'),
  onPreviewFailed: tells<[failure: { url: string; description: string }]>().on('preview:failed'),

  /** The live team's page couldn't save a file. `why` is a sentence for the owner. */
  onTeamFileNotSaved: tells<[why: string]>().on('team:not-saved'),
  /**
   * A message from the live team's page wasn't sent. That page no longer shows the message's business, so the main
   * window has to say so.
   */
  onTeamNotSent: tells<[business: string, why: { status: number; code: string }]>().on('team:not-sent'),
  onTeamFeed: tells<[feed: Partial<TeamFeed>]>().on('team:feed'),
  onTeamOpenAgent: tells<[agentId: string, conversationId: string]>().on('team:open-agent'),
};
