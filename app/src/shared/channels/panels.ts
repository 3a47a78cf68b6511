// The messages of the open business's panels: tasks, mail, apps, spending, triggers, goals, skills, flows.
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
  listTasks: asks<[agentId: string], Tasks>().inBusiness('tasks:list'),
  upcomingTasks: asks<[], Tasks>().inBusiness('tasks:upcoming'),
  failedTasks: asks<[], Tasks>().inBusiness('tasks:failed'),
  taskDetail: asks<[agentId: string, taskId: string], AgentTask>().inBusiness('tasks:detail'),
  reactivateTask: asks<[taskId: string, body?: TaskRepair], Reactivation>().inBusiness('tasks:reactivate'),
  taskAction:
    asks<[agentId: string, taskId: string, action: 'pause' | 'resume' | 'run-now' | 'stop']>().inBusiness(
      'tasks:action',
    ),
  listScreens: asks<[], { screens?: AgentScreen[] }>().inBusiness('screens:list'),

  listMailbox: asks<
    [agentId?: string, opts?: { folder?: MailFolder; search?: string }],
    MailboxListing
  >().inBusiness('mailbox:list'),
  updateMail:
    asks<[id: string, change: { is_read?: true; is_archived?: true }]>().inBusiness('mailbox:update'),
  sendMail:
    asks<[agentId: string, mail: { to: string; subject: string; body: string }]>().inBusiness('mailbox:send'),

  listApps: asks<[], AppRecord[]>().inBusiness('apps:list'),
  appThumbnail: asks<[appId: string], AppThumbnail>().inBusiness('apps:thumbnail'),

  spendLog: asks<[period?: string, hideHeartbeat?: boolean], SpendLog>().inBusiness('agents:spend-log'),
  credits: asks<[], Credits>().inBusiness('agents:credits'),
  budgets: asks<[], Budgets>().inBusiness('budgets:get'),
  budgetSet:
    asks<[scope: BudgetScope, id: string, monthlyCredits: number, warnPct?: number]>().inBusiness(
      'budgets:set',
    ),

  listTriggers: asks<[agentId: string], { triggers?: Trigger[] }>().inBusiness('triggers:list'),
  createTrigger: asks<[agentId: string, payload: Written<Trigger>]>().inBusiness('triggers:create'),
  deleteTrigger: asks<[agentId: string, triggerId: string]>().inBusiness('triggers:delete'),
  runTrigger: asks<[agentId: string, triggerId: string]>().inBusiness('triggers:run'),

  listOrgGoals: asks<[], Goals>().inBusiness('goals:org-list'),
  createOrgGoal: asks<[payload: Written<Goal>]>().inBusiness('goals:org-create'),
  updateOrgGoal: asks<[goalId: string, patch: Written<Goal>]>().inBusiness('goals:org-update'),
  listAgentGoals: asks<[agentId: string], Goals>().inBusiness('goals:list'),
  createAgentGoal: asks<[agentId: string, payload: Written<Goal>]>().inBusiness('goals:create'),
  updateAgentGoal: asks<[agentId: string, goalId: string, patch: Written<Goal>]>().inBusiness('goals:update'),
  deleteAgentGoal: asks<[agentId: string, goalId: string]>().inBusiness('goals:delete'),
  runAgentGoal: asks<[agentId: string, goalId: string]>().inBusiness('goals:run'),

  listSkills: asks<[], SkillList>().inBusiness('skills:list'),
  createSkill: asks<[payload: Written<Skill>]>().inBusiness('skills:create'),
  updateSkill: asks<[skillId: string, payload: Written<Skill>]>().inBusiness('skills:update'),
  deleteSkill: asks<[skillId: string]>().inBusiness('skills:delete'),
  setSkillGrants: asks<[skillId: string, agentIds?: string[]]>().inBusiness('skills:grants'),
  runSkill:
    asks<[skillId: string, agentId: string, args?: Record<string, string>]>().inBusiness('skills:run'),

  listFlows: asks<[], { flows?: Flow[] }>().inBusiness('flows:list'),
  createFlow: asks<[agentId: string, payload: NewFlow]>().inBusiness('flows:create'),
  updateFlow: asks<[flowId: string, patch: Written<Flow>]>().inBusiness('flows:update'),
  addFlowStep: asks<[flowId: string, step: Written<FlowStep>]>().inBusiness('flows:add-step'),
  deleteFlowStep: asks<[flowId: string, stepId: string]>().inBusiness('flows:delete-step'),
  reorderFlowSteps: asks<[flowId: string, stepIds?: string[]]>().inBusiness('flows:reorder'),

  waRoutedMap: asks<[], WhatsAppRouting>().inBusiness('wa:routed-map'),
  waLinkOwner: asks<[agentId: string, conversationId?: string], WhatsAppLink>().inBusiness('wa:link-owner'),
  waVerifyStart: asks<[phone: string]>().inBusiness('wa:verify-start'),
  waVerifyCheck: asks<[phone: string, code: string]>().inBusiness('wa:verify-check'),
  waVerifyStatus: asks<[], { verified?: boolean } | null>().inBusiness('wa:verify-status'),

  timeClockEnabled: asks<[], boolean>().inBusiness('feature:time-clock'),
};
