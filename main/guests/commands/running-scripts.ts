import { withinTimeout } from '@tesselwick/shared/bounded-waits.ts'
import type { BrowserTargetId } from '../../../src/shared/browser/targets.ts'
import { CdpCommandTimeoutError } from './command-timeout.ts'

/** Shorter than the agents' browser program waits for an answer. */
const SCRIPT_WAIT_MS = 20_000
/** A working page answers a simple question well within this time. */
const EASY_ANSWER_MS = 2000
const MAX_RUNNING_SCRIPTS = 20
const ANSWER_KEPT_MS = 60_000

type RunningScript = { id: string; answer: Promise<unknown>; startedAt: number; targetId: BrowserTargetId }
/** Oldest first. */
const scripts = new Map<string, RunningScript>()

/** Keeps the result of a script that is still running in the page, for up to a minute after it has finished. */
export function keepRunningScript(answer: Promise<unknown>, startedAt: number, targetId: BrowserTargetId): RunningScript {
  const id = Math.random().toString(36).slice(2, 10).padEnd(8, '0')
  const script = { id, answer, startedAt, targetId }
  scripts.set(id, script)
  for (const oldest of scripts.keys()) if (scripts.size > MAX_RUNNING_SCRIPTS) scripts.delete(oldest)
  const forget = () => void setTimeout(() => scripts.delete(id), ANSWER_KEPT_MS).unref()
  answer.then(forget, forget)
  return script
}

/** How a running script is named to the agent. The agent sends these words in place of a script to get the result. */
const wordsOf = (id: string) => `[running script: ${id}]`
const NAMED = /\[running script: ([0-9a-z]{8})\]/
const LONGEST_ASK = 300
const runningScriptAskedFor = (expression: unknown): string | undefined =>
  typeof expression === 'string' && expression.length <= LONGEST_ASK ? NAMED.exec(expression)?.[1] : undefined

/** The running script whose result a `Runtime.evaluate` asks for. Null if the command contains a script of its own. */
export function keptScriptOf({ expression }: { expression?: unknown }, targetId: BrowserTargetId): RunningScript | null {
  const id = runningScriptAskedFor(expression)
  if (id === undefined) return null
  const script = scripts.get(id)
  if (script?.targetId === targetId) return script
  throw new Error(
    "That script's answer is no longer kept: it finished more than a minute ago, other scripts were left running after it, or it runs in another tab.",
  )
}

/** Must not contain "timeout" or "CDP command timed out": both are taken for a page that doesn't answer. */
const scriptStillRunningMessage = (id: string, seconds: number): string =>
  `The script was still running after ${seconds}s. The page is responsive, so the script is waiting on something that has not finished (a request, a timer, a promise). It keeps running in the page until it finishes or the page navigates. Its answer is kept for a minute after that: \`agent-browser eval "${wordsOf(id)}"\` waits for it. A script that works for so long had better save its results on the page's \`window\` as it goes, to be read with a later \`eval\`. ${wordsOf(id)}`

type Run = { params: object; targetId: BrowserTargetId; send: (method: string, params: object) => Promise<unknown>; waitMs?: number }

/** Runs a script in the page, or continues to wait for one that is already running. Distinguishes a slow script from a page that hangs. */
export async function runScript({ params, send, targetId, waitMs = SCRIPT_WAIT_MS }: Run): Promise<unknown> {
  const kept = keptScriptOf(params, targetId)
  const startedAt = kept?.startedAt ?? Date.now()
  const answer = kept?.answer ?? send('Runtime.evaluate', params)
  const there = () => true
  const isThere = (promise: Promise<unknown>, ms: number) => withinTimeout(promise.then(there, there), ms)
  if (await isThere(answer, waitMs)) return answer
  if (!(await isThere(send('Runtime.evaluate', { expression: '1' }), Math.min(EASY_ANSWER_MS, waitMs))))
    throw new CdpCommandTimeoutError(
      'Runtime.evaluate',
      `The page did not answer within ${waitMs / 1000}s; it may be unresponsive or still loading. Take a snapshot to see its current state before retrying.`,
    )
  const { id } = kept ?? keepRunningScript(answer, startedAt, targetId)
  throw new Error(scriptStillRunningMessage(id, Math.round((Date.now() - startedAt) / 1000)))
}
