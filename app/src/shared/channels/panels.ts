// The panels of the open business: tasks, mail, apps, spending, triggers, goals, skills, flows.
import { asks } from './row.ts';

export const requests = {
  listTasks: asks<[agentId: string]>().on('tasks:list'),
  upcomingTasks: asks().on('tasks:upcoming'),
  failedTasks: asks().on('tasks:failed'),
  taskDetail: asks<[agentId: string, taskId: string]>().on('tasks:detail'),
  reactivateTask: asks<[taskId: string, body?: object]>().on('tasks:reactivate'),
  taskAction:
    asks<[agentId: string, taskId: string, action: 'pause' | 'resume' | 'run-now' | 'stop']>().on(
      'tasks:action',
    ),
  listScreens: asks().on('screens:list'),

  listMailbox:
    asks<
      [
        agentId?: string,
        opts?: { folder?: 'all' | 'inbox' | 'sent' | 'unread' | 'archived'; search?: string },
      ]
    >().on('mailbox:list'),
  updateMail: asks<[id: string, change: { is_read?: true; is_archived?: true }]>().on('mailbox:update'),
  sendMail: asks<[agentId: string, mail: { to: string; subject: string; body: string }]>().on('mailbox:send'),

  listApps: asks<[], unknown[]>().on('apps:list'),
  appThumbnail: asks<
    [appId: string],
    { status: 'ok'; data_url: string } | { status: 'refused' | 'unavailable' }
  >().on('apps:thumbnail'),

  spendLog: asks<[period?: string, hideHeartbeat?: boolean]>().on('agents:spend-log'),
  credits: asks().on('agents:credits'),
  budgets: asks().on('budgets:get'),
  budgetSet:
    asks<[scope: 'agent' | 'business', id: string, monthlyCredits: number, warnPct?: number]>().on(
      'budgets:set',
    ),

  listTriggers: asks<[agentId: string]>().on('triggers:list'),
  createTrigger: asks<[agentId: string, payload: object]>().on('triggers:create'),
  deleteTrigger: asks<[agentId: string, triggerId: string]>().on('triggers:delete'),
  runTrigger: asks<[agentId: string, triggerId: string]>().on('triggers:run'),

  listOrgGoals: asks().on('goals:org-list'),
  createOrgGoal: asks<[payload: object]>().on('goals:org-create'),
  updateOrgGoal: asks<[goalId: string, patch: object]>().on('goals:org-update'),
  listAgentGoals: asks<[agentId: string]>().on('goals:list'),
  createAgentGoal: asks<[agentId: string, payload: object]>().on('goals:create'),
  updateAgentGoal: asks<[agentId: string, goalId: string, patch: object]>().on('goals:update'),
  deleteAgentGoal: asks<[agentId: string, goalId: string]>().on('goals:delete'),
  runAgentGoal: asks<[agentId: string, goalId: string]>().on('goals:run'),

  listSkills: asks().on('skills:list'),
  createSkill: asks<[payload: object]>().on('skills:create'),
  updateSkill: asks<[skillId: string, payload: object]>().on('skills:update'),
  deleteSkill: asks<[skillId: string]>().on('skills:delete'),
  setSkillGrants: asks<[skillId: string, agentIds?: string[]]>().on('skills:grants'),
  runSkill: asks<[skillId: string, agentId: string, args?: object]>().on('skills:run'),

  listFlows: asks().on('flows:list'),
  createFlow: asks<[agentId: string, payload: object]>().on('flows:create'),
  updateFlow: asks<[flowId: string, patch: object]>().on('flows:update'),
  addFlowStep: asks<[flowId: string, step: object]>().on('flows:add-step'),
  deleteFlowStep: asks<[flowId: string, stepId: string]>().on('flows:delete-step'),
  reorderFlowSteps: asks<[flowId: string, stepIds?: string[]]>().on('flows:reorder'),

  waRoutedMap: asks().on('wa:routed-map'),
  waLinkOwner: asks<[agentId: string, conversationId?: string]>().on('wa:link-owner'),
  waVerifyStart: asks<[phone: string]>().on('wa:verify-start'),
  waVerifyCheck: asks<[phone: string, code: string]>().on('wa:verify-check'),
  waVerifyStatus: asks().on('wa:verify-status'),

  timeClockEnabled: asks<[], boolean>().on('feature:time-clock'),
};
