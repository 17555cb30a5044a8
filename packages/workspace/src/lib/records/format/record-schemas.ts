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

// A chat's records: one JSON object on each line of its logs and settings files.

/** Of every record: when it was made, and its number within its file. */
const common = { at: DateSchema, seq: z.int().nonnegative() }

export const LOG_FORMAT = 1

/** The most bytes that are read to find a log's first line. */
export const HEADER_BYTES = 16384

/** A log's first line. What concerns the session is the same in each of its logs; the rest is the log's own. */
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
  /** For a task: the session it was forked from, and its message at which it was. */
  parent: StoreId.SessionSchema.optional(),
  forkedAt: StoreId.MessageSchema.optional(),
  handle: z.string().optional(),
  /** The title with which the session began. */
  startedAs: z.string().optional(),
  /** How far this device had read the session's other logs when it began this one, by their stems. */
  continues: z.record(z.string(), z.int().nonnegative()).optional(),
})

/** Whether a reset of the context window holds for a model that was asked since. */
const RolloverVerdictSchema = z.object({ lifted: z.boolean(), usableTokens: z.number().optional() })

const LOG_RECORDS = {
  session: HeaderSchema,
  message: z.object({
    t: z.literal('message'),
    ...common,
    message: z.preprocess(withMetadataDates(MESSAGE_DATE_KEYS), SessionMessage.Schema),
  }),
  /** One part as it now stands; a later record of its id takes its place. */
  part: z.object({
    t: z.literal('part'),
    ...common,
    part: z.preprocess(withMetadataDates(PART_DATE_KEYS), SessionMessagePart.RecordSchema),
  }),
  /** Messages taken out for good; their ids are never used again. */
  retract: z.object({ t: z.literal('retract'), ...common, messages: z.array(StoreId.MessageSchema) }),
  /** Where the context window was last reset. */
  rollover: z.object({
    t: z.literal('rollover'),
    ...common,
    after: StoreId.MessageSchema,
    usableTokens: z.number().optional(),
    windows: z.record(z.string(), RolloverVerdictSchema).optional(),
  }),
  /** Who stopped the turn; it holds until the person writes again. */
  stop: z.object({ t: z.literal('stop'), ...common, by: z.enum(['person', 'agent', 'app']) }),
  /** All hosts that the session's browser has been on. */
  sites: z.object({ t: z.literal('sites'), ...common, visited: z.array(z.string()) }),
  ask: z.object({ t: z.literal('ask'), ...common, ask: AskRecordSchema }),
  /** This device's answer to an ask of any device. */
  answer: z.object({ t: z.literal('answer'), ...common, ask: z.string(), given: AskAnswerGivenSchema }),
}

const setting = { t: z.literal('set'), ...common, session: StoreId.SessionSchema, device: DeviceIdSchema }
const yesOrNo = z.boolean()
const SettingSchema = z.discriminatedUnion('field', [
  z.object({ ...setting, field: z.literal('title'), value: z.object({ text: z.string(), auto: z.boolean() }) }),
  z.object({ ...setting, field: z.literal('starred'), value: yesOrNo }),
  z.object({ ...setting, field: z.literal('archived'), value: yesOrNo }),
  z.object({ ...setting, field: z.literal('unread'), value: z.enum(['marked', 'new']).nullable() }),
  z.object({ ...setting, field: z.literal('project'), value: z.string().nullable() }),
  /** Whoever filed the chat, where that was not the person. */
  z.object({ ...setting, field: z.literal('projectBy'), value: z.literal('agent').nullable() }),
  z.object({ ...setting, field: z.literal('model'), value: z.string() }),
])

export type LogHeader = z.output<typeof HeaderSchema>
export type LogRecord = z.output<(typeof LOG_RECORDS)[keyof typeof LOG_RECORDS]>
export type SettingRecord = z.output<typeof SettingSchema>
type ChatRecord = LogRecord | SettingRecord

type WithoutSeq<Each> = Each extends unknown ? Omit<Each, 'seq'> : never
/** A record to be written; its writer numbers it. */
export type NewRecord = WithoutSeq<ChatRecord>

/** A line of a log, or nothing for one that is damaged or of a later build. */
export function readLogLine(line: string): LogRecord | undefined {
  const value = parsed(line)
  const kind = value?.t
  if (typeof kind !== 'string' || !Object.hasOwn(LOG_RECORDS, kind)) return undefined
  return LOG_RECORDS[kind as keyof typeof LOG_RECORDS].safeParse(value).data
}

/** A line of a settings file, or nothing. */
export function readSettingsLine(line: string): SettingRecord | undefined {
  return SettingSchema.safeParse(parsed(line)).data
}

function parsed(line: string): Record<string, unknown> | undefined {
  // Half a line, say, that a write left when it was cut short.
  const value = jsonOf(line)
  return typeof value === 'object' && value !== null ? (value as Record<string, unknown>) : undefined
}

/**
 * Makes times of the metadata fields that hold one as text, ahead of a schema that wants times. Text
 * that is no time stays, for the schema to refuse.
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
