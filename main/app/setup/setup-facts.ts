import type { PlanAccount } from '@tesselwick/ai-gateway/lib/accounts.ts'
import { OUR_PROVIDER_CONFIG } from '@tesselwick/ai-gateway/lib/our-models.ts'
import { settledWithin } from '@tesselwick/shared/bounded-waits.ts'
import type { SetupFacts } from '@tesselwick/shared/setup.ts'
import { workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { captureFor } from '../../base/capture-exception.ts'
import { publisher } from '../../base/publisher.ts'
import { hasWorkspaceConfig } from '../../base/workspace-config.ts'
import { hasToken } from '../../platform/session/session-store.ts'
import { checkChatGPT, checkClaude, checkGrok, type NoteCheck } from '../../providers/accounts/account-checks.ts'
import { claudeAccountStatusKnown } from '../../providers/claude/account/status.ts'
import { getAllAIProviderConfigs } from '../../providers/configurations/configurations.ts'
import { platformApiBaseUrl } from '../launch/platform-api.ts'
import { getUserDataDir } from '../launch/user-data-folder.ts'
import { notificationStatus, type NotificationStatus } from '../notifications/permission.ts'
import { hasPendingMove } from '../workspaces/opening/move.ts'
import { getWorkspaceRun, workspaceInAppData, type WorkspaceRun } from '../workspaces/run.ts'
import { createSetupAccountAnswers, type CheckAccount } from './account-answers.ts'
import { hasChatOfTestBuild, workspaceHasChats } from './test-builds.ts'

/** The longest that callers wait for facts that take long to read. */
const SETTLE_DEADLINE_MS = 3000
const CHECK_LIMIT_MS = 90_000

/** Topics after which the facts are read again. */
const TOPICS = [
  'chatgpt-account.updated',
  'claude-account.updated',
  'grok-account.updated',
  'provider-config.updated',
  'session.apiBearerToken.updated',
] as const

const check: CheckAccount = async (provider, accountId) => {
  const signal = AbortSignal.timeout(CHECK_LIMIT_MS)
  const checks: Record<PlanAccount, () => ReturnType<CheckAccount>> = {
    chatgpt: () => checkChatGPT(accountId, signal),
    claude: () => checkClaude(signal),
    grok: () => checkGrok(accountId, signal),
  }
  return checks[provider]()
}

let refresh = () => {}
const answers = createSetupAccountAnswers({ check, onChange: () => refresh() })

/** Also uses the results of sign-ins. */
export const noteSignInCheck: NoteCheck = (provider, outcome, accountId) =>
  answers.noteCheck({ configs: getAllAIProviderConfigs(), outcome, provider, ...(accountId !== undefined && { accountId }) })

/** The system's answer about notifications when setup began. */
let notificationPermission: NotificationStatus = 'unsupported'

/**
 * Returns the current facts on which setup's steps depend. `isBrief` skips those that require reading chats, for when setup isn't shown.
 */
export function readSetupFacts({ isBrief }: { isBrief: boolean }): SetupFacts {
  const run = getWorkspaceRun()
  // Connections and sign-ins belong to the workspace, so they can only be read once it has started.
  const configs = hasWorkspaceConfig() ? getAllAIProviderConfigs() : []
  return {
    hasTesselwickAccount: hasToken(),
    hasOwnAI: answers.hasUsableAI(configs.filter(({ type }) => type !== OUR_PROVIDER_CONFIG.type)),
    hasUsableAI: answers.hasUsableAI(configs),
    hasPlatform: platformApiBaseUrl() !== '',
    notificationsAskable: notificationPermission === 'not-asked' || notificationPermission === 'provisional',
    ...workspaceFacts(run, isBrief),
  }
}

type WorkspaceFacts = Pick<SetupFacts, 'hasWorkspace' | 'folderSettled' | 'hasChats' | 'lostFolder' | 'testedBefore'>

function workspaceFacts(run: WorkspaceRun, isBrief: boolean): WorkspaceFacts {
  if (run.kind === 'unplaced') {
    return { hasWorkspace: false, folderSettled: false, hasChats: false, lostFolder: run.lost ?? null, testedBefore: false }
  }
  const { id, path, pinned } = run.workspace
  const { chatsDir } = workspaceLayout(path)
  return {
    hasWorkspace: true,
    folderSettled: pinned || !workspaceInAppData() || hasPendingMove(id, getUserDataDir()),
    hasChats: !isBrief && workspaceHasChats(chatsDir),
    lostFolder: null,
    testedBefore: !isBrief && hasChatOfTestBuild(chatsDir),
  }
}

/** Keeps the facts up to date. `onChange` is called when they should be read again. */
export function startSetupFacts({ onChange }: { onChange: () => void }): {
  /** Reads the slow facts. Settles when they are known or the time is up. */
  settle: () => Promise<void>
  stop: () => void
} {
  refresh = onChange
  const stops = TOPICS.map((topic) => publisher.subscribe(topic, onChange))

  let settling: Promise<void> | undefined
  async function settleNow() {
    const capture = captureFor('setup')
    const checkAccounts = () => void answers.checkAll(getAllAIProviderConfigs()).catch(capture)
    checkAccounts()
    // Check accounts again that were first checked while offline.
    stops.push(publisher.subscribe('network.status.updated', checkAccounts))
    const readPermission = async () => {
      notificationPermission = await notificationStatus()
    }
    const slow = [claudeAccountStatusKnown, readPermission].map((read) => read().catch(capture).finally(onChange))
    await settledWithin(Promise.all(slow), SETTLE_DEADLINE_MS)
  }
  return {
    settle: () => (settling ??= settleNow()),
    stop: () => stops.splice(0).forEach((end) => end()),
  }
}
