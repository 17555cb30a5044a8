import type { PageAfter } from '@tesselwick/workspace/lib/agent-tools/tools/bash.ts'
import { parseAgentBrowserArgs } from '../command/invocation.ts'
import { JSON_FLAG } from '../command/words.ts'
import type { CallFollowUp, ReadPage } from '../services.ts'
import { parseFollowUpSnapshot } from './follow-up-snapshot.ts'
import { clip, regionsReading, sameDocument, type RegionsReading } from './live-regions.ts'
import { pageEffect, readsLiveRegionsFirst, showsPageText, staysOnPage } from './page-effect.ts'
import { foldSnapshotText } from './snapshot-tree.ts'

const FOLLOW_UP_TIMEOUT_MS = 10_000
/** Gives a page time to respond to an action. */
const SETTLE_MS = 500
const MAX_BROWSER_FAILURES = 5
const FAILED_COMMAND_CHARS = 120

type Changed = { after: string; read: ReadPage }
/** Changes whose announcements the model hasn't seen. */
type Unread = Changed & {
  settles: boolean
  /** When the first of these changes began. */
  since: number
  before?: RegionsReading
}

/**
 * Reports to the model how a `bash` call left its pages. After a click, an agent usually asks next how the page looks, so a call whose last
 * change nobody looked at ends with that answer. The page is read only once, at the end.
 */
export class BrowserFollowUp implements CallFollowUp {
  #pending: Changed | undefined
  #unread: Unread | undefined
  #screenshot: string | undefined
  readonly #failures: { command: string; error: string }[] = []
  #moreFailures = 0
  #asks: string | undefined
  readonly #answered: string[] = []
  readonly #ownSnapshots: { folded: string; printed: string }[] = []

  note({ args, asks, before: earlier, exitCode, read, screenshot, startedAt }: Parameters<CallFollowUp['note']>[0]): void {
    this.#screenshot = screenshot ?? this.#screenshot
    const effect = pageEffect(args)
    if (effect === 'reads') {
      this.#pending = undefined
      if (showsPageText(args)) this.#unread = undefined
    }
    if (effect !== 'changes' || exitCode !== 0) return
    const changed = { after: parseAgentBrowserArgs(args).subcommand ?? '', read }
    if (changed.after === 'dialog' && this.#asks !== undefined) this.#answered.push(this.#asks)
    this.#asks = asks
    this.#pending = changed
    if (!staysOnPage(args)) {
      this.#unread = undefined
      return
    }
    const before = regionsReading(earlier)
    const run = this.#unread && continues(this.#unread, before) ? this.#unread : undefined
    const first = run?.before ?? before
    this.#unread = { ...changed, settles: readsLiveRegionsFirst(args), since: run?.since ?? startedAt, ...(first && { before: first }) }
  }

  noteFailure(args: readonly string[], line: string): void {
    if (!line) return
    if (this.#failures.length === MAX_BROWSER_FAILURES) this.#moreFailures++
    else this.#failures.push({ command: commandOf(args), error: line })
  }

  noteOwnSnapshot(args: readonly string[], stdout: string): void {
    if (args.some((word) => word === JSON_FLAG || word.startsWith(`${JSON_FLAG}=`))) return
    const printed = stdout.replace(/[\r\n]+$/, '')
    const folded = foldSnapshotText(printed)
    if (folded !== printed) this.#ownSnapshots.push({ folded, printed })
  }

  /** The last picture that the call's commands saved. */
  get screenshot(): string | undefined {
    return this.#screenshot
  }

  /**
   * The call's output as the model reads it: with folded selects, with failures that its commands kept quiet about, and without questions
   * of the page that the commands have answered.
   */
  foldOwnSnapshots(output: string): string {
    const open = this.#answered.reduce((all, question) => all.replace(question, ''), output)
    const text = this.#ownSnapshots.reduce((all, { folded, printed }) => all.replaceAll(printed, () => folded), open)
    const unseen = this.#failures.filter(({ error }) => !text.includes(error))
    const notes = [
      ...unseen.map(({ command, error }) => `[\`agent-browser ${command}\` failed: ${error}]`),
      ...(unseen.length && this.#moreFailures ? [`[${this.#moreFailures} more commands failed.]`] : []),
    ]
    return notes.length ? `${text.replace(/(?<=[^\n])$/, '\n')}${notes.join('\n')}\n` : text
  }

  /** The page as the call's last change left it, or undefined if the agent has already looked at it. Works once. */
  async take(signal: AbortSignal): Promise<PageAfter | undefined> {
    const [pending, unread] = [this.#pending, this.#unread]
    this.#pending = this.#unread = undefined
    const changed = pending ?? unread
    if (!changed) return undefined
    try {
      const page = await changed.read({
        signal: AbortSignal.any([signal, AbortSignal.timeout(FOLLOW_UP_TIMEOUT_MS)]),
        snapshot: pending !== undefined,
        ...(unread && { messages: { before: unread.before, settleMs: unread.settles ? SETTLE_MS : 0, since: unread.since } }),
      })
      if (!page) return undefined
      const { snapshot, ...told } = page
      const parsed = pending && parseFollowUpSnapshot(snapshot, pending.after)
      if (parsed) return { ...parsed, ...told }
      const { said, showing } = told
      if (!said && !showing) return undefined
      return { after: changed.after, kind: 'messages', text: '', ...(said && { said }), ...(showing && { showing }) }
    } catch {
      return undefined
    }
  }
}

/** Whether a change happened in the same document as the one before it, as far as that is known. */
const continues = (run: Unread, before: RegionsReading | undefined): boolean =>
  !before || (before.loadedAt < run.since && (!run.before || sameDocument(run.before, before)))

/** Only the command and its target: further words may be typed text, such as a password. */
function commandOf(args: readonly string[]): string {
  const words = parseAgentBrowserArgs(args).subArgs.map(({ value }) => value)
  return clip(`${words.slice(0, 2).join(' ')}${words.length > 2 ? ' …' : ''}`, FAILED_COMMAND_CHARS)
}
