import type { StepFacts } from '../../session-message/data-parts/turn-notes.ts'
import type { TextPart, ToolPart } from '../../session-message/part.ts'
import { replyInstead } from '../../session-message/asked-again.ts'
import { joinPieces } from '../../session-message/broken-off.ts'
import { isDataPart, isToolPart } from '../../session-message/predicates.ts'
import { errorOutcomeOf } from '../error-outcome.ts'
import type { StepPart } from '../step-part.ts'
import type { TranscriptMessage, TranscriptPart } from '../transcript-message.ts'
import { isOpenOffer, stillAsks } from './asks.ts'
import { drawsNote } from './opener.ts'
import type { ActivityRow, TaskRow, TurnRow, TurnStep } from './turn.ts'

/**
 * Arranges a turn in rows. Consecutive calls with the same activity name share a row, until text, a card, a task or a note comes between
 * them. Calls without a name join the calls before them. Thoughts join the calls around them. A thought that only led to text has no row
 * and is only visible while it lasts.
 */
export function rowsOf(
  body: readonly TranscriptMessage[],
  { isLive, lastMessageId, writtenPast }: { isLive: boolean; lastMessageId?: string; writtenPast: boolean },
): TurnRow[] {
  const rows: TurnRow[] = []
  const facts = factsOf(body)
  const news = newsOf(body)
  let activity: ActivityRow | undefined
  let thoughts: StepPart[] = []
  let lastSaid = ''

  const add = (row: TurnRow) => {
    rows.push(row)
    activity = undefined
    thoughts = []
  }
  const addCall = (step: StepPart) => {
    const tasks = tasksOf(step)
    if (tasks.length) return tasks.forEach(add)
    if (!activity || (step.activity !== undefined && step.activity !== activity.title)) {
      const before = activity ? [] : thoughts
      const row = newActivity(before[0] ?? step, step.activity)
      for (const thought of before) addStep(row, thought)
      add(row)
      activity = row
    }
    addStep(activity, step, facts.get(step.metadata.id))
  }

  for (const [at, message] of body.entries()) {
    for (const part of message.parts) {
      if (part.type === 'step') {
        if (part.tool !== 'reasoning') addCall(part)
        else if (activity) addStep(activity, part)
        else thoughts.push(part)
      } else if (part.type === 'text') {
        const before = rows.at(-1)
        if (message.goesOn && before?.kind === 'text' && before.part.metadata.messageId !== message.id) {
          const text = joinPieces(before.part.text, part.text)
          before.part = { ...part, text, metadata: { ...part.metadata, id: before.part.metadata.id } }
          lastSaid = text.trim()
          continue
        }
        const words = withoutRepeat(part, lastSaid)
        if (words && /\S/.test(words.text)) add({ kind: 'text', id: part.metadata.id, part: words })
        lastSaid = part.text.trim() || lastSaid
      } else if (isToolPart(part)) {
        const later = part.type === 'tool-connect_app' ? news.after(part) : []
        const isOpen = stillAsks(part, later, writtenPast) || isOpenOffer(part, writtenPast)
        add({ kind: 'ask', id: part.metadata.id, part, isOpen })
      } else if (isDataPart(part) && drawsNote(part)) add({ kind: 'note', id: part.metadata.id, part })
    }
    const next = message.metadata.error && replyInstead(body, at)
    const outcome = errorOutcomeOf(message, { isLive, lastMessageId, next })
    if (outcome && outcome.draws !== 'none') add({ kind: 'error', id: message.id, ...outcome })
  }
  return rows
}

const newActivity = (first: StepPart, title: string | undefined): ActivityRow => ({
  kind: 'activity',
  id: first.metadata.id,
  ...(title === undefined ? {} : { title }),
  steps: [],
  apps: [],
  sites: [],
  counts: [],
})

/** Adds a step to a row, with the facts about its call. */
function addStep(row: ActivityRow, step: StepPart, facts?: StepFacts): void {
  row.steps.push(facts ? withFacts(step, facts) : step)
  const { endedAt } = step.metadata
  if (endedAt && !(row.endedAt && row.endedAt >= endedAt)) row.endedAt = endedAt
  if (step.sites) addOnce(row.sites, step.sites)
  if (!facts) return
  addOnce(
    row.apps,
    facts.apps.map(({ app }) => app),
  )
  addOnce(row.sites, facts.hosts)
  for (const { count, label } of facts.counts) {
    const known = row.counts.find((each) => each.label === label)
    if (known) known.count += count
    else row.counts.unshift({ count, label })
  }
}

const stepsWithFacts = new WeakMap<StepPart, TurnStep>()

/** Keeps unchanged steps the same objects, because turns are arranged again with every piece of a reply. */
function withFacts(step: StepPart, facts: StepFacts): TurnStep {
  const known = stepsWithFacts.get(step)
  if (known?.facts === facts) return known
  const made = { ...step, facts }
  stepsWithFacts.set(step, made)
  return made
}

function addOnce(list: string[], values: readonly string[]): void {
  if (!values.length) return
  const known = new Set(list)
  for (const value of values) {
    if (!known.has(value)) list.push(value)
    known.add(value)
  }
}

/** The tasks that a call started or sent work to. While the call is still running, the tasks that it is about to start. */
function tasksOf({ metadata, sentTasks = [], startedTasks = [], startsTask, status }: StepPart): TaskRow[] {
  const { id, createdAt } = metadata
  const row = (index: number, more: Partial<TaskRow>): TaskRow => ({
    kind: 'task',
    // The id stays the same while the task is being created, so that its card does too.
    id: `task:${id}:${index}`,
    step: id,
    startedAt: createdAt,
    ...more,
  })
  const names = startsTask?.names ?? []
  const named = (index: number) => (names[index] ? { name: names[index] } : {})
  const started = startedTasks.map((sessionId, index) => row(index, { sessionId, ...named(index) }))
  const sent = sentTasks.map(({ messageId, sessionId }, index) => row(started.length + index, { from: messageId, sessionId }))
  if (started.length || sent.length) return [...started, ...sent]
  return status === 'running' || status === 'queued' ? names.map((_, index) => row(index, named(index))) : []
}

/**
 * Removes the beginning of a text if it repeats what the turn said just before, because models sometimes start a reply again after a call.
 * Returns nothing if nothing new remains, or while a streaming text has only repeated so far.
 */
function withoutRepeat(part: TextPart, lastSaid: string): TextPart | undefined {
  if (!lastSaid) return part
  const words = part.text.trim()
  if (part.state === 'streaming' && lastSaid.startsWith(words)) return undefined
  if (!words.startsWith(lastSaid)) return part
  const rest = words.slice(lastSaid.length)
  if (rest && !isSentenceOver(lastSaid, rest)) return part
  const text = rest.trim()
  return text ? { ...part, text } : undefined
}

/**
 * Whether the repeated text was a complete sentence. A new sentence that merely begins with the same words ("No", "Note that…", "No room is
 * left") must keep its beginning.
 */
const isSentenceOver = (said: string, rest: string) =>
  /^\s*\n/.test(rest) || (/^\s/.test(rest) ? SENTENCE_END : WIDE_SENTENCE_END).test(said)
const SENTENCE_END = /[.!?:;…。！？：][\p{Pe}\p{Pf}"'*_`]*$/u
/** Punctuation that isn't followed by a space. */
const WIDE_SENTENCE_END = /[。！？：][\p{Pe}\p{Pf}*_]*$/u

/** The facts about each call, by the call's id. */
function factsOf(body: readonly TranscriptMessage[]): Map<string, StepFacts> {
  const facts = new Map<string, StepFacts>()
  for (const { parts } of body) for (const part of parts) if (part.type === 'data-stepFacts') facts.set(part.data.step, part.data)
  return facts
}

/** Finds the turn's news about apps that came after a given sign-in card. */
function newsOf(body: readonly TranscriptMessage[]): { after(card: ToolPart): TranscriptPart[] } {
  const news: TranscriptPart[] = []
  const before = new Map<ToolPart, number>()
  for (const { parts } of body)
    for (const part of parts) {
      if (part.type === 'data-appEvent') news.push(part)
      else if (part.type === 'tool-connect_app') before.set(part, news.length)
    }
  return { after: (card) => news.slice(before.get(card)) }
}
