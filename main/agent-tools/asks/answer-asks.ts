import { ORPCError } from '@orpc/server'
import type { AnswerReference, PermissionAskRecord } from '@tesselwick/workspace/lib/agent-tools/asks/ask-record.ts'
import type { AskState } from '@tesselwick/workspace/lib/agent-tools/asks/ask-state.ts'
import { answerableElsewhere, isSameAnswer } from '@tesselwick/workspace/lib/agent-tools/asks/ask-states.ts'
import { isChoice, type ChooseQuestion } from '@tesselwick/workspace/lib/agent-tools/tools/choose.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { PermissionDecision, QuestionAnswer } from '@tesselwick/workspace/lib/session-message/data-parts/shared.ts'
import { captureFor } from '../../base/capture-exception.ts'
import { keepNamedInTemp, placesNamed } from '../../shell/paths/named-in-temp.ts'
import type { AskDriver } from './ask-driver.ts'
import type { ChatAsks } from './chat-asks.ts'
import { computerName, isAskOfKind } from './drawn-asks.ts'
import { forgetFilledIn } from './filled-in.ts'

// Takes what the person answers on a card. An ask of this computer is carried out before the call settles. An answer to another computer's
// ask waits in the chat's records until that computer reads it.

const REQUEST_ANSWERED = 'That request was already answered.'
const QUESTION_ANSWERED = 'That question was already answered.'

/** If the ask is this computer's, settles once the answer is carried out, and throws if that fails. */
export async function answerAsk(driver: AskDriver, chatId: ChatId, askId: string, decision: PermissionDecision): Promise<void> {
  const { asks } = driver
  const state = await livePermission(asks, chatId, askId)
  const { ask, pending } = state
  const given = { kind: 'permission', decision } as const
  const isYes = decision !== 'declined'
  if (ask.device !== asks.device) {
    const isOpen = isYes ? answerableElsewhere(state) : ask.stage.is === 'open' && !pending
    if (!isOpen) throw pending || ask.stage.is === 'taken' ? conflict() : await needsItsComputer(ask, asks)
    await asks.appendAnswer(chatId, askId, given)
    return
  }
  if (!asks.isOwn(chatId, ask)) throw notFound(REQUEST_ANSWERED)
  if (isYes && ask.stage.is === 'waiting') throw badRequest('That request is waiting on the system.')
  const answer = isYes && ask.stage.is === 'taken' ? undefined : await asks.appendAnswer(chatId, askId, given)
  await driver.driveAsks(chatId)
  const look = isYes ? driver.lookOf(askId) : undefined
  if (look) {
    await look
    await driver.driveAsks(chatId)
  }
  if (answer) await throwIfFailed(asks, chatId, askId, answer)
}

/** An ask opens again when its answer could not be carried out. */
async function throwIfFailed(asks: ChatAsks, chatId: ChatId, askId: string, answer: AnswerReference): Promise<void> {
  const failed = (await asks.chatAskStates(chatId)).find(({ ask }) => ask.id === askId)?.ask.failed
  if (failed && isSameAnswer(failed, answer)) throw new Error(failed.message)
}

export async function answerQuestionAsk(driver: AskDriver, chatId: ChatId, askId: string, answer: QuestionAnswer): Promise<void> {
  const { asks } = driver
  const state = await liveAsk(asks, chatId, askId)
  if (!state || !isAskOfKind(state, 'question') || !answerableElsewhere(state)) throw notFound(QUESTION_ANSWERED)
  const { length } = state.ask.questions
  if (answer.replies.length !== length)
    throw badRequest(`The card asks ${length} questions, and the answer has ${answer.replies.length} replies.`)
  await asks.adopt(chatId, state.ask)
  const given = await asks.appendAnswer(chatId, askId, { kind: 'question', answer })
  await forgetFilledIn(chatId, state.ask.questions).catch(captureFor('answer-asks'))
  if (state.ask.device !== asks.device) return
  await keepNamedInTemp(chatId, ownWords(answer, state.ask.card).flatMap(placesNamed)).catch(captureFor('answer-asks'))
  await driver.driveAsks(chatId)
  await throwIfFailed(asks, chatId, askId, given)
}

/** What the person wrote themselves on a card. The agent wrote the choices. */
function ownWords({ note = '', replies }: QuestionAnswer, card: readonly ChooseQuestion[] = []): string[] {
  const written = card.flatMap(({ choices }, index) => {
    const reply = replies[index]
    return reply && 'picked' in reply ? reply.picked.filter((each) => !isChoice(each, choices)) : []
  })
  return [...written, note]
}

/** Handles "Not now" on a sign-in card, from any computer. Only the ask's own computer can sign in. */
export async function declineSignInAsk(driver: AskDriver, chatId: ChatId, askId: string): Promise<void> {
  const { asks } = driver
  const state = await liveAsk(asks, chatId, askId)
  if (state?.ask.kind !== 'sign-in' || !answerableElsewhere(state)) throw notFound(REQUEST_ANSWERED)
  await asks.adopt(chatId, state.ask)
  await asks.appendAnswer(chatId, askId, { kind: 'sign-in', decision: 'declined' })
  if (state.ask.device === asks.device) await driver.driveAsks(chatId)
}

/** Returns a permission of this computer that waits on the operating system, so that the person can act on it here. */
export async function ownWaitingAsk(asks: ChatAsks, chatId: ChatId, askId: string) {
  const { ask } = await livePermission(asks, chatId, askId)
  if (ask.device !== asks.device) throw await needsItsComputer(ask, asks)
  const { stage } = ask
  if (stage.is !== 'waiting') throw badRequest("That request isn't waiting on the system.")
  return { ...ask, stage }
}

const liveAsk = async (asks: ChatAsks, chatId: ChatId, askId: string): Promise<AskState | undefined> =>
  (await asks.chatAskStates(chatId)).find(({ ask, live }) => live && ask.id === askId)

async function livePermission(asks: ChatAsks, chatId: ChatId, askId: string): Promise<AskState<PermissionAskRecord>> {
  const state = await liveAsk(asks, chatId, askId)
  if (!state || !isAskOfKind(state, 'permission')) throw notFound(REQUEST_ANSWERED)
  return state
}

const notFound = (message: string) => new ORPCError('NOT_FOUND', { message })
const badRequest = (message: string) => new ORPCError('BAD_REQUEST', { message })
const conflict = () => new ORPCError('CONFLICT', { message: REQUEST_ANSWERED })
const needsItsComputer = async ({ device }: PermissionAskRecord, asks: ChatAsks) =>
  badRequest(`That request needs answering on ${await computerName(device, asks.device)}.`)
