import { mkdir } from 'node:fs/promises'
import type { ClaudeSignIn } from '@tesselwick/ai-gateway/lib/accounts.ts'
import { waitFor } from 'xstate'
import { logger } from '../../../base/logger.ts'
import { openInBrowser, SignInError } from '../../../platform/sign-in/browser-way.ts'
import { accountDir, installedCopy } from './installed-copy.ts'
import { newAttempt, SIGN_IN_TIMEOUT_MS, signInActor } from './sign-in-actor.ts'
import { startClaudeCodeSignIn, UnusableCodeError } from './sign-in-link.ts'
import { claudeAccountStatus, refreshClaudeAccountStatus, runInstall } from './status.ts'

/** How long a person whose code was refused waits for the next link. */
const REPLACE_WAIT_MS = 20_000

/** Signs in to the Claude account that the person uses in their browser. Returns once the sign-in has ended, whatever the result. */
export async function signInToClaude(signal?: AbortSignal): Promise<ClaudeSignIn> {
  const isOver = newAttempt()
  const giveUp = () => {
    if (!isOver()) newAttempt()
  }
  signal?.addEventListener('abort', giveUp, { once: true })
  if (signal?.aborted) giveUp()
  try {
    const before = await refreshClaudeAccountStatus({ force: true })
    if (before.kind === 'signed-in' || isOver()) return { status: before }
    const { error } = await openClaudeSignIn(isOver)
    const status = claudeAccountStatus()
    if (error) return { error, status }
    if (status.kind === 'not-installed') return { error: installFailure(status.install), status }
    await waitFor(signInActor, (snapshot) => isOver() || snapshot.matches('idle'))
  } finally {
    signal?.removeEventListener('abort', giveUp)
  }
  return { status: await refreshClaudeAccountStatus({ force: true }) }
}

const installFailure = (install: ReturnType<typeof claudeAccountStatus>['install']) =>
  install?.state === 'failed' ? `Claude Code didn't install: ${install.failed}` : "Claude Code didn't install."

/**
 * Starts a sign-in in the person's browser and cancels any earlier one. If no error is returned, the sign-in is waiting, the program
 * couldn't be installed, or it was already signed in.
 */
async function openClaudeSignIn(isOver = newAttempt()): Promise<{ error?: string }> {
  let status = await refreshClaudeAccountStatus()
  // A damaged copy, for example after a power failure, has never answered. Nothing else would replace it.
  if (status.kind === 'unknown' || (status.kind === 'not-installed' && status.canInstall)) {
    await runInstall()
    status = claudeAccountStatus()
  }
  if (status.kind === 'not-installed') return status.canInstall ? {} : { error: "Claude Code isn't available for this computer." }
  // A sign-in remains valid when the copy that made it is replaced.
  if (isOver() || status.kind === 'signed-in') return {}
  try {
    const executablePath = await installedCopy()
    if (!executablePath) throw new Error('Claude Code is gone')
    const configDir = accountDir()
    await mkdir(configDir, { recursive: true, mode: 0o700 })
    const signIn = await startClaudeCodeSignIn(configDir, executablePath, SIGN_IN_TIMEOUT_MS)
    if (isOver()) {
      signIn.cancel()
      return {}
    }
    signInActor.send({ type: 'started', executablePath, signIn })
    await openInBrowser(signIn.url)
    return {}
  } catch (error) {
    if (isOver()) return {}
    cancelClaudeSignIn()
    logger.error("Couldn't start Claude sign-in", error)
    // For example, which program to install to open the browser.
    if (error instanceof SignInError) return { error: error.message }
    return { error: "Claude Code couldn't start its sign-in. Try again, or restart Tesselwick if it keeps happening." }
  }
}

export const cancelClaudeSignIn = () => void newAttempt()

/** Passes on the code that Claude's page shows on another device. It goes only to Claude Code and is neither logged nor stored. */
export async function submitClaudeSignInCode(pasted: string): Promise<{ error?: string }> {
  const { context, value } = signInActor.getSnapshot()
  const refused = context.begun?.signIn
  if (value !== 'waiting' || !refused) return { error: 'No sign-in is waiting. Press Continue with Claude again.' }
  signInActor.send({ type: 'codePasted' })
  try {
    await refused.submitCode(pasted)
    return {}
  } catch (error) {
    if (error instanceof UnusableCodeError) {
      signInActor.send({ type: 'codeUnusable' })
      return { error: error.message }
    }
    if (signInActor.getSnapshot().context.begun?.signIn === refused) signInActor.send({ type: 'codeRefused' })
    await waitFor(signInActor, (now) => !now.matches('replacing') && now.context.begun?.signIn !== refused, {
      timeout: REPLACE_WAIT_MS,
    }).catch(() => {
      // The message is the same whether the new link comes later or not at all.
    })
    return { error: "Claude didn't accept that code. Copy the sign-in link again for a new one, then paste the code it gives you." }
  }
}
