// The panels of the open business: tasks, mail, apps, spending, triggers, goals, skills, flows.
import type { WhatsAppLink, WhatsAppRouting } from '../records/agent.ts';
import type {
  AgentScreen,
  AgentTask,
  AppRecord,
  AppThumbnail,
  Budgets,
  BudgetScope,
  Credits,
  Flow,
  FlowStep,
  Goal,
  MailboxListing,
  MailFolder,
  NewFlow,
  Reactivation,
  Skill,
  SkillList,
  SpendLog,
  TaskRepair,
  Trigger,
  Written,
} from '../records/panel.ts';
import { asks } from './row.ts';

type Tasks = { tasks?: AgentTask[] };
type Goals = { goals?: Goal[] };

export const requests = {
  listTasks: asks<[agentId: string], Tasks>().on('tasks:list'),
  upcomingTasks: asks<[], Tasks>().on('tasks:upcoming'),
  failedTasks: asks<[], Tasks>().on('tasks:failed'),
  taskDetail: asks<[agentId: string, taskId: string], AgentTask>().on('tasks:detail'),
  reactivateTask: asks<[taskId: string, body?: TaskRepair], Reactivation>().on('tasks:reactivate'),
  taskAction:
    asks<[agentId: string, taskId: string, action: 'pause' | 'resume' | 'run-now' | 'stop']>().on(
      'tasks:action',
    ),
  listScreens: asks<[], { screens?: AgentScreen[] }>().on('screens:list'),

  listMailbox: asks<[agentId?: string, opts?: { folder?: MailFolder; search?: string }], MailboxListing>().on(
    'mailbox:list',
  ),
  updateMail: asks<[id: string, change: { is_read?: true; is_archived?: true }]>().on('mailbox:update'),
  sendMail: asks<[agentId: string, mail: { to: string; subject: string; body: string }]>().on('mailbox:send'),

  listApps: asks<[], AppRecord[]>().on('apps:list'),
  appThumbnail: asks<[appId: string], AppThumbnail>().on('apps:thumbnail'),

  spendLog: asks<[period?: string, hideHeartbeat?: boolean], SpendLog>().on('agents:spend-log'),
  credits: asks<[], Credits>().on('agents:credits'),
  budgets: asks<[], Budgets>().on('budgets:get'),
  budgetSet:
    asks<[scope: BudgetScope, id: string, monthlyCredits: number, warnPct?: number]>().on('budgets:set'),

  listTriggers: asks<[agentId: string], { triggers?: Trigger[] }>().on('triggers:list'),
  createTrigger: asks<[agentId: string, payload: Written<Trigger>]>().on('triggers:create'),
  deleteTrigger: asks<[agentId: string, triggerId: string]>().on('triggers:delete'),
  runTrigger: asks<[agentId: string, triggerId: string]>().on('triggers:run'),

  listOrgGoals: asks<[], Goals>().on('goals:org-list'),
  createOrgGoal: asks<[payload: Written<Goal>]>().on('goals:org-create'),
  updateOrgGoal: asks<[goalId: string, patch: Written<Goal>]>().on('goals:org-update'),
  listAgentGoals: asks<[agentId: string], Goals>().on('goals:list'),
  createAgentGoal: asks<[agentId: string, payload: Written<Goal>]>().on('goals:create'),
  updateAgentGoal: asks<[agentId: string, goalId: string, patch: Written<Goal>]>().on('goals:update'),
  deleteAgentGoal: asks<[agentId: string, goalId: string]>().on('goals:delete'),
  runAgentGoal: asks<[agentId: string, goalId: string]>().on('goals:run'),

  listSkills: asks<[], SkillList>().on('skills:list'),
  createSkill: asks<[payload: Written<Skill>]>().on('skills:create'),
  updateSkill: asks<[skillId: string, payload: Written<Skill>]>().on('skills:update'),
  deleteSkill: asks<[skillId: string]>().on('skills:delete'),
  setSkillGrants: asks<[skillId: string, agentIds?: string[]]>().on('skills:grants'),
  runSkill: asks<[skillId: string, agentId: string, args?: Record<string, string>]>().on('skills:run'),

  listFlows: asks<[], { flows?: Flow[] }>().on('flows:list'),
  createFlow: asks<[agentId: string, payload: NewFlow]>().on('flows:create'),
  updateFlow: asks<[flowId: string, patch: Written<Flow>]>().on('flows:update'),
  addFlowStep: asks<[flowId: string, step: Written<FlowStep>]>().on('flows:add-step'),
  deleteFlowStep: asks<[flowId: string, stepId: string]>().on('flows:delete-step'),
  reorderFlowSteps: asks<[flowId: string, stepIds?: string[]]>().on('flows:reorder'),

  waRoutedMap: asks<[], WhatsAppRouting>().on('wa:routed-map'),
  waLinkOwner: asks<[agentId: string, conversationId?: string], WhatsAppLink>().on('wa:link-owner'),
  waVerifyStart: asks<[phone: string]>().on('wa:verify-start'),
  waVerifyCheck: asks<[phone: string, code: string]>().on('wa:verify-check'),
  waVerifyStatus: asks<[], { verified?: boolean } | null>().on('wa:verify-status'),

  timeClockEnabled: asks<[], boolean>().on('feature:time-clock'),
};
