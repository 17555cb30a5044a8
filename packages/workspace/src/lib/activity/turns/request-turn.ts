import type { ActivityRow } from '../requests/activity-row.ts'

/** A summary of a turn's requests. */
export type RequestTurn = {
  /** When the first request began, in ISO 8601. */
  at: string
  chat?: { id: string; title?: string }
  count: number
  /** Each distinct error once, newest first. */
  failed: { error: string; count: number }[]
  models: string[]
  /** From the start of the first request to the end of the last. */
  ms: number
  purpose: string
  surface?: string
}

type TitleOf = (chatId: string) => string | undefined | Promise<string | undefined>

/** `requests` must be sorted newest first. */
export async function requestTurn(requests: readonly ActivityRow[], titleOf: TitleOf): Promise<RequestTurn> {
  const oldest = requests.at(-1)
  const began = Math.min(...requests.map(({ startedAt }) => startedAt))
  const ended = Math.max(...requests.map(({ durationMs, startedAt }) => startedAt + (durationMs ?? 0)))
  const title = oldest?.chatId != null ? await titleOf(oldest.chatId) : undefined
  const failures = requests.filter(({ status }) => status === 'failed' || status === 'limited')
  return {
    at: new Date(requests.length ? began : 0).toISOString(),
    ...(oldest?.chatId != null && { chat: { id: oldest.chatId, ...(title && { title }) } }),
    count: requests.length,
    failed: Array.from(
      Map.groupBy(failures, ({ error, status }) => error || status),
      ([error, { length: count }]) => ({ error, count }),
    ),
    models: Array.from(new Set(requests.flatMap(({ modelRequested, modelServed }) => modelServed ?? modelRequested ?? []))),
    ms: requests.length ? ended - began : 0,
    purpose: oldest?.purpose ?? 'other',
    ...(oldest?.surface != null && { surface: oldest.surface }),
  }
}
