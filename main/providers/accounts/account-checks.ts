import type { ClaudeAccountStatus, ConnectOutcome, ConnectResult, PlanAccount } from '@tesselwick/ai-gateway/lib/accounts.ts'
import { joint } from '@tesselwick/shared/joint.ts'
import { untilAborted } from '@tesselwick/shared/bounded-waits.ts'
import { messageOf } from '@tesselwick/shared/message-of.ts'
import { captureFor } from '../../base/capture-exception.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import type { ClaudeUsageWindow } from '../claude/account/plan-usage.ts'
import { CLAUDE_ACCOUNT_ID, claudeAccountUsage, refreshClaudeAccountStatus } from '../claude/account/status.ts'
import { getAIProviderConfigs } from '../configurations/configurations.ts'
import {
  chatGPTAccountDefaultModel,
  hasWorkingDefault,
  setChatGPTAccountDefaultModel,
  setClaudeAccountDefaultModel,
  setGrokAccountDefaultModel,
  type Choose,
} from '../default-model.ts'
import { fetchModelResultsForProviders } from '../fetch-model.ts'
import { diskModelCache } from '../model-lists/model-cache.ts'
import { checkAccountWithRequest, type AccountCheck } from './account-check.ts'
import { chatGPTAccountPlan, chatGPTAccountsStatus, firstChatGPTAccount, refreshExpiredTokens } from './chatgpt/accounts.ts'
import { wasAlreadyKnown } from './known-accounts.ts'
import { firstGrokAccount, grokAccountsStatus, refreshExpiredGrokTokens } from './grok/accounts.ts'

// Finds out whether the app can use a model on the person's own account right now, with as few requests to the provider as possible.

const running = new Map<PlanAccount, AbortController>()

/** Runs a check and aborts any earlier one of the same provider. */
async function whileRunning<Value>(
  provider: PlanAccount,
  signal: AbortSignal | undefined,
  run: (signal: AbortSignal) => Promise<Value>,
): Promise<Value> {
  running.get(provider)?.abort()
  const own = new AbortController()
  running.set(provider, own)
  try {
    return await run(signal ? AbortSignal.any([own.signal, signal]) : own.signal)
  } finally {
    if (running.get(provider) === own) running.delete(provider)
  }
}

const withPlan = (outcome: ConnectOutcome, plan: string | undefined): ConnectOutcome =>
  plan !== undefined && (outcome.kind === 'ready' || outcome.kind === 'no-plan') ? { ...outcome, plan } : outcome

export async function checkChatGPT(accountId: string | undefined, signal: AbortSignal): Promise<ConnectOutcome> {
  const id = accountId ?? firstChatGPTAccount()?.id
  if (id === undefined) return { kind: 'signed-out' }
  await untilAborted(refreshExpiredTokens(id), signal)
  const state = chatGPTAccountsStatus().find((account) => account.id === id)?.state
  if (state === undefined || state === 'signed-out') return { kind: 'signed-out' }
  if (state === 'plan-disabled') return { kind: 'declined' }
  return withPlan(await checkWithModel(id, signal, chatGPTAccountDefaultModel), chatGPTAccountPlan(id))
}

export async function checkGrok(accountId: string | undefined, signal: AbortSignal): Promise<ConnectOutcome> {
  const id = accountId ?? firstGrokAccount()?.id
  if (id === undefined) return { kind: 'signed-out' }
  await untilAborted(refreshExpiredGrokTokens(id), signal)
  const account = grokAccountsStatus().find((each) => each.id === id)
  if (!account || account.state === 'signed-out') return { kind: 'signed-out' }
  if (account.state === 'no-subscription') return { kind: 'no-plan' }
  return withPlan(await checkWithModel(id, signal, taggedOrFirst), account.plan)
}

/** The functions with which a check reads the Claude account. */
type ClaudeReads = { status: () => Promise<ClaudeAccountStatus>; usage: () => Promise<readonly ClaudeUsageWindow[]> }
const claudeReads: ClaudeReads = { status: () => refreshClaudeAccountStatus({ force: true }), usage: claudeAccountUsage }

export async function checkClaude(signal: AbortSignal, reads = claudeReads): Promise<ConnectOutcome> {
  const status = await untilAborted(reads.status(), signal)
  if (status.kind === 'not-installed' || status.kind === 'signed-out') return { kind: 'signed-out' }
  if (status.kind === 'not-a-plan') return { kind: 'no-plan' }
  const windows = await untilAborted(reads.usage(), signal).catch((): ClaudeUsageWindow[] => {
    signal.throwIfAborted()
    return []
  })
  const spent = windows.filter(({ family, used }) => family === undefined && used >= 100)
  if (spent.length) {
    const resetsAt = spent
      .flatMap((window) => window.resetsAt ?? [])
      .toSorted()
      .at(-1)
    return { kind: 'out-of-usage', ...(resetsAt !== undefined && { resetsAt }) }
  }
  const config = getAIProviderConfigs().find(({ type }) => type === 'claude-account')
  if (!config) return { kind: 'signed-out' }
  return withPlan(await checkWithModel(config.id, signal, unspentModel(windows)), 'plan' in status ? status.plan : undefined)
}

const taggedOrFirst: Choose = (models) => models.find(({ tags }) => tags.includes('default')) ?? models.at(0)

/** Chooses a Claude model that the plan still allows, if there is one. */
export function unspentModel(windows: readonly ClaudeUsageWindow[]): Choose {
  const spent = windows.flatMap(({ family, used }) => (family && used >= 100 ? family.toLowerCase() : []))
  return (models) =>
    taggedOrFirst(models.filter(({ name }) => !spent.some((family) => name.toLowerCase().includes(family)))) ?? taggedOrFirst(models)
}

/** Decides the matter with one short request to one of the connection's models. */
async function checkWithModel(configId: string, signal: AbortSignal, choose: Choose): Promise<ConnectOutcome> {
  const config = getAIProviderConfigs().find(({ id }) => id === configId)
  if (!config) return { kind: 'signed-out' }
  const context = { captureException: captureFor('ai-gateway'), modelCache: diskModelCache }
  const [list] = await untilAborted(fetchModelResultsForProviders([config], context), signal)
  if (!list?.ok) return { kind: 'failed', message: list?.error.message || "Couldn't read the account's models" }
  const model = choose(list.value)
  if (!model) return { kind: 'no-plan' }
  return fromAccountCheck(await checkAccountWithRequest({ modelURI: model.uri, signal, workspaceConfig: getWorkspaceConfig() }))
}

function fromAccountCheck(check: AccountCheck): ConnectOutcome {
  switch (check.state) {
    case 'ready':
      return withPlan({ kind: 'ready' }, check.plan)
    case 'not-eligible':
      return withPlan({ kind: 'no-plan' }, check.plan)
    case 'out-of-usage':
      return { kind: 'out-of-usage', ...(check.resetsAt !== undefined && { resetsAt: check.resetsAt }) }
    case 'signed-out':
      return { kind: 'signed-out' }
    case 'unknown':
      return { kind: 'failed', message: check.message }
  }
}

const FIRST_ACCOUNTS: Record<PlanAccount, () => { id: string } | undefined> = {
  chatgpt: firstChatGPTAccount,
  claude: () => ({ id: CLAUDE_ACCOUNT_ID }),
  grok: firstGrokAccount,
}

/**
 * Makes one of a new account's models the default and returns its name. Without an id, uses the provider's first account. If the person only
 * signed in again, their default stays as long as it works.
 */
async function chooseDefaultModel(provider: PlanAccount, accountId?: string): Promise<string | undefined> {
  const id = accountId ?? FIRST_ACCOUNTS[provider]()?.id
  if (id === undefined || (wasAlreadyKnown(provider, id) && (await hasWorkingDefault()))) return undefined
  if (provider === 'claude') return setClaudeAccountDefaultModel(unspentModel(await claudeAccountUsage().catch(() => [])))
  return provider === 'chatgpt' ? setChatGPTAccountDefaultModel({ accountId: id }) : setGrokAccountDefaultModel({ accountId: id })
}

const CHECKS: Record<PlanAccount, (accountId: string | undefined, signal: AbortSignal) => Promise<ConnectOutcome>> = {
  chatgpt: checkChatGPT,
  claude: (_, signal) => checkClaude(signal),
  grok: checkGrok,
}

/** Called with the result for an account that was just signed in to, which setup remembers. */
export type NoteCheck = (provider: PlanAccount, outcome: ConnectOutcome, accountId?: string) => void
export const noteConnectCheck = joint<NoteCheck>('noteConnectCheck', () => {})

/** The longest that a person waits to find out whether their plan can be used. */
const CONNECT_TIMEOUT_MS = 90_000

type Connecting = { provider: PlanAccount; accountId?: string | undefined; timeoutMs?: number }

/** Checks an account right after its sign-in. If it is new and works, new chats use one of its models. */
export async function connectAccount(
  { accountId, provider, timeoutMs = CONNECT_TIMEOUT_MS }: Connecting,
  signal?: AbortSignal,
): Promise<ConnectResult> {
  const limit = AbortSignal.timeout(timeoutMs)
  let given: AbortSignal | undefined
  try {
    const result = await whileRunning(provider, signal, async (unlimited): Promise<ConnectResult> => {
      given = unlimited
      const outcome = await CHECKS[provider](accountId, AbortSignal.any([unlimited, limit]))
      if (outcome.kind !== 'ready') return { outcome }
      // The account works even if the list of models for the default can't be read.
      const modelName = await untilAborted(chooseDefaultModel(provider, accountId), unlimited).catch(() => undefined)
      return { outcome, ...(modelName !== undefined && { modelName }) }
    })
    noteConnectCheck()(provider, result.outcome, accountId)
    return result
  } catch (error) {
    if (given?.aborted) return { outcome: { kind: 'canceled' } }
    if (limit.aborted) return { outcome: { kind: 'timed-out' } }
    captureFor('ai-gateway')(error)
    return { outcome: { kind: 'failed', message: messageOf(error) } }
  }
}
