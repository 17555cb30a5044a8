import type {
  Asker,
  AskRecord,
  AskStage,
  PermissionAskRecord,
  QuestionAskRecord,
  SignInAskRecord,
  SystemWait,
} from '@tesselwick/workspace/lib/agent-tools/asks/ask-record.ts'
import type { AskState } from '@tesselwick/workspace/lib/agent-tools/asks/ask-state.ts'
import { isSameAnswer } from '@tesselwick/workspace/lib/agent-tools/asks/ask-states.ts'
import type { ChooseQuestion } from '@tesselwick/workspace/lib/agent-tools/tools/choose.ts'
import type { DeviceId } from '@tesselwick/workspace/lib/ids/device-id.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { MessageId, PartId, SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { NotOnCard, PermissionOn } from '@tesselwick/workspace/lib/session-message/data-parts/shared.ts'

// Builds the records that are written when a session asks. These functions return whole records and write nothing.

/** Who asks for a permission. With `waits`, the command itself waits for the answer and needs no note of a yes. */
export type PermissionAsker = {
  chatId: ChatId
  sessionId: SessionId
  partId?: PartId
  reason?: string
  title?: string
  waits?: boolean
}

/** What the operating system says about something that the person's rules already allow. */
export type SystemAnswer = { allowed: 'allowed' | 'always'; status: SystemWait; programs?: string[] }

export type PermissionWanted = {
  asker: PermissionAsker
  kind: PermissionOn
  /** An absolute folder path, an app's name or a tab's id. */
  target: string
  extra?: SystemAnswer | { page: NonNullable<PermissionAskRecord['page']> }
}

/** The call that puts up a card of questions or sign-ins. */
type CardAsker = { chatId: ChatId; sessionId: SessionId; messageId: MessageId; partId: PartId }

export type QuestionWanted = {
  asker: CardAsker
  card: ChooseQuestion[]
  /** Whether the turn is still running, in which case nobody can answer yet. */
  held?: boolean
}

export type SignInWanted = {
  asker: CardAsker
  apps: { name: string; slug: string }[]
  notOnCard?: NotOnCard | undefined
  /** Defaults to the call's part id. */
  id?: string
}

type Own = { id: string; device: DeviceId; now: Date }
/** With `since`, an id that comes after all messages that were sent before the card was up. */
type OwnCard = Omit<Own, 'id'> & { since: MessageId }

export function newPermissionAsk({ asker, extra, kind, target }: PermissionWanted, { device, id, now }: Own): PermissionAskRecord {
  const system = systemAnswerOf(extra)
  return {
    id,
    kind: 'permission',
    on: kind,
    target,
    askedAt: now,
    askers: [askerEntry(asker, now)],
    device,
    stage: system ? waitingStage(system) : { is: 'open' },
    ...(extra && 'page' in extra && { page: extra.page }),
    ...(system?.programs && { programs: system.programs }),
  }
}

/** Joins another session to an ask that is already up. Returns nothing if that changes nothing. */
export function joinedAsk(
  { ask, askers }: AskState<PermissionAskRecord>,
  { asker, extra }: PermissionWanted,
  now: Date,
): PermissionAskRecord | undefined {
  const system = systemAnswerOf(extra)
  const standing = askers.find(({ sessionId }) => sessionId === asker.sessionId)
  const stopsWaiting = standing?.waits === true && !asker.waits
  if (standing && !stopsWaiting && !system) return undefined
  const entry = askerEntry(asker, now)
  return {
    ...ask,
    askers: standing ? askers.map((one) => (one === standing && stopsWaiting ? entry : one)) : [...askers, entry],
    ...(system?.programs && { programs: system.programs }),
    ...(system && { stage: waitingStage(system, ask.stage) }),
  }
}

const systemAnswerOf = (extra: PermissionWanted['extra']) => (extra && 'status' in extra ? extra : undefined)

function waitingStage({ allowed, status }: SystemAnswer, before?: AskStage): AskStage {
  const taken = before?.is === 'taken' ? { answer: { at: before.answer.at, device: before.answer.device } } : {}
  return { is: 'waiting', allowed, on: status, ...taken }
}

function askerEntry({ partId, reason, sessionId, title, waits }: Omit<PermissionAsker, 'chatId'>, at: Date): Asker {
  return {
    sessionId,
    at,
    ...(partId && { partId }),
    ...(reason !== undefined && { reason }),
    ...(title !== undefined && { title }),
    ...(waits && { waits }),
  }
}

/** `set` is the first question of the same turn, if there is one. */
export function newQuestionAsk({ asker, card, held = false }: QuestionWanted, { device, now, set, since }: OwnCard & { set?: string }) {
  const { messageId, partId, sessionId } = asker
  return {
    id: partId,
    kind: 'question',
    askedAt: now,
    askers: [{ at: now, partId, sessionId }],
    card,
    device,
    messageId,
    partId,
    questions: card.map(({ question }) => question),
    set: set ?? partId,
    since,
    stage: { is: 'open' },
    ...(held && { held }),
  } satisfies QuestionAskRecord
}

export function newSignInAsk({ apps, asker, id, notOnCard }: SignInWanted, { device, now, since }: OwnCard): SignInAskRecord {
  const { messageId, partId, sessionId } = asker
  return {
    id: id ?? partId,
    kind: 'sign-in',
    apps: apps.map(({ name, slug }) => ({ name, slug, standing: 'waiting' })),
    askedAt: now,
    askers: [{ at: now, partId, sessionId }],
    device,
    messageId,
    partId,
    since,
    stage: { is: 'open' },
    ...(notOnCard && { notOnCard }),
  }
}

/** Removes apps from a card because a newer card asks for them. The card closes when none is left. */
export function withoutApps(ask: SignInAskRecord, slugs: ReadonlySet<string>, now: Date): SignInAskRecord {
  const { notOnCard, ...rest } = ask
  const apps = ask.apps.filter(({ slug }) => !slugs.has(slug))
  const missing = notOnCard?.filter(({ slug }) => !slugs.has(slug))
  return {
    ...rest,
    ...(missing?.length && { notOnCard: missing }),
    ...(apps.length ? { apps } : { stage: closedStage({ kind: 'left' }, { now, woken: true }) }),
  }
}

type ClosedStage = Extract<AskStage, { is: 'closed' }>

export function closedStage(
  outcome: ClosedStage['outcome'],
  { answer, now, quiet, woken }: { now: Date } & { [Key in 'answer' | 'quiet' | 'woken']?: ClosedStage[Key] | false | undefined },
): ClosedStage {
  return {
    is: 'closed',
    closedAt: now,
    outcome,
    ...(answer && { answer: { at: answer.at, device: answer.device } }),
    ...(quiet && { quiet }),
    ...(woken && { woken }),
  }
}

/** Opens an ask again after its answer failed, and marks that answer so that it is never taken again. */
export function failTaken(ask: AskRecord, message: string): AskRecord | undefined {
  if (ask.stage.is !== 'taken') return undefined
  const { answer } = ask.stage
  const spent = (ask.spent ?? []).filter((one) => !isSameAnswer(one, answer))
  return {
    ...ask,
    failed: { ...answer, message },
    spent: [...spent, { at: answer.at, device: answer.device }],
    stage: { is: 'open' },
  }
}
