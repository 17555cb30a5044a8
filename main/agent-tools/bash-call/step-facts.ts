import type { Result } from '@tesselwick/shared/result.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { StoreId, type MessageId, type PartId, type SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { FileTouch, StepFacts } from '@tesselwick/workspace/lib/session-message/data-parts/turn-notes.ts'
import type { SessionMessagePart } from '@tesselwick/workspace/lib/session-message/part.ts'
import { captureFor } from '../../base/capture-exception.ts'

type AppRow = StepFacts['apps'][number]

/** Writes a part of a chat. A part that isn't settled is kept only in memory, with the running turn. */
export type SavePart = (part: SessionMessagePart, chatId: ChatId) => Promise<Result<unknown>>

type OpenedStep = {
  chatId: ChatId
  sessionId: SessionId
  messageId: MessageId
  /** The part id of the `bash` call. */
  step: PartId
  /** What the agent calls the things that the call works through. */
  label?: string | undefined
  savePart: SavePart
}

type Ledger = OpenedStep & {
  partId: PartId
  createdAt: Date
  apps: Map<string, AppRow>
  destructive: Map<string, NonNullable<AppRow['destructive']>>
  hosts: Set<string>
  files: FileTouch[]
  moreFiles: number
  /** How many files the call changed, also beyond those that are listed. */
  changedFiles?: number | undefined
  timer?: NodeJS.Timeout | undefined
  /** Keeps writes in order, so that the settled facts come last. */
  written: Promise<void>
}

const MAX_APP_ROWS = 32
/** Changes within this time are written together. */
const WRITE_DELAY_MS = 250
/** Fewer files than this are listed by name instead of counted. */
const MIN_FILES_COUNTED = 2

const ledgers = new Map<PartId, Ledger>()
/** The pages that each session's tabs showed at the last look. */
const reportedPages = new Map<SessionId, ReadonlySet<string>>()

/** Starts to collect what a `bash` call really does, which the person can watch beside the call. */
export function openStepFacts(opened: OpenedStep): void {
  clearTimeout(ledgers.get(opened.step)?.timer)
  ledgers.set(opened.step, {
    ...opened,
    label: opened.label?.trim() || undefined,
    partId: StoreId.newPartId(),
    createdAt: new Date(),
    apps: new Map(),
    destructive: new Map(),
    hosts: new Set(),
    files: [],
    moreFiles: 0,
    written: Promise.resolve(),
  })
}

const rowKey = (app: string, tool: string) => JSON.stringify([app, tool])

/** Records a call that deletes something. Call it before `recordAppCall`. */
export function recordDestructiveTool(
  step: PartId,
  { app, name, title, tool }: { app: string; name: string; title: string; tool: string },
) {
  ledgers.get(step)?.destructive.set(rowKey(app, tool), { name, title })
}

export function recordAppCall(step: PartId, { app, failed, ms, tool }: { app: string; tool: string; failed: boolean; ms: number }): void {
  const ledger = ledgers.get(step)
  if (!ledger) return
  const key = rowKey(app, tool)
  const row = ledger.apps.get(key)
  if (row) {
    row.calls++
    row.failed += Number(failed)
    row.ms += ms
  } else {
    const destructive = ledger.destructive.get(key)
    // Calls that delete are always listed, even beyond the limit.
    if (destructive || ledger.apps.size < MAX_APP_ROWS)
      ledger.apps.set(key, { app, tool, calls: 1, failed: Number(failed), ms, ...(destructive && { destructive }) })
  }
  writeSoon(ledger)
}

/** Records the pages that the session's tabs show after a browser command. Pages that were already open don't count as this call's work. */
export function recordStepPages(step: PartId, sessionId: SessionId, addresses: readonly string[]): void {
  const before = reportedPages.get(sessionId)
  reportedPages.set(sessionId, new Set(addresses))
  const ledger = ledgers.get(step)
  if (!ledger) return
  const known = ledger.hosts.size
  for (const address of addresses) {
    const host = before?.has(address) ? undefined : URL.parse(address)?.hostname
    if (host) ledger.hosts.add(host)
  }
  if (ledger.hosts.size > known) writeSoon(ledger)
}

/** Writes the final facts with the files that the call touched, and closes them. */
export async function settleStepFacts(
  step: PartId,
  { changedFiles, files, moreFiles = 0 }: Partial<Pick<Ledger, 'changedFiles' | 'moreFiles'>> & { files: FileTouch[] },
): Promise<void> {
  const ledger = ledgers.get(step)
  if (!ledger) return
  ledgers.delete(step)
  clearTimeout(ledger.timer)
  Object.assign(ledger, { changedFiles, files, moreFiles })
  await write(ledger, true)
}

function writeSoon(ledger: Ledger) {
  ledger.timer ??= setTimeout(() => {
    ledger.timer = undefined
    void write(ledger, false)
  }, WRITE_DELAY_MS).unref()
}

function write(ledger: Ledger, settled: boolean): Promise<void> {
  const { changedFiles, chatId, createdAt, files, label, messageId, moreFiles, partId, savePart, sessionId, step } = ledger
  const apps = Array.from(ledger.apps.values(), (row) => ({ ...row }))
  const hosts = Array.from(ledger.hosts)
  const counts = countedAs(label, apps, changedFiles ?? files.filter(({ change }) => change !== 'read').length)
  if (![apps, hosts, counts, files].some((list) => list.length)) return ledger.written
  const data = { apps, counts, files, hosts, ...(moreFiles && { moreFiles }), settled, step }
  const part: SessionMessagePart = { type: 'data-stepFacts', data, metadata: { createdAt, id: partId, messageId, sessionId } }
  ledger.written = ledger.written.then(async () => {
    try {
      const saved = await savePart(part, chatId)
      if (!saved.ok) throw saved.error
    } catch (error) {
      captureFor('step-facts')(error)
    }
  })
  return ledger.written
}

/**
 * Returns how many of the announced things the call really did. It counts the successful calls of the one app tool that changes things, or
 * the changed files. Where neither is clear, it returns nothing.
 */
export function countedAs(label: string | undefined, apps: readonly AppRow[], changedFiles: number): StepFacts['counts'] {
  const count = label ? countOf(label, apps, changedFiles) : 0
  return label && count > 0 ? [{ count, label }] : []
}

function countOf(label: string, apps: readonly AppRow[], changedFiles: number) {
  const changing = apps.filter(({ tool }) => !onlyReads(tool))
  if (changing.length === 1) return mostDone(changing)
  if (changing.length > 1) return 0
  if (apps.length > 0) return READ_WORDS.test(label) ? mostDone(apps) : 0
  return changedFiles >= MIN_FILES_COUNTED ? changedFiles : 0
}

const mostDone = (rows: readonly AppRow[]) => Math.max(0, ...rows.map(({ calls, failed }) => calls - failed))

/** Words in a label that say that things were only read. */
const READ_WORDS =
  /\b(?:checked|compared|counted|downloaded|examined|fetched|found|gathered|inspected|listed|loaded|looked|opened|read|retrieved|reviewed|scanned|searched|seen|viewed)\b/i
const READING_VERBS = 'check|count|describe|download|fetch|find|get|head|list|look|lookup|query|read|retrieve|search|show|view'
/** Tool names say what they do: `list_rows`, `searchIssues`, `gmail.get-message`. A plain request begins with its method. */
const READING_TOOL = new RegExp(`(?:^|[^a-z])(?:${READING_VERBS})(?![a-z])`, 'i')
const CHANGING_TOOL =
  /(?:^|[^a-z])(?:add|append|archive|cancel|clear|close|copy|create|delete|edit|insert|mark|merge|move|patch|post|publish|put|remove|rename|replace|send|set|share|submit|update|upload|upsert|write)(?![a-z])/i

function onlyReads(tool: string) {
  const words = tool.replaceAll(/([a-z])([A-Z])/g, '$1 $2')
  return READING_TOOL.test(words) && !CHANGING_TOOL.test(words)
}
