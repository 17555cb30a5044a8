import type { AskRecord, AskStage, QuestionAskRecord } from '@tesselwick/workspace/lib/agent-tools/asks/ask-record.ts'
import type { AskState } from '@tesselwick/workspace/lib/agent-tools/asks/ask-state.ts'
import { isAskedAfter } from '@tesselwick/workspace/lib/agent-tools/asks/ask-states.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { NotePart } from '../../../base/turns/session-notes.ts'
import { computerName } from '../drawn-asks.ts'
import type { Driving } from './driving.ts'
import { openSignInsOf } from './sign-ins.ts'

/** Gathers the answers of one question set, so that they reach the session together. */
const QUESTION_SET_WAKE_DEBOUNCE_MS = 300

type Closed = Extract<AskStage, { is: 'closed' }>

/**
 * Tells the sessions that wait on a closed ask how it ended. When a question completes its set, returns the wake for the whole set, which
 * is sent once the session is at rest.
 */
export async function wake(
  driving: Driving,
  chatId: ChatId,
  { ask, askers }: AskState,
  all: readonly AskState[],
): Promise<{ setWake: Promise<unknown> } | undefined> {
  if (ask.stage.is !== 'closed' || ask.stage.outcome.kind === 'left') return undefined
  const { stage } = ask
  const { wakes, workspaceRef } = driving
  const quiet = stage.quiet === true || !driving.closedHere.has(ask.id)
  const set = ask.kind === 'question' && !quiet ? ask.set : undefined
  const wakesSet = set !== undefined && ask.kind === 'question' && lastOfSet(ask, all)
  const setKey = `${chatId} ${set}`
  const underWay = wakesSet ? driving.setWakes.get(setKey) : undefined
  if (underWay) return { setWake: underWay }

  let setWake: Promise<unknown> | undefined
  const failures: unknown[] = []
  for (const { sessionId, waits } of askers) {
    try {
      if (waits && isYes(ask, stage)) continue
      if (await holdsNote(driving, chatId, sessionId, ask.id)) continue
      if (stage.outcome.kind === 'sign-in') {
        const { events, notOnCard, signIns } = stage.outcome
        const options = { ask: ask.id, quiet, ...(notOnCard && { notOnCard }), ...(signIns && { signIns }) }
        await wakes.wakeChatForApp(events, workspaceRef, chatId, options)
        continue
      }
      const part = await wakePartOf(driving, chatId, ask, stage)
      if (!part) continue
      if (quiet || (set !== undefined && !wakesSet)) await wakes.saveNote(chatId, sessionId, part)
      else if (wakesSet)
        setWake = wakes.enqueueWake({
          chatId,
          sessionId,
          part,
          workspaceRef,
          debounceMs: QUESTION_SET_WAKE_DEBOUNCE_MS,
          key: `questions:${set}`,
          merge: () => undefined,
          restingOnly: true,
        })
      else await wakes.enqueueWake({ chatId, sessionId, part, workspaceRef })
    } catch (error) {
      // If one session can't be told, still tell the others.
      failures.push(error)
    }
  }
  if (failures.length) throw failures[0]
  if (!setWake) return undefined
  driving.setWakes.set(setKey, setWake)
  const forget = () => void driving.setWakes.delete(setKey)
  setWake.then(forget, forget)
  return { setWake }
}

const isYes = (ask: AskRecord, { outcome }: Closed) =>
  ask.kind === 'permission' && ask.on !== 'page' && outcome.kind === 'permission' && outcome.data.answer !== 'declined'

async function wakePartOf(driving: Driving, chatId: ChatId, ask: AskRecord, { answer, outcome }: Closed): Promise<NotePart | undefined> {
  if (outcome.kind === 'permission') {
    const computer = answer && answer.device !== ask.device ? await computerName(ask.device, ask.device) : undefined
    return { type: 'data-permissionAnswer', data: { ...outcome.data, ...(computer !== undefined && { computer }), ask: ask.id } }
  }
  if (outcome.kind !== 'question' || ask.kind !== 'question') return undefined
  const signIns = await openSignInsOf(driving, chatId)
  const { id, partId, questions } = ask
  return { type: 'data-questionAnswer', data: { answer: outcome.answer, ask: id, partId, questions, ...(signIns && { signIns }) } }
}

/** Whether every other question of the set is closed and none of them still has to be told after this one. */
function lastOfSet(question: QuestionAskRecord, all: readonly AskState[]): boolean {
  return all.every(({ ask }) => {
    if (ask.kind !== 'question' || ask.id === question.id || ask.set !== question.set || ask.device !== question.device) return true
    return ask.stage.is === 'closed' && (ask.stage.woken === true || !isAskedAfter(ask, question))
  })
}

const ANSWER_NOTES: ReadonlySet<string> = new Set(['data-appEvent', 'data-permissionAnswer', 'data-questionAnswer'])

/** Whether an earlier process already told the session, but ended before it could record that. */
async function holdsNote({ asks }: Driving, chatId: ChatId, sessionId: SessionId, askId: string): Promise<boolean> {
  const messages = await asks.history(chatId, sessionId)
  return messages.some(
    ({ parts, role }) =>
      role === 'user' &&
      parts.some((part) => ANSWER_NOTES.has(part.type) && 'data' in part && 'ask' in part.data && part.data.ask === askId),
  )
}
