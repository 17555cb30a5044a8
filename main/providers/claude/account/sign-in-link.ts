import { z } from 'zod'

/** A sign-in that Claude Code has begun and waits for. */
export type ClaudeCodeSignIn = {
  /** The page that returns to Claude Code by itself. */
  url: string
  /** The page for another device, which shows a code. */
  linkForAnotherDevice: string
  /** Settles once the sign-in is complete; rejects when it can't be any more. */
  completion: Promise<void>
  /** Throws an `UnusableCodeError` for a code that is none of this sign-in. */
  submitCode: (pasted: string) => Promise<void>
  cancel: () => void
}

const AddressSchema = z.url({ protocol: /^https?$/ })
const LinksSchema = z.object({ manualUrl: AddressSchema, automaticUrl: AddressSchema })

const LINK_LIMIT_MS = 45_000

/** The states of all links of this run: a code can come from an earlier one. */
const issuedStates = new Set<string>()

const running = new Set<Promise<void>>()

/** Settles once no sign-in that was given up can still keep anything. */
export const signInsEnded = () => Promise.all(running)

/** Has Claude Code begin a sign-in to a Claude plan. It receives the browser's answer itself, and keeps what comes of it in `configDir`. */
export async function startClaudeCodeSignIn(configDir: string, executablePath: string, waitsMs: number): Promise<ClaudeCodeSignIn> {
  // It pulls in what drives the program, which the app starts without.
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
    // Whoever gave the sign-in up does not wait for it.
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

/** Why a pasted code is not even tried, in words for the person. */
export class UnusableCodeError extends Error {
  override name = 'UnusableCodeError'
}

/** Claude's page shows the code and the sign-in's state as one text, with a "#" between them. */
export function splitPastedCode(pasted: string, state: string, earlierStates: ReadonlySet<string>): { code: string; state: string } {
  const [code, pastedState = state] = pasted.trim().split('#')
  if (!code) throw new UnusableCodeError("That doesn't look like a sign-in code.")
  if (!pastedState) throw new UnusableCodeError('That code is missing the part after the #.')
  if (pastedState !== state && earlierStates.has(pastedState)) {
    throw new UnusableCodeError('That code is from an earlier sign-in link. Copy the sign-in link again, then paste the code it gives you.')
  }
  return { code, state: pastedState }
}
