import { joinedMidTurn } from '../../session-message/predicates.ts'
import type { TranscriptMessage } from '../transcript-message.ts'
import type { ProviderWait, TurnLive, TurnRow } from './turn.ts'

/** What a running turn is doing. Undefined if the last row is a task card, which says so itself. */
export function liveOf(rows: readonly TurnRow[], body: readonly TranscriptMessage[], first: TranscriptMessage): TurnLive | undefined {
  const row = rows.findLast(({ kind }) => kind !== 'note')
  const silentSince = body.at(-1)?.metadata.silentSince
  if (row?.kind === 'task' && !silentSince) return undefined
  if (row?.kind === 'text' && row.part.state === 'streaming' && !silentSince) return { kind: 'writing' }
  const words = thoughtOf(body)
  const thought = words === undefined ? {} : { thought: words }
  if (row?.kind === 'activity' && !silentSince) return { kind: 'activity', activityId: row.id, ...thought }
  const waitsFor = providerWaitOf(body)
  const since = silentSince ?? lastEventAt(body) ?? first.metadata.createdAt
  return { kind: 'thinking', since, ...thought, ...(waitsFor && { waitsFor }) }
}

/** Whether the turn is waiting because its provider is down, limits requests or is silent. This ends as soon as it replies again. */
function providerWaitOf(body: readonly TranscriptMessage[]): ProviderWait | undefined {
  const last = body.at(-1)
  if (last?.metadata.silentSince) return providerOf(last)
  const isAsking = last?.role === 'assistant' && !last.metadata.error && !last.parts.length
  const failed = isAsking ? body.at(-2) : last
  const { error, retryAt } = failed?.metadata ?? {}
  if (!failed || !error || !retryAt || (error.classification !== 'rate-limit' && error.classification !== 'transient')) return undefined
  return { error, ...providerOf(failed), ...(!isAsking && { until: retryAt }) }
}

function providerOf({ metadata: { aiGatewayModel, providerAsked } }: TranscriptMessage): Pick<ProviderWait, 'provider' | 'providerName'> {
  const provider = aiGatewayModel?.params?.provider ?? providerAsked
  const providerName = aiGatewayModel?.providerName
  return { ...(provider && { provider }), ...(providerName && { providerName }) }
}

/** The text of the current thought. Only the newest message can contain it. */
function thoughtOf(body: readonly TranscriptMessage[]): string | undefined {
  const part = body.at(-1)?.parts.findLast(({ type }) => type === 'step')
  return part?.type === 'step' && part.tool === 'reasoning' && part.status === 'running' ? part.explanation : undefined
}

/** When something in the messages last began or ended. Ignores thoughts. */
export function lastEventAt(messages: readonly TranscriptMessage[]): Date | undefined {
  let last: Date | undefined
  const see = (time: Date | undefined) => {
    if (time && !(last && last >= time)) last = time
  }
  for (const { metadata, parts, role } of messages) {
    see(metadata.createdAt)
    if (role === 'assistant') see(metadata.finishedAt)
    for (const part of parts) if (part.type !== 'step' || part.tool !== 'reasoning') see(part.metadata.endedAt)
  }
  return last
}

/** How long the agent worked, up to its last call. Leaves out the time in which it waited for the person or for news. */
export function workedMsOf(first: TranscriptMessage, body: readonly TranscriptMessage[]): number {
  let worked = 0
  let from = first.metadata.createdAt.getTime()
  let until = from
  for (const message of body) {
    const { metadata, parts, role } = message
    if (role === 'user' && !joinedMidTurn(message)) {
      worked += until - from
      from = until = metadata.createdAt.getTime()
    }
    for (const part of parts) if (part.type === 'step' && part.metadata.endedAt) until = Math.max(until, part.metadata.endedAt.getTime())
  }
  return worked + until - from
}
