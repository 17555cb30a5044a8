import { existsSync } from 'node:fs'
import { readFile, rm } from 'node:fs/promises'
import path from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import type { ClaudeAccountStatus, UsageWindow } from '@tesselwick/ai-gateway/lib/accounts.ts'
import {
  AI_GATEWAY_API_KEY_NOT_NEEDED,
  AIProviderConfigIdSchema,
  type AIProviderConfig,
} from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { messageOf } from '@tesselwick/shared/message-of.ts'
import { sentenceOf } from '@tesselwick/shared/system-errors.ts'
import { isDiskFull } from '@tesselwick/workspace/lib/files/disk-refusal.ts'
import { replaceOwnFile } from '@tesselwick/workspace/lib/files/replace-file.ts'
import type { AtStake, EndingScope } from '../../../../src/shared/at-stake-words.ts'
import { logger } from '../../../base/logger.ts'
import { publisher } from '../../../base/publisher.ts'
import { isExpectedNetworkError } from '../../../base/expected-network-error.ts'
import { noteSignedOut } from '../../../platform/sign-in/signed-out.ts'
import { endClaudeSessions } from '../model/language-model.ts'
import { downloadRelease } from './install.ts'
import { accountDir, installedCopy } from './installed-copy.ts'
import { readSignIn, statusOutput, type SignInReading } from './read-sign-in.ts'
import { claudeCodeRelease } from './release.ts'
import { newAttempt, signInProgress } from './sign-in-actor.ts'
import { signInsEnded } from './sign-in-link.ts'

/** A status that isn't older than this is returned without asking again. */
const REFRESH_INTERVAL_MS = 30_000
const SIGN_OUT_LIMIT_MS = 15_000

/** The id of the account's connection. There is only one account. */
export const CLAUDE_ACCOUNT_ID = AIProviderConfigIdSchema.parse('claude-account')

type Reading = SignInReading | { kind: 'not-installed'; canInstall: boolean }

let reading: Reading | undefined
let readAt = -Infinity
let refreshing: Promise<ClaudeAccountStatus> | undefined
let install: ClaudeAccountStatus['install']
let installing: Promise<void> | undefined
/** How many sign-outs by the person are in progress. */
let signOuts = 0
let loggingOut: Promise<void> | undefined

/** The status as last read, including any step in progress. */
export function claudeAccountStatus(): ClaudeAccountStatus {
  return {
    ...(reading ? told(reading) : { kind: 'unknown' }),
    ...(install && { install }),
    ...signInProgress(),
  }
}

/** Removes the program's path, which windows don't need. */
function told(each: Reading): ClaudeAccountStatus {
  switch (each.kind) {
    case 'signed-in':
      return { kind: each.kind, ...(each.email && { email: each.email }), ...(each.plan && { plan: each.plan }) }
    case 'signed-out':
      return { kind: each.kind, ...(each.expired && { expired: true }) }
    case 'not-a-plan':
      return { kind: each.kind }
    case 'not-installed':
      return each
  }
}

/** The signed-in account as a connection. It contains no credential, which only Claude Code has. */
export function claudeAccountProviderConfigs(): AIProviderConfig[] {
  if (reading?.kind !== 'signed-in') return []
  const { executablePath } = reading
  return [
    {
      id: CLAUDE_ACCOUNT_ID,
      type: 'claude-account',
      apiKey: AI_GATEWAY_API_KEY_NOT_NEEDED,
      cacheIdentifier: CLAUDE_ACCOUNT_ID,
      configDir: accountDir(),
      executablePath,
    },
  ]
}

/** Settles once the status has been read for the first time. */
export async function claudeAccountStatusKnown(): Promise<void> {
  if (!reading) await refreshClaudeAccountStatus()
}

/** Asks the copy for its sign-in, unless that was just done. With `force`, always asks, after any question in progress. */
export async function refreshClaudeAccountStatus({ force = false } = {}): Promise<ClaudeAccountStatus> {
  if (refreshing && !force) return refreshing
  if (!force && performance.now() - readAt < REFRESH_INTERVAL_MS) return claudeAccountStatus()
  const before = refreshing
  const own = (async () => {
    await before
    await readStatus()
    return claudeAccountStatus()
  })()
  refreshing = own
  try {
    return await own
  } finally {
    if (refreshing === own) refreshing = undefined
  }
}

async function readStatus(): Promise<void> {
  // A status read before the sign-out is complete would be reported after it.
  await loggingOut
  const before = reading
  try {
    const executablePath = await installedCopy()
    const read: Reading = executablePath
      ? await readSignIn(executablePath)
      : { kind: 'not-installed', canInstall: claudeCodeRelease() !== undefined }
    reading = read.kind === 'not-installed' ? read : await withLossNoted(read, signOuts > 0)
  } catch (error) {
    logger.warn("Couldn't read Claude Code's status", error)
  }
  readAt = performance.now()
  if (isDeepStrictEqual(before, reading)) return
  publisher.publish('claude-account.updated', null)
  if (before?.kind === 'signed-in' || reading?.kind === 'signed-in') publisher.publish('provider-config.updated', null)
}

/**
 * Contains the account that this computer was last signed in to. The person's sign-out deletes it, so that a lost sign-in can be recognized
 * even after a restart.
 */
const signedInFile = () => path.join(accountDir(), 'tesselwick-signed-in')

/** Whether the person uses the account, as far as that is known without asking a copy. */
export const wasSignedIn = () => existsSync(signedInFile())

async function withLossNoted(read: SignInReading, isAsked: boolean): Promise<SignInReading> {
  const file = signedInFile()
  if (read.kind === 'signed-in' && existsSync(accountDir())) {
    // A full disk, for example, must not affect the account.
    const unwritten = (error: unknown) => logger.warn('The Claude sign-in could not be noted', error)
    await replaceOwnFile(file, read.email ?? '', { flush: false }).catch(unwritten)
  } else if (read.kind === 'not-a-plan' || isAsked) await rm(file, { force: true })
  const label = read.kind === 'signed-out' ? await readFile(file, 'utf8').catch(() => undefined) : undefined
  const isLost = lostClaudeSignIn({ isAsked, read, wasSignedIn: label !== undefined })
  noteSignedOut('claude-account', isLost ? [{ providerConfigId: CLAUDE_ACCOUNT_ID, ...(label && { label }) }] : [])
  return isLost && read.kind === 'signed-out' ? { ...read, expired: true } : read
}

/** Whether the account was signed out without the person asking. */
const lostClaudeSignIn = ({ isAsked, read, wasSignedIn }: { isAsked: boolean; read: SignInReading; wasSignedIn: boolean }) =>
  !isAsked && read.kind === 'signed-out' && (read.expired === true || wasSignedIn)

/** Installs the release that this build needs. The status shows progress and failure. */
export function runInstall(): Promise<void> {
  installing ??= installRelease().finally(() => (installing = undefined))
  return installing
}

/** Installs Claude Code again if the person uses the account and the copy has disappeared. A failed installation isn't repeated here. */
export async function installIfGone(): Promise<void> {
  if (reading?.kind === 'not-installed' && reading.canInstall && !install && wasSignedIn()) await runInstall()
}

/** Call if the copy couldn't be started. Returns the one to use now, after installing it again if it is gone. Throws if that fails. */
export async function restoreClaudeCode(): Promise<string> {
  await refreshClaudeAccountStatus({ force: true })
  const copy = await installedCopy()
  if (copy) return copy
  await runInstall()
  const restored = await installedCopy()
  if (restored) return restored
  const why = install?.state === 'failed' ? install.failed : 'There is no version for this computer.'
  const { programGone } = await import('../session/program-gone.ts')
  throw programGone(`Claude Code is gone from this computer and couldn’t be installed again. ${why}`)
}

/** The download and installation of Claude Code that is under way. */
export const claudeCodeInstall = ({ kind }: EndingScope): AtStake[] =>
  kind === 'app' && install?.state === 'downloading' ? [{ kind: 'install', name: 'Claude Code', fate: 'continues' }] : []

async function installRelease(): Promise<void> {
  const release = claudeCodeRelease()
  if (release) {
    tellInstall({ state: 'downloading', received: 0, total: 0 })
    try {
      await downloadRelease(release, (progress) => tellInstall({ state: 'downloading', ...progress }))
      tellInstall(undefined)
    } catch (error) {
      logger.error("Couldn't install Claude Code", error)
      tellInstall({ state: 'failed', failed: whyNotInstalled(error) })
    }
  }
  await refreshClaudeAccountStatus({ force: true })
}

function whyNotInstalled(error: unknown): string {
  if (isExpectedNetworkError(error)) return 'The download failed. Check your connection and try again.'
  if (isDiskFull(error)) return sentenceOf('full')
  return messageOf(error)
}

function tellInstall(state: typeof install) {
  install = state
  publisher.publish('claude-account.updated', null)
}

/** Signs out the app's own copy. The person's own Claude Code stays signed in. */
export async function signOutOfClaude(): Promise<ClaudeAccountStatus> {
  signOuts++
  loggingOut = logOut()
  try {
    await loggingOut
    return await refreshClaudeAccountStatus({ force: true })
  } finally {
    signOuts--
  }
}

async function logOut(): Promise<void> {
  // A sign-in in progress would bring the account back, and so would a process that renews its token.
  newAttempt()
  await Promise.all([signInsEnded(), endClaudeSessions()])
  try {
    const executablePath = await installedCopy()
    if (executablePath) await statusOutput(executablePath, ['auth', 'logout'], SIGN_OUT_LIMIT_MS)
  } catch (error) {
    logger.warn("Claude Code's sign-out failed", error)
  }
}

/** How much of the plan has been used. */
export async function claudeAccountUsage(): Promise<UsageWindow[]> {
  const [config] = claudeAccountProviderConfigs()
  if (!config?.configDir || !config.executablePath) return []
  const { fetchClaudeAccountUsage } = await import('./plan-usage.ts')
  return fetchClaudeAccountUsage(config.configDir, config.executablePath)
}
