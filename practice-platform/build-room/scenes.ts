// Words in a message decide what the builder does. The app's own requests for each capability contain such words.
import { randomUUID } from 'node:crypto';
import type { App } from '../apps/app-store.ts';
import type { Job } from '../app-builder/builds.ts';
import { buildAsJob, timedJob } from './child-jobs.ts';
import { SceneFailed, type Scene, type Stage } from './run.ts';

interface Workshop {
  /** Starts building a new app in the owner's app builder. */
  build(name: string, prompt: string): { app: App; job: Job };
}

const file = (name: string) => `/api/uploads/workroom/${name}`;

/** Finds what a message is about: "the spring cakes" in "Build a landing page for the spring cakes". */
const subjectOf = (message: string) =>
  (/\b(?:for|about|that|of)\s+(.+)/i.exec(message)?.[1] ?? message).replace(/[.?!].*/s, '').slice(0, 60);

const titleOf = (message: string) => {
  const subject = subjectOf(message);
  return subject.charAt(0).toUpperCase() + subject.slice(1);
};

const aboutOf = ({ message, runId, conversation }: Stage, capability: string) => ({
  title: titleOf(message),
  capability,
  runId,
  conversationId: conversation.id,
});

const plain: Scene = async ({ say, useTool }) => {
  await useTool('memory.read', 400);
  await say(
    'Happy to help. Tell me what it is for, and who will see it. **A short description is enough** to begin.',
  );
};

const build =
  (capability: string, { build: start }: Workshop): Scene =>
  async (stage) => {
    const { app, job } = start(titleOf(stage.message), stage.message);
    stage.tell('tool_started', { metadata: { tool: 'zevovozo.mcp.build' } });
    stage.startJob(buildAsJob(job, { ...aboutOf(stage, capability), title: app.name ?? '' }));
    await stage.say('I’ve started building. You can watch it on the side, and keep writing to me meanwhile.');
  };

const pictures: Scene = async (stage) => {
  await stage.useTool('image.generate', 900);
  stage.made(`${titleOf(stage.message)}, warm`, file(`warm-${randomUUID().slice(0, 4)}-3.png`));
  await stage.useTool('image.generate', 600);
  stage.made(`${titleOf(stage.message)}, fresh`, file(`fresh-${randomUUID().slice(0, 4)}-2.png`));
  await stage.say(
    'Here are two images: one warm, one fresh. Compare them side by side, and tell me which one to use.',
  );
};

const clip: Scene = async (stage) => {
  const job = timedJob(aboutOf(stage, 'video'), {
    seconds: 4,
    url: file(`clip-${randomUUID().slice(0, 4)}.webm`),
  });
  stage.startJob(job);
  await stage.say('I’m putting the video together. It takes a few seconds.');
};

const recording: Scene = async (stage) => {
  await stage.useTool('audio.generate', 900);
  stage.made('Message for the answering machine', file(`recording-${randomUUID().slice(0, 4)}.wav`));
  await stage.say('The recording is ready. It names the opening hours and the way to order ahead.');
};

const campaign: Scene = async (stage) => {
  await stage.useTool('audience.campaign.draft', 700);
  const draft = `acd_${randomUUID().replaceAll('-', '')}`;
  stage.made(titleOf(stage.message), `/audiences/campaigns?draft=${draft}`);
  await stage.say('The campaign is a draft. Nothing goes out before you send it.');
};

const document: Scene = async (stage) => {
  await stage.useTool('document.create', 700);
  stage.made(titleOf(stage.message), file(`document-${randomUUID().slice(0, 4)}.pdf`));
  await stage.say('I wrote the document and a page with the sources.');
  stage.made('Sources', 'https://sources.practice.example/bread');
};

const approval: Scene = async (stage) => {
  await stage.say('The message to your 48 regular customers is written. ');
  const isApproved = await stage.askApproval(
    'Send a message to 48 customers',
    'The spring menu is here. Order by Thursday and pick up on Friday.',
  );
  if (isApproved) await stage.useTool('email.send', 900);
  await stage.say(isApproved ? 'It’s on its way to all 48.' : 'All right, I didn’t send it.');
};

const question: Scene = async (stage) => {
  await stage.say('Which colors does your business use? I’ll continue as soon as I know.');
  stage.tell('user_input_requested', { message: 'Which colors does your business use?' });
};

const team: Scene = async (stage) => {
  const { workspace } = stage.conversation;
  const steps = ['Collect the prices', 'Write the menu', 'Check the allergens'];
  const plan = {
    title: 'The spring menu',
    done: 0,
    total: 3,
    steps: steps.map((title) => ({ title, status: 'todo' })),
  };
  workspace.plan = plan;
  const assignments = [
    'Collect the prices of flour, butter and eggs\nfrom the mill and the dairy, for the next three months.',
    'Write a menu of eight cakes',
  ].map((goal) => ({ delegation_id: randomUUID(), goal, delegate: 'Noa', status: 'working' }));
  workspace.assignments = assignments;
  stage.tell('execution_plan');
  await stage.say('I’ve handed this to the team. I’ll write here when they’re done.');
  stage.answer();
  stage.tell('run_pending');
  for (const [at, assignment] of assignments.entries()) {
    plan.steps[at]!.status = 'doing';
    await stage.wait(2500);
    assignment.status = 'completed';
    plan.steps[at]!.status = 'done';
    plan.done++;
    stage.tell('delegation_completed', {
      delegation_id: assignment.delegation_id,
      title: assignment.goal.split('\n')[0],
    });
  }
  plan.steps[2]!.status = 'done';
  plan.done = 3;
  await stage.say('The team is done: eight cakes, all with prices that hold until summer.');
};

const failing: Scene = async (stage) => {
  await stage.useTool('web.search', 400);
  throw new SceneFailed('The supplier’s website doesn’t answer.');
};

const deadJob: Scene = async (stage) => {
  const error = 'The video service gave up after three tries.';
  stage.startJob(timedJob(aboutOf(stage, 'app'), { seconds: 2, end: 'dead', error }));
  await stage.say('I’m trying the other service.');
};

const odd: Scene = async (stage) => {
  stage.speakOddly();
  stage.tell('tool_started');
  await stage.wait(400);
  await stage.say('Everything is in order.');
};

/** Streams a reply of 200 pieces a second, for some seconds. */
const flood: Scene = async (stage) => {
  for (let round = 0; round < 60; round++)
    await stage.say(
      '\n\nEach cake gets its own line, its own price and a word about what is in it, as before.',
      5,
    );
};

const slow: Scene = (stage) =>
  stage.say(
    'One after the other: first the dough, then the oven, then the icing, and the box at the end. '.repeat(6),
    120,
  );

/** The first scene that fits the message. */
export function sceneFor(message: string, workshop: Workshop): Scene {
  const scenes: [RegExp, Scene][] = [
    [/in small pieces/i, flood],
    [/\bslowly\b/i, slow],
    [/\bplease fail\b/i, failing],
    [/\bdead\b/i, deadJob],
    [/\boddly\b/i, odd],
    [/\bteam\b/i, team],
    [/\bsend\b/i, approval],
    [/which|question/i, question],
    [/landing page|דף נחיתה/i, build('landing', workshop)],
    [/website|אתר/i, build('website', workshop)],
    [/\bapp\b|אפליקציה/i, build('app', workshop)],
    [/campaign images|\bimages?\b|תמונות לקמפיין/i, pictures],
    [/campaign|קמפיין/i, campaign],
    [/video|slideshow|avatar|סרטון|מצגת|אווטאר/i, clip],
    [/recording|הקלטה/i, recording],
    [/contract|document|חוזה/i, document],
  ];
  return scenes.find(([words]) => words.test(message))?.[1] ?? plain;
}
