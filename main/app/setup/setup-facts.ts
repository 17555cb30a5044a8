import type { PlanAccount } from '@tesselwick/ai-gateway/lib/accounts.ts'
import { OUR_PROVIDER_CONFIG } from '@tesselwick/ai-gateway/lib/our-models.ts'
import type { SetupFacts } from '@tesselwick/shared/setup.ts'
import { workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { captureFor } from '../../base/capture-exception.ts'
import { publisher } from '../../base/publisher.ts'
import { hasWorkspaceConfig } from '../../base/workspace-config.ts'
import { hasToken } from '../../platform/session/session-store.ts'
import { checkChatGPT, checkClaude, checkGrok, onConnectCheck } from '../../providers/accounts/account-checks.ts'
import { claudeAccountStatusKnown } from '../../providers/claude/account/status.ts'
import { getAllAIProviderConfigs } from '../../providers/configurations/configurations.ts'
import { platformApiBaseUrl } from '../launch/platform-api.ts'
import { getUserDataDir } from '../launch/user-data-folder.ts'
import { settledWithin } from '../windows/settled-within.ts'
import { hasPendingMove } from '../workspaces/opening/move.ts'
import { getWorkspaceRun, workspaceInAppData, type WorkspaceRun } from '../workspaces/run.ts'
import { createSetupAccountAnswers, type CheckAccount } from './account-answers.ts'
import { hasChatOfTestBuild, workspaceHasChats } from './test-builds.ts'

/** How long whoever waits for the slow facts does so. */
const SETTLE_DEADLINE_MS = 3000
const CHECK_LIMIT_MS = 90_000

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

/** What the system says of the app's notifications. `read` is asked once setup is up. */
let permission = { read: async (): Promise<string> => 'unsupported', now: 'unsupported' }
export const readNotificationPermissionWith = (read: () => Promise<string>): void => {
  permission = { read, now: permission.now }
}

/** What setup is decided on, as it is now. `isBrief` leaves out what takes a look at chats: nobody draws setup. */
export function readSetupFacts({ isBrief }: { isBrief: boolean }): SetupFacts {
  const run = getWorkspaceRun()
  // Connections and sign-ins are the workspace's, and can be read once it has started.
  const configs = hasWorkspaceConfig() ? getAllAIProviderConfigs() : []
  return {
    hasTesselwickAccount: hasToken(),
    hasOwnAI: answers.hasUsableAI(configs.filter(({ type }) => type !== OUR_PROVIDER_CONFIG.type)),
    hasUsableAI: answers.hasUsableAI(configs),
    hasPlatform: platformApiBaseUrl() !== '',
    notificationsAskable: permission.now === 'not-asked' || permission.now === 'provisional',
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

const checkAccounts = () => answers.checkAll(hasWorkspaceConfig() ? getAllAIProviderConfigs() : [])

/** Keeps the facts as new as what they are made of. `onChange` hears that they are to be read again. */
export function startSetupFacts({ onChange }: { onChange: () => void }): {
  /** Reads what takes long, once for the process. Settles when it is known, or has taken too long. */
  settle: () => Promise<void>
} {
  refresh = onChange
  const topics = [
    'chatgpt-account.updated',
    'claude-account.updated',
    'grok-account.updated',
    'provider-config.updated',
    'session.apiBearerToken.updated',
  ] as const
  for (const topic of topics) publisher.subscribe(topic, onChange)
  onConnectCheck((provider, outcome, accountId) =>
    answers.noteCheck({ configs: getAllAIProviderConfigs(), outcome, provider, ...(accountId !== undefined && { accountId }) }),
  )

  let settling: Promise<void> | undefined
  async function settleNow() {
    const capture = captureFor('setup')
    checkAccounts().catch(capture)
    // An account that was first asked while offline is asked again.
    publisher.subscribe('network.status.updated', () => void checkAccounts().catch(capture))
    const readPermission = async () => {
      permission.now = await permission.read()
    }
    const slow = [claudeAccountStatusKnown, readPermission].map((read) => read().catch(capture).finally(onChange))
    await settledWithin(SETTLE_DEADLINE_MS, Promise.all(slow))
  }
  return { settle: () => (settling ??= settleNow()) }
}
