import { counted } from '../../../kit/tools/counted.ts'
import { makerOfModel } from '../requests/model-maker.ts'
import { ANSWERS, didOf } from '../requests/request-words.ts'
import { modelOf, type ListedRequest, type Turn } from './timeline.ts'

/** Returns the name that the app shows for a model's id, or "" without an id. */
export type ModelName = (id: string | null) => string

export type TurnParts = {
  did?: string
  maker?: string
  model: string
  requests: string
  /** The task that was worked on. */
  task?: { chat: string; sessionId: string }
  title: string
}

/** The request that a turn is named after: the first answer in it, or else its first request. Side requests of a chat don't count. */
export const leadOf = ({ requests }: Turn): ListedRequest | undefined =>
  requests.findLast(({ purpose }) => ANSWERS.has(purpose)) ?? requests.at(-1)

export function turnParts(turn: Turn, modelName: ModelName): TurnParts {
  const requests = counted(turn.requests.length, 'request')
  const lead = leadOf(turn)
  if (!lead) return { model: '', requests, title: '' }
  const id = modelOf(lead)
  const maker = makerOfModel(id)
  const model = { model: modelName(id), requests, ...(maker !== undefined && { maker }) }
  const did = didOf(lead.purpose)
  if (lead.chatId === null) return { ...model, title: did }
  return {
    ...model,
    title: lead.chatTitle || 'Deleted chat',
    ...(!ANSWERS.has(lead.purpose) && { did }),
    ...(lead.purpose === 'task' && lead.sessionId && { task: { chat: lead.chatId, sessionId: lead.sessionId } }),
  }
}

/** A turn's row as one text, for searching. */
export function turnText(turn: Turn, modelName: ModelName): string {
  const { did, model, requests, title } = turnParts(turn, modelName)
  return [title, did, model, requests].filter(Boolean).join('\n')
}
