import path from 'node:path'
import { fail, ok } from '@tesselwick/shared/result.ts'
import type { ToolCall, ToolResult } from '@tesselwick/workspace/lib/agent-tools/tool-contract.ts'
import {
  BashInputSchema,
  BashOutputSchema,
  DEFAULT_YIELD_MS,
  MAX_YIELD_MS,
  MIN_YIELD_MS,
  type BashInput,
  type BashOutput,
} from '@tesselwick/workspace/lib/agent-tools/tools/bash.ts'
import type { ToolLabels } from '@tesselwick/workspace/lib/agent-tools/tools/labels.ts'
import { TOOL_NAMES } from '@tesselwick/workspace/lib/agent-tools/tools/tool-schemas.ts'
import { ChatWrites } from '@tesselwick/workspace/lib/chats/chat-writes.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { FileTouch } from '@tesselwick/workspace/lib/session-message/data-parts/turn-notes.ts'
import { fewQuoted } from '../../../src/shared/few-named.ts'
import { currentCall, withinCall } from '../../base/turns/call-context.ts'
import { beganAt, changesIn, journalLength } from '../../shell/changes/journal.ts'
import { reportsChanges } from '../../shell/changes/reports.ts'
import { boundedOutput } from '../../shell/output/bounded-text.ts'
import { promoteBackgroundProcess, TERMINATION_GRACE_MS } from '../../shell/processes/background/background-processes.ts'
import type { BackgroundRun, RunOutcome } from '../../shell/processes/background/background-run.ts'
import { shownCommand } from '../../shell/processes/background/process-record.ts'
import { addRun, rememberForegroundPrograms } from '../../shell/processes/background/registry.ts'
import { firstOnes, leftOfSession } from '../../shell/processes/left/left-of-session.ts'
import { collapseProgress } from '../../shell/output/filter-shell-output.ts'
import { sessionLayout } from '../../shell/paths/session-layout.ts'
import { captureFor } from '../../base/capture-exception.ts'
import { commandProtectionNote } from '../asks/protection-note.ts'
import { callerRole } from '../capabilities/availability.ts'
import { defineCapability } from '../capabilities/capability.ts'
import { modelTool } from '../model-tools/model-tool.ts'
import { isOpenElsewhere, OPEN_ELSEWHERE } from '../model-tools/open-elsewhere.ts'
import { followSaves } from '../seen-files.ts'
import { lastLoadedSkillDir } from '../skills/last-loaded-skill.ts'
import { filedProjectFolder } from '../../permissions/grants/project-folders.ts'
import { ampersandUse } from './ampersand-use.ts'
import { bashDescription } from './bash-description.ts'
import { startCallRun, type CallRunAnswer, type LeftBehind } from './call-run.ts'
import { callShell } from './call-shell.ts'
import { followBrowser, withBrowserNotes } from './follow-browser.ts'
import { guidesShown } from './guides-shown.ts'
import { interruptibleWait, WaitInterrupt } from './interruptible-wait.ts'
import { writeLateHandOffs } from './late-hand-offs.ts'
import { lostNote } from './lost-note.ts'
import { toModelOutput } from './output-text.ts'
import { withFoldersNow } from './renamed-folders.ts'
import { MAX_COMMAND_LENGTH, parseCommand } from './shell-parser.ts'
import type { settleOverwrittenSaves as SettleOverwrittenSaves } from './saves-overwritten.ts'
import { openStepFacts, settleStepFacts } from './step-facts.ts'
import { filesTouchedBy } from './touches/changed-files.ts'
import { fileTouches, watchChatFolders } from './touches/file-touches.ts'
import { lookAround } from './touches/look-around.ts'

/** A program started by a trailing `&` may fail at once. This wait lets the call include its error. */
const AMPERSAND_SETTLE_MS = 500
/** The longest wait for a command that never starts a program. */
const AMPERSAND_START_MS = 3000
/**
 * How long a command may still take once a message has arrived. Most are done by then, which saves a turn that only tells of their end. A
 * command that itself waits for a message, such as `fg`, ends with the message and still has to return what it has read.
 */
const ENDS_AFTER_MESSAGE_MS = 2000

const AMPERSAND_REFUSAL =
  'Nothing ran: a command may leave one thing running, with a single `&` at its very end. Give each thing that is to keep running a call of its own, without `nohup`, `disown` or a shell inside; each gets a process id for `fg`, `jobs` and `kill`.'

const tooLong = (command: string) =>
  `Nothing ran: the command has ${command.length} characters, and the shell takes at most ${MAX_COMMAND_LENGTH}. Put what it holds into files with \`${TOOL_NAMES.writeFile}\`, and name those.`

type BashCall = ToolCall<BashInput & ToolLabels>

/** Some models fill in every field and write 0 for "not set". */
const yieldOf = ({ yieldMs }: Pick<BashInput, 'yieldMs'>) => Math.min(Math.max(yieldMs || DEFAULT_YIELD_MS, MIN_YIELD_MS), MAX_YIELD_MS)

/** Besides waiting, a call looks at the chat's folders, ends programs and reads the browser's page. */
export const bashToolCallTimeoutMs = (input: Pick<BashInput, 'yieldMs'>): number => yieldOf(input) + TERMINATION_GRACE_MS + 60_000

const bashCapability = defineCapability({
  name: 'shell.run',
  summary: "Runs a bash command in the chat's shell.",
  input: BashInputSchema,
  surfaces: {
    tool: {
      name: TOOL_NAMES.bash,
      description: bashDescription,
      readOnly: false,
      output: BashOutputSchema,
      timeoutMs: ({ input }) => bashToolCallTimeoutMs(input),
      execute: runBash,
      toModelOutput,
    },
  },
})

export const BashTool = modelTool(bashCapability)

async function runBash(call: BashCall): Promise<ToolResult<BashOutput>> {
  const { chatId, input, messageId, model, partId, sessionId, signal } = call
  const { command, counts, explanation } = input
  if (command.length > MAX_COMMAND_LENGTH) return fail(new Error(tooLong(command)))
  const parsed = await parseCommand(command)
  const use = await ampersandUse(parsed)
  if (use === 'refused') return fail(new Error(AMPERSAND_REFUSAL))

  const began = performance.now()
  const since = Date.now()
  let waitsUntil = began + yieldOf(input)
  const remainingYieldMs = () => Math.max(0, waitsUntil - performance.now())
  const [layout, projectDir, skillDir, isReported] = await Promise.all([
    sessionLayout({ chatId, partId, sessionId }),
    filedProjectFolder(chatId),
    lastLoadedSkillDir(call),
    reportsChanges(),
  ])
  const watch = await watchChatFolders(chatId, parsed, layout)
  const noted = currentCall().changes
  const renamed = noted ? withFoldersNow(command, watch, beganAt(noted.journal)) : { command }
  if ('refusal' in renamed) return fail(new Error(renamed.refusal))
  const before = noted ? journalLength(noted.journal) : 0
  const changesOfCall = async () =>
    noted ? (await changesIn(noted.journal, before)).changes.filter((change) => change.call === noted.call) : []
  const changedSince = isReported ? undefined : await lookAround(watch.places, watch.mayRead)
  openStepFacts({ chatId, sessionId, messageId, step: partId, label: counts, savePart: (part, of) => ChatWrites.savePart(part, of) })
  /** Lists the files that the call touched, and returns what to tell of those that it changed. A failure here must not fail the call. */
  const settleFacts = async () => {
    try {
      const known = await filesTouchedBy(await changesOfCall())
      const touched = await fileTouches(watch, { command, touched: new Map([...((await changedSince?.()) ?? []), ...known]) })
      await settleStepFacts(partId, touched)
      return await openNote(touched.files)
    } catch (error) {
      captureFor('file-touches')(error)
      await settleStepFacts(partId, { files: [] })
      return undefined
    }
  }

  const saves = followSaves()
  const whenEnded = async () => {
    const changes = await changesOfCall()
    const { startedAt } = watch
    return changes.length ? savesSettled(call, { changes, command, layout, replaced: saves.replaced, startedAt }) : undefined
  }

  const options = { chatId, layout, model, partId, role: callerRole(chatId, sessionId), sessionId }
  const shell = callShell({ ...options, ...(projectDir && { projectDir }), ...(skillDir && { skillDir }) }, remainingYieldMs)
  const { handle, left } = withinCall({ ...(noted && { changes: { ...noted, isReported } }) }, () =>
    startCallRun({ command: renamed.command, explanation, shell, signal, whenEnded }),
  )
  void handle.completion.then(saves.stop)
  addRun(sessionId, handle)
  const waited = use === 'trailing' ? await startedOrDone(handle) : await raceYield(handle, call, remainingYieldMs())
  const told = (output: string) => ({ command, durationMs: Math.round(performance.now() - began), ...leftBy(left, output) })

  if (waited.kind === 'done') {
    const { outcome } = waited
    rememberForegroundPrograms(sessionId, handle)
    if (outcome.kind === 'error') {
      await settleFacts()
      return fail(new Error(outcome.errorMessage || 'The command was stopped before it ended.'))
    }
    const { commands, exitCode, output, stderr } = outcome.result
    const { omittedBytes, text } = boundedOutput(withBrowserNotes(output, left))
    const followed = await followBrowser({ ...call, isRunning: false }, layout, left)
    const protection = await commandProtectionNote(
      { chatId, partId, sessionId },
      { programs: left.commandRuns.rows().flatMap(({ program }) => program ?? []), since, written: output },
    )
    const leftRunning = handle.pids().ended.size ? await newlyLeft(sessionId) : []
    const open = await settleFacts()
    const lost = await lostNote(await changesOfCall())
    return ok({
      ...told(output),
      commands,
      exitCode,
      output: [text, renamed.note, protection, lost, open].filter((part) => part !== undefined).join('\n'),
      stderr,
      ...(omittedBytes > 0 && { truncated: true }),
      ...(leftRunning.length > 0 && { leftRunning }),
      ...followed,
    })
  }

  const promoted = promoteBackgroundProcess({ chatId, sessionId, handle })
  if (!promoted.ok) {
    // Without a place in the list, nobody could see it or end it later.
    handle.abort()
    await handle.completion
    await settleFacts()
    return fail(new Error(`The command took longer than the call waits, and was stopped: ${promoted.error.message}`))
  }
  // From now on, the command must not wait for anything: nobody would hear of it in time.
  waitsUntil = 0
  const drained = handle.buffer.drain()
  const shown = boundedOutput(collapseProgress(drained.text))
  void handle.completion.then(settleFacts)
  left.lateHandOff.current = () => void writeLateHandOffs(call, left.handOffs).catch(captureFor('late-hand-offs'))
  const { id, logFilePath, logOmittedBytes, logWriteError, pids } = promoted.value
  const omittedBytes = drained.omittedBytes + shown.omittedBytes
  return ok({
    ...told(drained.text),
    commands: [],
    output: shown.text,
    processId: id,
    pids,
    logFilePath,
    ...(logOmittedBytes > 0 && { logOmittedBytes }),
    ...(logWriteError && { logWriteError }),
    ...(omittedBytes > 0 && { omittedBytes }),
    ...(use === 'trailing' && { backgrounded: true }),
    ...(waited.kind === 'interrupted' && { movedForMessageFrom: waited.from }),
    ...(await followBrowser({ ...call, isRunning: true }, layout, left)),
  })
}

async function openNote(files: readonly FileTouch[]): Promise<string | undefined> {
  const changed = files.flatMap(({ change, path: file }) => (change === 'read' ? [] : file))
  const areOpen = await Promise.all(changed.map(isOpenElsewhere))
  const open = changed.filter((_, index) => areOpen[index])
  return open.length ? `[${fewQuoted(open.map((file) => path.basename(file)))}: ${OPEN_ELSEWHERE}]` : undefined
}

/** Comparing texts takes a library that the app's start can do without. */
async function savesSettled(...given: Parameters<typeof SettleOverwrittenSaves>): Promise<string | undefined> {
  try {
    const { settleOverwrittenSaves } = await import('./saves-overwritten.ts')
    return await settleOverwrittenSaves(...given)
  } catch (error) {
    captureFor('saves-overwritten')(error)
    return undefined
  }
}

const toldOf = new Map<SessionId, ReadonlySet<number>>()
/** Returns the programs that finished commands left running and that the agent hasn't been told of yet. */
async function newlyLeft(sessionId: SessionId): Promise<NonNullable<BashOutput['leftRunning']>> {
  const left = firstOnes(await leftOfSession(sessionId))
  const told = toldOf.get(sessionId)
  // Forget the programs that have ended: the system reuses their process ids.
  toldOf.set(sessionId, new Set(left.map(({ pid }) => pid)))
  return left.flatMap(({ command, pid }) => (told?.has(pid) ? [] : { pid, command: shownCommand(command) }))
}

type Waited = { kind: 'done'; outcome: RunOutcome<CallRunAnswer> } | { kind: 'still-running' } | { kind: 'interrupted'; from: string }

/** Waits for whichever comes first: the command's end, the call's time limit, or a message for the session. */
async function raceYield(handle: BackgroundRun<CallRunAnswer>, { sessionId }: BashCall, yieldMs: number): Promise<Waited> {
  const message = interruptibleWait(sessionId)
  const { promise: ended, resolve } = Promise.withResolvers<Waited>()
  let timer = setTimeout(() => resolve({ kind: 'still-running' }), yieldMs)
  const interrupt = () => {
    const reason: unknown = message.signal.reason
    const interrupted: Waited = { kind: 'interrupted', from: reason instanceof WaitInterrupt ? reason.from : 'person' }
    clearTimeout(timer)
    timer = setTimeout(() => resolve(interrupted), ENDS_AFTER_MESSAGE_MS)
  }
  message.signal.addEventListener('abort', interrupt, { once: true })
  try {
    return await Promise.race([doneOf(handle), ended])
  } finally {
    clearTimeout(timer)
    message.signal.removeEventListener('abort', interrupt)
    message.release()
  }
}

/** Waits long enough to notice a server that fails to start. */
async function startedOrDone(handle: BackgroundRun<CallRunAnswer>): Promise<Waited> {
  const { promise: settled, resolve } = Promise.withResolvers<Waited>()
  const stillRunning = () => resolve({ kind: 'still-running' })
  let timer = setTimeout(stillRunning, AMPERSAND_START_MS)
  let isOver = false
  void handle.started.then(() => {
    if (isOver) return
    clearTimeout(timer)
    timer = setTimeout(stillRunning, AMPERSAND_SETTLE_MS)
  })
  try {
    return await Promise.race([doneOf(handle), settled])
  } finally {
    isOver = true
    clearTimeout(timer)
  }
}

const doneOf = (handle: BackgroundRun<CallRunAnswer>) => handle.completion.then((outcome): Waited => ({ kind: 'done', outcome }))

/** Returns what the call's commands have left so far, without the empty parts. */
function leftBy({ commandRuns, guideHandOffs, handOffs, raisedAsks }: LeftBehind, output: string): Partial<BashOutput> {
  const ran = commandRuns.rows()
  const appGuides = guidesShown(guideHandOffs, output)
  return {
    ...(ran.length > 0 && { ran }),
    ...(handOffs.length > 0 && { handOffs: [...handOffs] }),
    ...(raisedAsks.size > 0 && { asks: [...raisedAsks] }),
    ...(appGuides.length > 0 && { appGuides }),
  }
}
