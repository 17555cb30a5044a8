import { captureFor } from '../../base/capture-exception.ts'
import type { LeavingStep } from '../../room.ts'
import { registerClaudeAccountReads } from '../accounts/claude-checks.ts'
import { registerClientMaker } from '../clients/client-maker.ts'
import { registerAccountConfigurations } from '../configurations/account-configurations.ts'
import { registerModelList, type ModelListReader } from '../model-lists/list-readers.ts'
import { installedCopy, isCurrent, removeOlderCopies } from './account/installed-copy.ts'
import {
  claudeAccountProviderConfigs,
  claudeAccountStatus,
  claudeAccountUsage,
  refreshClaudeAccountStatus,
  runInstall,
} from './account/status.ts'
import { createClaudeAccountLanguageModel, endClaudeSessions } from './model/language-model.ts'

/** Has the Claude account join the connections, their clients and their model lists. */
export function joinClaudeAccount() {
  registerAccountConfigurations('claude-account', claudeAccountProviderConfigs)
  registerClientMaker('claude-account', ({ configDir, executablePath = '', id }) =>
    createClaudeAccountLanguageModel({ configDir, executablePath, providerConfigId: id }),
  )
  registerModelList('claude-account', readModelList)
  registerClaudeAccountReads({
    refreshClaudeAccountStatus: () => refreshClaudeAccountStatus({ force: true }),
    claudeAccountUsage,
  })
}

/** How long a list is good: each takes a process, and every window asks for one. */
const LIST_LIFETIME_MS = 60_000
let latest: { of: string; readAt: number; list: ReturnType<ModelListReader> } | undefined

const readModelList: ModelListReader = (config) => {
  const status = claudeAccountStatus()
  // Another plan has other models.
  const of = JSON.stringify([config, status.kind === 'signed-in' && [status.email, status.plan]])
  if (latest?.of === of && performance.now() - latest.readAt < LIST_LIFETIME_MS) return latest.list
  const list = import('./account/plan-models.ts').then(({ fetchClaudeAccountModels }) => fetchClaudeAccountModels(config))
  const own = (latest = { of, readAt: performance.now(), list })
  const forget = () => void (latest === own && (latest = undefined))
  list.then(({ ok }) => ok || forget(), forget)
  return list
}

/** Reads the account's status as the workspace opens, and replaces a copy of Claude Code that the app has outgrown. */
export function followClaudeAccount(): () => void {
  void (async () => {
    const { kind } = await refreshClaudeAccountStatus()
    const copy = await installedCopy()
    if (kind === 'signed-in' && copy && !isCurrent(copy)) await runInstall()
    await removeOlderCopies()
  })().catch(captureFor('ai-gateway'))
  return () => {}
}

/** Processes that are ended first write the last of their conversations. */
export const leaveClaudeAccount: LeavingStep = {
  name: 'Claude Code',
  withinMs: 4000,
  run: endClaudeSessions,
}
