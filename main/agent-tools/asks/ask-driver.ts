import { isDeepStrictEqual } from 'node:util'
import { ORPCError } from '@orpc/server'
import { APP_NAME } from '@tesselwick/shared/app-name.ts'
import { withinTimeout } from '@tesselwick/shared/bounded-waits.ts'
import { messageOf } from '@tesselwick/shared/message-of.ts'
import type { GivenAnswer, PermissionAskRecord, QuestionAskRecord } from '@tesselwick/workspace/lib/agent-tools/asks/ask-record.ts'
import type { AskState } from '@tesselwick/workspace/lib/agent-tools/asks/ask-state.ts'
import { isSameAnswer } from '@tesselwick/workspace/lib/agent-tools/asks/ask-states.ts'
import { recordChanged } from '@tesselwick/workspace/lib/chats/record-changes.ts'
import { listAllChatIds } from '@tesselwick/workspace/lib/chats/chat-index.ts'
import { inTurn } from '@tesselwick/workspace/lib/files/turns.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { AppEvent } from '@tesselwick/workspace/lib/session-message/data-parts/shared.ts'
import type { SessionMessagePart } from '@tesselwick/workspace/lib/session-message/part.ts'
import { isToolPart } from '@tesselwick/workspace/lib/session-message/predicates.ts'
import { ChooseOutputSchema, type ChooseOutput } from '@tesselwick/workspace/lib/agent-tools/tools/choose.ts'
import { captureFor } from '../../base/capture-exception.ts'
import { createPause } from '../../base/pauses.ts'
import { publisher } from '../../base/publisher.ts'
import type { WorkspaceActorRef } from '../../base/turns/workspace-actor-ref.ts'
import { setDenied } from '../../permissions/grants/chat-grants.ts'
import { closeAsk, type Driving } from './carry-out/driving.ts'
import { grant, takeBackAlways } from './carry-out/grant.ts'
import { startLook, type Yes } from './carry-out/look.ts'
import { isSignIn, refreshSignIn, signInProgress } from './carry-out/sign-ins.ts'
import { wake } from './carry-out/wake-askers.ts'
import { chatAsks, type ChatAsks } from './chat-asks.ts'
import { expiryOf } from './open-asks.ts'
import { askedApps, pageOfAsk, type AskWakes, type PageNow } from './services.ts'
import { failTaken } from './raise-asks.ts'

/** After this many sweeps, a pass that still writes stops; the chat's next change continues it. */
const MAX_SWEEPS = 16

export type AskDriver = {
  asks: ChatAsks
  /** Takes the answers of a chat's asks, carries them out and tells the agent. Doesn't wait for the looks that it starts. */
  driveAsks(chatId: ChatId): Promise<void>
  /** Updates every sign-in card of this computer that lists the app, after the person did something to it. */
  settleSignIns(event: AppEvent): Promise<void>
  /** Checks again whether the operating system lets the app into what the person allowed. */
  startLook(chatId: ChatId, ask: PermissionAskRecord, decision: Yes): Promise<void>
  /** The check that is running for an ask, if any. */
  lookOf(askId: string): Promise<void> | undefined
  /** Settles once everything that an earlier process left unfinished is done. */
  launched: Promise<void>
  /** Stops following changes. */
  stop(): void
}

type AskDriverOptions = {
  wakes: AskWakes
  pageNow?: PageNow
  asks?: ChatAsks
  /** Set if no other process has the workspace open. Then nobody else acts on what was asked under this app's former device ids. */
  isOnlyProcess?: boolean
  now?: () => Date
  report?: (error: unknown) => void
}

/**
 * Carries out the person's answers to this computer's asks, wherever they were given. Each step records its progress, so that after a crash
 * the next process neither repeats nor forgets a step.
 */
export function startAskDriver(
  workspaceRef: WorkspaceActorRef,
  {
    asks = chatAsks(),
    isOnlyProcess = false,
    now = () => new Date(),
    pageNow = pageOfAsk(),
    report = captureFor('asks'),
    wakes,
  }: AskDriverOptions,
): AskDriver {
  const driveAsks = createPasses((chatId) => pass(driving, chatId))
  const driving: Driving = {
    asks,
    closedHere: new Set(),
    driveAsks,
    expiries: new Map(),
    looks: new Map(),
    now,
    pageNow,
    report,
    setWakes: new Map(),
    wakes,
    workspaceRef,
  }
  const stops = [
    // A reply that is still arriving can't answer an ask.
    publisher.subscribe('record.changed', ({ id, kind, live }) => {
      if (kind === 'session' && !live) driveAsks(id).catch(report)
    }),
    publisher.subscribe('session.done', ({ id, sessionId }) => {
      asks.releaseQuestions(id, sessionId).catch(report)
    }),
  ]
  const driver: AskDriver = {
    asks,
    driveAsks,
    launched: (isOnlyProcess ? asks.takeOverFormer().catch(report) : Promise.resolve()).then(() => driveOwedAsks(driving)),
    lookOf: (askId) => driving.looks.get(askId),
    settleSignIns: (event) => settleSignIns(driving, event),
    startLook: (chatId, ask, decision) => startLook(driving, chatId, ask, decision),
    stop() {
      for (const stop of stops) stop()
      for (const timer of driving.expiries.values()) clearTimeout(timer)
      if (running === driver) [running, started] = [undefined, Promise.withResolvers()]
    },
  }
  running = driver
  started.resolve(driver)
  return driver
}

let running: AskDriver | undefined
let started = Promise.withResolvers<AskDriver>()
const START_PATIENCE_MS = 15_000

/**
 * Returns the driver of the open workspace. The driver starts after the first window, in which the person may answer a card at once, so
 * this waits for it.
 */
export async function runningAskDriver(): Promise<AskDriver> {
  const driver = running ?? (await withinTimeout(started.promise, START_PATIENCE_MS))
  if (!driver) throw new ORPCError('BAD_REQUEST', { message: `${APP_NAME} is still reading your chats. Try again in a moment.` })
  return driver
}

/**
 * Runs the passes of one chat one at a time. Callers that arrive while a pass waits to begin share that pass, which reads everything again.
 */
function createPasses(run: (chatId: ChatId) => Promise<void>) {
  const waiting = new Map<ChatId, Promise<void>>()
  const queue = `ask passes ${++queues}`
  return (chatId: ChatId): Promise<void> => {
    const next = waiting.get(chatId)
    if (next) return next
    const begun = inTurn(`${queue} ${chatId}`, () => {
      waiting.delete(chatId)
      return run(chatId)
    })
    waiting.set(chatId, begun)
    return begun
  }
}
let queues = 0

async function pass(driving: Driving, chatId: ChatId): Promise<void> {
  for (let sweep = 0; sweep < MAX_SWEEPS; sweep++) {
    const all = await driving.asks.chatAskStates(chatId)
    let hasWritten = false
    for (const state of all.filter(({ ask }) => ask.device === driving.asks.device)) {
      try {
        const isOwn = driving.asks.isOwn(chatId, state.ask)
        if (await (isOwn ? step(driving, chatId, state, all) : driving.asks.dropUnasked(chatId, state))) hasWritten = true
      } catch (error) {
        driving.report(error)
      }
    }
    if (!hasWritten) return followExpiry(driving, chatId, all)
  }
}

/** Cards redraw themselves when an answer stops to count, but the chat's row needs to be told. */
function followExpiry({ expiries }: Driving, chatId: ChatId, all: readonly AskState[]): void {
  clearTimeout(expiries.get(chatId))
  expiries.delete(chatId)
  const until = expiryOf(all)
  if (until) expiries.set(chatId, setTimeout(() => recordChanged(chatId, 'agent'), until.getTime() - Date.now() + 1).unref())
}

/** Takes one ask one step further. Returns whether anything was written. */
async function step(driving: Driving, chatId: ChatId, state: AskState, all: readonly AskState[]): Promise<boolean> {
  const { ask, askers, live, pending, replied } = state
  if (ask.stage.is === 'closed') return ask.stage.woken ? false : tell(driving, chatId, state, all)
  const leave = () => closeAsk(driving, chatId, ask.id, { kind: 'left' }, { woken: true })
  if (!askers.length) return Boolean(await leave())
  if (!live) {
    if (replied && ask.kind === 'question') await writeOntoCall(driving, chatId, ask, { inReply: true })
    return Boolean(await leave())
  }
  if (pending && !(ask.kind === 'question' && ask.held)) return take(driving, chatId, state, pending)
  if (ask.stage.is !== 'taken') return false

  const { answer } = ask.stage
  if (ask.kind === 'question') {
    if (answer.kind !== 'question') return false
    await orGiveUp(driving, chatId, ask.id, () => writeOntoCall(driving, chatId, ask, { answer: answer.answer }))
    return Boolean(await closeAsk(driving, chatId, ask.id, { kind: 'question', answer: answer.answer }, { answer }))
  }
  if (ask.kind === 'sign-in') {
    for (const { slug, standing } of (await signInProgress(ask)) ?? []) {
      if (standing !== 'connected' && standing !== 'declined') await askedApps()?.decline(slug)
    }
    return refreshSignIn(driving, chatId, ask.id)
  }
  if (answer.kind !== 'permission' || (answer.decision !== 'declined' && driving.looks.has(ask.id))) return false
  await carryOut(driving, chatId, ask, answer)
  // The ask stays as it is until its look ends.
  return answer.decision === 'declined' || ask.on === 'page'
}

async function tell(driving: Driving, chatId: ChatId, state: AskState, all: readonly AskState[]): Promise<boolean> {
  const markWoken = () =>
    driving.asks.changeAsk(chatId, state.ask.id, ({ ask }) =>
      ask.stage.is === 'closed' && !ask.stage.woken ? { ...ask, stage: { ...ask.stage, woken: true } } : undefined,
    )
  const { ask } = state
  // The disk may have refused it the first time, and the app may have ended since.
  if (ask.kind === 'question' && ask.stage.is === 'closed' && ask.stage.outcome.kind === 'question')
    await writeOntoCall(driving, chatId, ask, { answer: ask.stage.outcome.answer })
  const onItsWay = await wake(driving, chatId, state, all)
  if (!onItsWay) return Boolean(await markWoken())
  onItsWay.setWake.then(markWoken).catch(driving.report)
  return false
}

async function take(driving: Driving, chatId: ChatId, { ask }: AskState, answer: GivenAnswer): Promise<boolean> {
  // If the disk refuses the answer, nothing may come of it: the card asks again.
  await driving.asks.answersWritten()
  if (!(await driving.asks.chatAskStates(chatId)).some(({ pending }) => pending && isSameAnswer(pending, answer))) return false
  if (ask.kind === 'permission') await takeBackAlways(ask)
  const taken = await driving.asks.changeAsk(chatId, ask.id, ({ ask: current, pending }) => {
    if (!pending || !isSameAnswer(pending, answer)) return undefined
    const { failed: _, ...rest } = current
    return { ...rest, stage: { is: 'taken', answer: pending } }
  })
  return taken !== undefined
}

type PermissionAnswer = Extract<GivenAnswer, { kind: 'permission' }>

async function carryOut(driving: Driving, chatId: ChatId, ask: PermissionAskRecord, answer: PermissionAnswer): Promise<void> {
  const { on, target } = ask
  const { decision } = answer
  if (on !== 'page' && decision !== 'declined') {
    await orGiveUp(driving, chatId, ask.id, () => grant(chatId, ask, decision))
    startLook(driving, chatId, ask, decision).catch(() => {
      // The look reports its own failure, and the chat's next change tries again.
    })
    return
  }
  if (on !== 'page') await setDenied(chatId, on, target, true).catch(driving.report)
  const page = on === 'page' ? await pageOf(driving, chatId, ask) : undefined
  const data = { kind: on, target, answer: decision === 'declined' ? decision : 'allowed', ...(page && { page }) } as const
  await closeAsk(driving, chatId, ask.id, { kind: 'permission', data }, { answer })
}

/** Returns what the ask's tab shows now, or what it showed at first if the tab can't be read. */
async function pageOf({ pageNow, report }: Driving, chatId: ChatId, ask: PermissionAskRecord): Promise<PermissionAskRecord['page']> {
  try {
    return (await pageNow(chatId, ask)) ?? ask.page
  } catch (error) {
    report(error)
    return ask.page
  }
}

/** If the answer can't be carried out, opens the ask again with the reason on its card. */
async function orGiveUp(driving: Driving, chatId: ChatId, askId: string, work: () => Promise<void>): Promise<void> {
  try {
    await work()
  } catch (error) {
    const message = messageOf(error)
    await driving.asks.changeAsk(chatId, askId, ({ ask }) => failTaken(ask, message))
    throw error
  }
}

/** Writes the person's answer onto the call that asked, or notes there that they answered in a message. */
function writeOntoCall({ asks }: Driving, chatId: ChatId, ask: QuestionAskRecord, given: Pick<ChooseOutput, 'answer' | 'inReply'>) {
  return asks.updateCall(chatId, ask, (part): SessionMessagePart => {
    if (!isToolPart(part) || part.type !== 'tool-choose' || part.state !== 'output-available') return part
    const output = ChooseOutputSchema.safeParse(part.output).data
    if (!output || (given.inReply && (output.answer || output.inReply))) return part
    if (given.answer && isDeepStrictEqual(output.answer, given.answer)) return part
    return { ...part, output: { ...output, ...given } }
  })
}

async function settleSignIns(driving: Driving, event: AppEvent): Promise<void> {
  for (const chatId of await listAllChatIds()) {
    const cards = ownLiveSignIns(driving, chatId, await driving.asks.chatAskStatesOf(chatId))
    const withApp = cards.filter(({ ask }) => ask.apps.some(({ slug }) => slug === event.slug))
    for (const { ask } of withApp) await refreshSignIn(driving, chatId, ask.id, { event })
    // Not awaited: a pass that declines a card's apps calls this function itself.
    if (withApp.length) driving.driveAsks(chatId).catch(driving.report)
  }
}

const ownLiveSignIns = ({ asks }: Driving, chatId: ChatId, states: readonly AskState[]) =>
  states.filter(isSignIn).filter(({ ask, live }) => live && asks.isOwn(chatId, ask))

/** In every chat, finishes what was answered or left unfinished while the app wasn't running. */
async function driveOwedAsks(driving: Driving): Promise<void> {
  // Chats that are already known return at once. Without pauses, thousands of them would block the thread.
  const pause = createPause()
  for (const chatId of await listAllChatIds()) {
    await driveOwed(driving, chatId).catch(driving.report)
    await pause()
  }
  await driving.asks.forgetGoneChats().catch(driving.report)
}

async function driveOwed(driving: Driving, chatId: ChatId): Promise<void> {
  const { asks, wakes } = driving
  const all = await asks.chatAskStatesOf(chatId)
  followExpiry(driving, chatId, all)
  const own = all.filter(({ ask }) => asks.isOwn(chatId, ask))
  const held = own.find(({ ask, live }) => live && ask.kind === 'question' && ask.held)
  const sessionId = held?.ask.askers[0]?.sessionId
  if (sessionId && !wakes.workingNow(chatId, sessionId)) await asks.releaseQuestions(chatId, sessionId)
  let isOwed = all.some(({ ask, live }) => live && ask.device === asks.device && !asks.isOwn(chatId, ask))
  isOwed ||= own.some(
    ({ ask: { stage }, live, pending }) => pending !== undefined || stage.is === 'taken' || (stage.is === 'closed' ? !stage.woken : !live),
  )
  for (const { ask, live, pending } of own) {
    // The look that waited for the person's answer to macOS ended with the app, so start it again.
    if (live && !pending && ask.kind === 'permission' && ask.stage.is === 'waiting' && ask.stage.on === 'macos-asking')
      startLook(driving, chatId, ask, ask.stage.allowed).catch(driving.report)
  }
  for (const { ask, pending } of ownLiveSignIns(driving, chatId, own)) {
    // The app may have quit just as the person finished signing in.
    if (!pending && ask.stage.is === 'open' && (await refreshSignIn(driving, chatId, ask.id, { quiet: true }))) isOwed = true
  }
  if (isOwed) await driving.driveAsks(chatId)
}
