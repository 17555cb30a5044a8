import { z } from 'zod'

/** A sign-in that Claude Code has started and is waiting for. */
export type ClaudeCodeSignIn = {
  /** The page that returns to Claude Code by itself. */
  url: string
  /** The page for another device, which shows a code. */
  linkForAnotherDevice: string
  /** Resolves once the sign-in is complete; rejects if it can't be completed any more. */
  completion: Promise<void>
  /** Throws an `UnusableCodeError` if the code doesn't belong to this sign-in. */
  submitCode: (pasted: string) => Promise<void>
  cancel: () => void
}

const AddressSchema = z.url({ protocol: /^https?$/ })
const LinksSchema = z.object({ manualUrl: AddressSchema, automaticUrl: AddressSchema })

const LINK_LIMIT_MS = 45_000

/** The states of all links since the app started, to recognize a code that belongs to an earlier one. */
const issuedStates = new Set<string>()

const running = new Set<Promise<void>>()

/** Settles once no canceled sign-in can store anything any more. */
export const signInsEnded = () => Promise.all(running)

/**
 * Has Claude Code start a sign-in to a Claude plan. Claude Code receives the browser's answer itself and stores the result in `configDir`.
 */
export async function startClaudeCodeSignIn(configDir: string, executablePath: string, waitsMs: number): Promise<ClaudeCodeSignIn> {
  // Loaded on demand, since it imports the code that drives the program, which the app's start doesn't need.
  const { openShortSession } = await import('./short-session.ts')
  const session = openShortSession('sign-in', { configDir, executablePath }, waitsMs)
  running.add(session.exited)
  void session.exited.then(() => running.delete(session.exited))
  const limit = setTimeout(() => session.close(), LINK_LIMIT_MS).unref()
  try {
    const { automaticUrl, manualUrl } = LinksSchema.parse(await session.control('claudeAuthenticate', true))
    let isComplete = false
    const completion = session
      .control('claudeOAuthWaitForCompletion')
      .then(() => void (isComplete = true))
      .finally(() => session.close())
    // If the sign-in is canceled, nobody awaits this promise.
    completion.catch(() => {})
    const state = new URL(manualUrl).searchParams.get('state') ?? ''
    const earlierStates = new Set(issuedStates)
    if (state) issuedStates.add(state)
    return {
      url: automaticUrl,
      linkForAnotherDevice: manualUrl,
      completion,
      cancel: () => session.close(),
      async submitCode(pasted) {
        const { code, state: pastedState } = splitPastedCode(pasted, state, earlierStates)
        await session.control('claudeOAuthCallback', code, pastedState).catch((error: unknown) => {
          if (!isComplete) throw error
        })
      },
    }
  } catch (error) {
    session.close()
    throw error
  } finally {
    clearTimeout(limit)
  }
}

/** Why a pasted code isn't even tried, worded for the person. */
export class UnusableCodeError extends Error {
  override name = 'UnusableCodeError'
}

/** Claude's page shows the code and the sign-in's state as one text, separated by "#". */
export function splitPastedCode(pasted: string, state: string, earlierStates: ReadonlySet<string>): { code: string; state: string } {
  const [code, pastedState = state] = pasted.trim().split('#')
  if (!code) throw new UnusableCodeError("That doesn't look like a sign-in code.")
  if (!pastedState) throw new UnusableCodeError('That code is missing the part after the #.')
  if (pastedState !== state && earlierStates.has(pastedState)) {
    throw new UnusableCodeError('That code is from an earlier sign-in link. Copy the sign-in link again, then paste the code it gives you.')
  }
  return { code, state: pastedState }
}
