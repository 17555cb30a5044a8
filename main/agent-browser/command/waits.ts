import { refusal } from './refusal.ts'
import { parseAgentBrowserArgs } from './invocation.ts'
import { STATE_FLAG, WAIT_SUBCOMMAND } from './words.ts'

/** How long a `wait` for something named may take. Shorter than the program's own 25 seconds, so that the agent reads our message. */
const NAMED_WAIT_TIMEOUT_MS = 10_000

const TIMEOUT_FLAG = '--timeout'

type CappedWait = { kind: 'networkidle' | 'selector' | 'text' | 'url'; condition: string; state?: string }

/** What a `wait` waits for, if the cap applies. It doesn't where the agent set a timeout or waits for something else. */
export function uncappedWait(args: readonly string[]): CappedWait | undefined {
  const { subArgs, subcommand } = parseAgentBrowserArgs(args)
  if (subcommand !== WAIT_SUBCOMMAND) return undefined
  const words = subArgs.slice(1).map(({ value }) => value)
  if (words.some((word) => word === TIMEOUT_FLAG || word.startsWith(`${TIMEOUT_FLAG}=`))) return undefined
  const has = (...names: string[]) => words.some((word) => names.includes(word))
  const after = (...names: string[]) => words[words.findIndex((word) => names.includes(word)) + 1] as string | undefined
  const named = (kind: CappedWait['kind'], condition: string | undefined) => (condition === undefined ? undefined : { kind, condition })

  if (has('--url', '-u')) return named('url', after('--url', '-u'))
  if (has('--load', '-l')) return after('--load', '-l') === 'networkidle' ? named('networkidle', 'networkidle') : undefined
  if (has('--fn', '-f')) return undefined
  if (has('--text', '-t')) return named('text', after('--text', '-t'))
  if (has('--download', '-d')) return undefined
  const [selector] = words
  if (selector === undefined || selector.startsWith('-') || /^\d+$/.test(selector)) return undefined
  const state = has(STATE_FLAG) ? after(STATE_FLAG) : undefined
  return { kind: 'selector', condition: selector, ...(state !== undefined && { state }) }
}

/** The arguments that apply the cap to a wait. */
export const WAIT_CAP_ARGS = [TIMEOUT_FLAG, String(NAMED_WAIT_TIMEOUT_MS)]

/** Matches the program's own message for a timeout. */
export const hasGivenUp = (output: string): boolean => /timed out after \d+ ?ms/i.test(output)

/** The message for the agent when a wait times out. */
export function namedWaitGaveUp({ condition, kind, state }: CappedWait): string {
  const seconds = NAMED_WAIT_TIMEOUT_MS / 1000
  if (kind === 'networkidle')
    return refusal(
      `the page did not become quiet within ${seconds} seconds, as pages that keep asking for news never do. Wait for what you need of it, such as a text or an element.`,
    )
  const quoted = `"${condition}"`
  const missed = {
    text: `The text ${quoted} did not appear`,
    url: `The page address did not match ${quoted}`,
    selector: state === undefined ? `Nothing on the page matched ${quoted}` : `${quoted} did not become ${state}`,
  }[kind]
  const thing = { text: 'text', url: 'pattern', selector: 'selector' }[kind]
  return `${missed} within ${seconds} seconds, so the last step may not have done what you expected. Take a snapshot to see what the page shows now, and check the ${thing} you waited for. If the page is only slow, wait again with a longer \`--timeout\`, such as \`--timeout 30000\`.\n`
}
