import { jsonOf } from '@tesselwick/shared/json-of.ts'
import { z } from 'zod'

const text = z.string()
const count = z.number().int()

const RequestStatusSchema = z.enum(['finished', 'failed', 'limited', 'stopped'])
const RequestKindSchema = z.enum(['language', 'decision', 'image', 'search'])

/** One request to a model. Never contains prompts or replies. */
export const ActivityRowSchema = z.object({
  /** A ULID made from the time at which the request began. */
  id: text,
  startedAt: count,
  durationMs: count.nullable(),
  /** `limited`: the provider refused the request because the person's allowance is used up. */
  status: RequestStatusSchema,
  error: text.nullable(),
  finishReason: text.nullable(),
  kind: RequestKindSchema,
  purpose: text,
  sessionId: text.nullable(),
  chatId: text.nullable(),
  /** Where the request came from, if it belongs to no chat. */
  surface: text.nullable(),
  connectionType: text.nullable(),
  connectionName: text.nullable(),
  modelRequested: text.nullable(),
  /** The model that replied, if it isn't the requested one. */
  modelServed: text.nullable(),
  responseId: text.nullable(),
  inputTokens: count.nullable(),
  cacheReadTokens: count.nullable(),
  cacheWriteTokens: count.nullable(),
  outputTokens: count.nullable(),
  reasoningTokens: count.nullable(),
  totalTokens: count.nullable(),
  /** The computer that made the request. */
  device: text,
  imageQuality: text.nullable(),
})
export type ActivityRow = z.infer<typeof ActivityRowSchema>

const LineSchema = z.object({
  id: text,
  at: z.iso.datetime(),
  ms: count.optional(),
  status: RequestStatusSchema,
  error: text.optional(),
  finish: text.optional(),
  kind: RequestKindSchema,
  purpose: text,
  chat: text.optional(),
  session: text.optional(),
  surface: text.optional(),
  connection: z.object({ name: text.optional(), type: text.optional() }).optional(),
  model: z.object({ requested: text.optional(), served: text.optional() }).optional(),
  imageQuality: text.optional(),
  responseId: text.optional(),
  tokens: z
    .object({
      cacheRead: count.optional(),
      cacheWrite: count.optional(),
      input: count.optional(),
      output: count.optional(),
      reasoning: count.optional(),
      total: count.optional(),
    })
    .optional(),
})

/** The request as a line of its month's file. The computer is left out, because the folder names it. */
export function activityLine(row: ActivityRow): string {
  return JSON.stringify({
    id: row.id,
    at: new Date(row.startedAt).toISOString(),
    ms: row.durationMs ?? undefined,
    status: row.status,
    error: row.error ?? undefined,
    finish: row.finishReason ?? undefined,
    kind: row.kind,
    purpose: row.purpose,
    chat: row.chatId ?? undefined,
    session: row.sessionId ?? undefined,
    surface: row.surface ?? undefined,
    connection: filled({ name: row.connectionName, type: row.connectionType }),
    model: filled({ requested: row.modelRequested, served: row.modelServed }),
    imageQuality: row.imageQuality ?? undefined,
    responseId: row.responseId ?? undefined,
    tokens: filled({
      cacheRead: row.cacheReadTokens,
      cacheWrite: row.cacheWriteTokens,
      input: row.inputTokens,
      output: row.outputTokens,
      reasoning: row.reasoningTokens,
      total: row.totalTokens,
    }),
  })
}

function filled(fields: Record<string, string | number | null>) {
  const given = Object.entries(fields).filter(([, value]) => value !== null)
  return given.length ? Object.fromEntries(given) : undefined
}

/** Reads a line back; returns nothing if it is damaged. */
export function rowOf(line: string, device: string): ActivityRow | undefined {
  const read = readLine(line)
  if (!read) return undefined
  const { at, chat, connection, finish, model, ms, session, tokens, ...same } = read
  return {
    id: same.id,
    startedAt: Date.parse(at),
    durationMs: ms ?? null,
    status: same.status,
    error: same.error ?? null,
    finishReason: finish ?? null,
    kind: same.kind,
    purpose: same.purpose,
    sessionId: session ?? null,
    chatId: chat ?? null,
    surface: same.surface ?? null,
    connectionType: connection?.type ?? null,
    connectionName: connection?.name ?? null,
    modelRequested: model?.requested ?? null,
    modelServed: model?.served ?? null,
    responseId: same.responseId ?? null,
    inputTokens: tokens?.input ?? null,
    cacheReadTokens: tokens?.cacheRead ?? null,
    cacheWriteTokens: tokens?.cacheWrite ?? null,
    outputTokens: tokens?.output ?? null,
    reasoningTokens: tokens?.reasoning ?? null,
    totalTokens: tokens?.total ?? null,
    device,
    imageQuality: same.imageQuality ?? null,
  }
}

function readLine(line: string) {
  return LineSchema.safeParse(jsonOf(line)).data
}
