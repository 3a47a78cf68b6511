// The app on a practice platform and a practice computer: where every journey, picture and measurement begins.
import type { Page } from 'playwright-core';
import type { tellWindow } from '../../app/src/foundation/event-hub.ts';
import { inTime } from '../../app/src/foundation/in-time.ts';
import type { BusinessCalls, events, PublishedQv2, Qv2 } from '../../app/src/shared/channels.ts';
import type { ApprovalView } from '../../app/src/shared/records/approval.ts';
import {
  practiceAccounts,
  startPracticePlatform,
  type PracticePlatform,
} from '../../practice-platform/index.ts';
import { startApp, type AppOptions, type AppUnderTest } from './app.ts';
import { makePracticeComputer, type PracticeComputer } from './practice-computer.ts';
import { signInProfile } from './practice-session.ts';

export interface PracticeOptions extends Pick<AppOptions, 'args' | 'env' | 'loader'> {
  signedOut?: boolean;
  /** The platform and computer of an earlier start, or prepared ones. The test has to end them itself. */
  platform?: PracticePlatform;
  computer?: PracticeComputer;
}

export type PracticeApp = ReturnType<typeof asPracticeApp>;

type EventMember = Exclude<keyof typeof events, 'screen' | 'create' | 'switching'>;
type Heard<Member extends EventMember> = Parameters<Parameters<Qv2[Member]>[0]>[0];

/** Resolves once the main window has its page. The first practice account is signed in, unless `signedOut` is set. */
export async function startPracticeApp(options: PracticeOptions = {}) {
  const { signedOut, args, env, loader } = options;
  const platform = options.platform ?? (await startPracticePlatform());
  const computer = options.computer ?? makePracticeComputer();
  if (!signedOut) signIn(computer, platform);
  const { profile } = computer;
  const app = await startApp({
    platform: platform.address,
    profile,
    args,
    loader,
    env: { ...computer.env, ...env },
  });
  return asPracticeApp(app, platform, computer, async () => {
    await app.quit();
    if (!options.platform) await platform.stop();
    if (!options.computer) computer.remove();
  });
}

/** Prepares a running app for the next test, without starting any process. */
export async function startOver({ platform, computer, begin, stop }: PracticeApp) {
  try {
    platform.reset();
    computer.empty();
    signIn(computer, platform);
    const app = await inTime(30_000, begin());
    if (!app) throw new Error('The app did not start over');
    return asPracticeApp(app, platform, computer, stop);
  } catch (failure) {
    await stop();
    throw failure;
  }
}

function signIn({ profile }: PracticeComputer, platform: PracticePlatform) {
  signInProfile(profile, platform.sessionToken(practiceAccounts[0]!.email));
}

export function asPracticeApp(
  app: AppUnderTest,
  platform: PracticePlatform,
  computer: PracticeComputer,
  stop: () => Promise<void>,
) {
  const { page } = app;
  return {
    ...app,
    platform,
    computer,
    /** The functions by which the main window's page calls the main process. They are called in that page. */
    qv2: bridgeOf(page),
    /** Calls `qv2` for the named business, which may not be the open one. */
    qv2In: (business: string): BusinessCalls => bridgeOf(page, undefined, business),
    /** Resolves when the agents of the open business are on screen. */
    mainView: () => page.locator('#agent-list [data-agent]').first().waitFor(),
    /** Resolves once the page has reloaded. The reload may come before the call's own answer. */
    async signOut() {
      await Promise.all([
        page.waitForEvent('load', { timeout: 40_000 }),
        page.evaluate('void qv2.disconnect()'),
      ]);
    },
    /** Shows an approval card without a real action. */
    showCard: (card: ApprovalView) => void app.process.send({ card }),
    /** Puts the computer's clock this much ahead of the real time. */
    async setClockAhead(ms: number) {
      app.process.send({ clockAhead: ms });
      await page.evaluate((ahead) => {
        const { now } = Date;
        const was = now();
        const since = performance.now();
        Date.now = () => was + ahead + performance.now() - since;
      }, ms);
    },
    /** Opens or hides the launcher, as the global shortcut does. Presses no keys, which would need a real desktop. */
    pressShortcut: () => void app.process.send({ shortcut: true }),
    /** Sends an event to the main window, as the main process does, for example after a click on a notice. */
    tellWindow: ((channel, ...values) =>
      void app.process.send({ tell: [channel, values] })) as typeof tellWindow,
    /** Listens to an event in the main window's page; the returned function reads what has arrived since. */
    async listen<Member extends EventMember>(member: Member) {
      const heard = await page.evaluateHandle((name: EventMember) => {
        const all: unknown[] = [];
        (globalThis as unknown as { qv2: Qv2 }).qv2[name]((value?: unknown) => void all.push(value));
        return all;
      }, member);
      return () => heard.jsonValue() as Promise<Heard<Member>[]>;
    },
    /** Ends the app, and the platform and computer if they were made for it. */
    stop,
  };
}

/** All calls of `qv2`. Those that belong to a business go to the open one. */
export type AllCalls = Qv2 & BusinessCalls;

type Around = (member: string, call: () => Promise<unknown>) => Promise<unknown>;

/**
 * The page's `qv2` for tests, but only its members that make a request. `around` gets each call and has to make it.
 */
export function bridgeOf(
  page: Page,
  around: Around = (_member, call) => call(),
  business?: string,
): AllCalls {
  const memberAt = (names: string[]): unknown => {
    const member = names.join('.');
    return new Proxy(
      (...values: unknown[]) => around(member, () => callMember(page, member, values, business)),
      {
        get: (_member, name) => (name === 'then' ? undefined : memberAt([...names, String(name)])),
      },
    );
  };
  return memberAt([]) as AllCalls;
}

/** Calls a member by its name, such as "listTasks" or "screen.api". */
function callMember(page: Page, member: string, values: unknown[], business?: string): Promise<unknown> {
  return page.evaluate(
    async ({ names, values, business }) => {
      const { qv2 } = globalThis as unknown as { qv2: PublishedQv2 };
      const memberOf = (calls: object) =>
        names.reduce((group, name) => Reflect.get(group, name), calls) as unknown as
          ((...values: unknown[]) => unknown) | undefined;
      const member = memberOf(qv2) ?? memberOf(qv2.inBusiness(business ?? (await qv2.openBusiness())))!;
      return member(...values);
    },
    { names: member.split('.'), values, business },
  );
}
