// Scenes are scripts that any agent can play. A word in the owner's message, such as "#slow" or "#long 5000", starts
// one.
import type { Script } from '../agents/script.ts';
import { browse, computer } from './browsing.ts';
import { order, type } from './control.ts';
import { access, approval, ask, question } from './decisions.ts';
import { badfiles, files } from './files.ts';
import { links } from './links.ts';
import { job, tool } from './local-ai.ts';
import { delegate } from './delegate.ts';
import { blocked, team } from './team.ts';
import { backlog, long, slow } from './long-replies.ts';
import { cut, deadline, fail, strange } from './trouble.ts';
import { chapters, later, thinks } from './turns.ts';
import { video } from './video.ts';
import { print, work } from './work-in-folder.ts';
import { followup, pause, picture, plan, steps } from './work.ts';

/**
 * The scenes by the words that start them. The number after a word is a number of pieces for `long`, `backlog` and
 * `slow`, and seconds for `browse`, `computer`, `work`, `chapters`, `later`, `cut`, `deadline`, `delegate`, `team`,
 * `pause` and `picture`, and for each step of `steps` and `plan`.
 */
const scenes = new Map<string, (amount?: number) => Script>(
  Object.entries({
    question,
    ask,
    approval,
    access,
    long,
    backlog,
    slow,
    steps,
    thinks,
    files,
    badfiles,
    plan,
    delegate,
    team,
    blocked,
    chapters,
    later,
    browse,
    computer,
    work,
    print,
    cut,
    deadline,
    fail,
    pause,
    picture,
    followup,
    strange,
    links,
    job,
    tool,
    order,
    type,
    video,
  }),
);

export function sceneFor(message: string): Script | undefined {
  for (const [, word = '', amount] of message.matchAll(/#([a-z]+)\b(?: (\d+(?:\.\d+)?))?/g)) {
    const scene = scenes.get(word);
    if (scene) return scene(Number(amount) || undefined);
  }
  return undefined;
}
