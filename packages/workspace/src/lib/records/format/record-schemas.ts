import { jsonOf } from '@tesselwick/shared/json-of.ts'
import { z } from 'zod'
import { isRecord } from '@tesselwick/shared/is-record.ts'
import { AskAnswerGivenSchema, AskRecordSchema } from '../../agent-tools/asks/ask-record.ts'
import { DeviceIdSchema } from '../../ids/device-id.ts'
import { ChatIdSchema } from '../../ids/folder-name.ts'
import { StoreId } from '../../ids/store-id.ts'
import { DateSchema } from '../../session-message/date.ts'
import { MESSAGE_DATE_KEYS, SessionMessage } from '../../session-message/message.ts'
import { PART_DATE_KEYS, SessionMessagePart } from '../../session-message/part.ts'

// A chat's records. Its logs and settings files have one JSON object per line.

/** Every record has the time at which it was made and its number within the file. */
const common = { at: DateSchema, seq: z.int().nonnegative() }

export const LOG_FORMAT = 1

/** The most bytes that are read to find a log's first line. */
export const HEADER_BYTES = 16384

/** The first line of a log. What it says about the session is the same in all of the session's logs. */
export const HeaderSchema = z.object({
  t: z.literal('session'),
  ...common,
  format: z.literal(LOG_FORMAT),
  /** The version of the app that began this log. */
  app: z.string(),
  chat: ChatIdSchema,
  createdAt: DateSchema,
  device: DeviceIdSchema,
  id: StoreId.SessionSchema,
  /** For a task: the session that started it, and the latest message of that session at the time. */
  parent: StoreId.SessionSchema.optional(),
  forkedAt: StoreId.MessageSchema.optional(),
  handle: z.string().optional(),
  /** The session's first title. */
  startedAs: z.string().optional(),
  /** How much this device had read of the session's other logs when it created this one, by stem. */
  continues: z.record(z.string(), z.int().nonnegative()).optional(),
})

/** Whether a reset of the context window also applies to a model that was used later. */
const RolloverVerdictSchema = z.object({ lifted: z.boolean(), usableTokens: z.number().optional() })

const LOG_RECORDS = {
  session: HeaderSchema,
  message: z.object({
    t: z.literal('message'),
    ...common,
    message: z.preprocess(withMetadataDates(MESSAGE_DATE_KEYS), SessionMessage.Schema),
  }),
  /** The current version of a part. A later record with the same id replaces it. */
  part: z.object({
    t: z.literal('part'),
    ...common,
    part: z.preprocess(withMetadataDates(PART_DATE_KEYS), SessionMessagePart.RecordSchema),
  }),
  /** Messages that were deleted for good. */
  retract: z.object({ t: z.literal('retract'), ...common, messages: z.array(StoreId.MessageSchema) }),
  /** Where the context window was last reset. */
  rollover: z.object({
    t: z.literal('rollover'),
    ...common,
    after: StoreId.MessageSchema,
    usableTokens: z.number().optional(),
    windows: z.record(z.string(), RolloverVerdictSchema).optional(),
  }),
  /** Who stopped the turn. This applies until the person writes again. */
  stop: z.object({ t: z.literal('stop'), ...common, by: z.enum(['person', 'agent', 'app']) }),
  /** All hosts that the session's browser has visited. */
  sites: z.object({ t: z.literal('sites'), ...common, visited: z.array(z.string()) }),
  ask: z.object({ t: z.literal('ask'), ...common, ask: AskRecordSchema }),
  /** This device's answer to an ask, which may be another device's. */
  answer: z.object({ t: z.literal('answer'), ...common, ask: z.string(), given: AskAnswerGivenSchema, givenAt: DateSchema.optional() }),
}

const setting = { t: z.literal('set'), ...common, session: StoreId.SessionSchema, device: DeviceIdSchema }
const yesOrNo = z.boolean()
const SettingSchema = z.discriminatedUnion('field', [
  z.object({ ...setting, field: z.literal('title'), value: z.object({ text: z.string(), auto: z.boolean() }) }),
  z.object({ ...setting, field: z.literal('starred'), value: yesOrNo }),
  z.object({ ...setting, field: z.literal('archived'), value: yesOrNo }),
  z.object({ ...setting, field: z.literal('unread'), value: z.enum(['marked', 'new']).nullable() }),
  z.object({ ...setting, field: z.literal('project'), value: z.string().nullable() }),
  /** Set if an agent, rather than the person, chose the chat's project. */
  z.object({ ...setting, field: z.literal('projectBy'), value: z.literal('agent').nullable() }),
  /** The deleted project that the chat was in. It returns there if the project is put back. */
  z.object({ ...setting, field: z.literal('formerProject'), value: z.string().nullable() }),
  z.object({ ...setting, field: z.literal('model'), value: z.string() }),
  /** An id from the moment when the person last had the agent run again without writing to it. */
  z.object({ ...setting, field: z.literal('askedAgain'), value: StoreId.MessageSchema }),
])

export type LogHeader = z.output<typeof HeaderSchema>
export type LogRecord = z.output<(typeof LOG_RECORDS)[keyof typeof LOG_RECORDS]>
export type SettingRecord = z.output<typeof SettingSchema>
type ChatRecord = LogRecord | SettingRecord

type WithoutSeq<Each> = Each extends unknown ? Omit<Each, 'seq'> : never
/** A record to write. The writer adds its number. */
export type NewRecord = WithoutSeq<ChatRecord>

/** Parses a line of a log. Returns nothing if it is damaged or was written by a later build. */
export function readLogLine(line: string): LogRecord | undefined {
  const value = parsed(line)
  const kind = value?.t
  if (typeof kind !== 'string' || !Object.hasOwn(LOG_RECORDS, kind)) return undefined
  return LOG_RECORDS[kind as keyof typeof LOG_RECORDS].safeParse(value).data
}

/** Whether this is the header of a log whose records only a later build understands. */
export function isLaterHeader(line: string): boolean {
  const { format, t } = parsed(line) ?? {}
  return t === 'session' && typeof format === 'number' && format > LOG_FORMAT
}

/** Parses a line of a settings file, like `readLogLine`. */
export function readSettingsLine(line: string): SettingRecord | undefined {
  return SettingSchema.safeParse(parsed(line)).data
}

function parsed(line: string): Record<string, unknown> | undefined {
  const value = jsonOf(line)
  return typeof value === 'object' && value !== null ? (value as Record<string, unknown>) : undefined
}

/**
 * Converts dates from text in these metadata fields, for schemas that expect dates. Text that isn't a date stays as it is, and the schema
 * refuses it.
 */
function withMetadataDates(keys: readonly string[]) {
  return (value: unknown): unknown => {
    if (!isRecord(value) || !isRecord(value.metadata)) return value
    const metadata = { ...value.metadata }
    for (const key of keys) {
      const text = metadata[key]
      if (typeof text === 'string') metadata[key] = DateSchema.safeParse(text).data ?? text
    }
    return { ...value, metadata }
  }
}
