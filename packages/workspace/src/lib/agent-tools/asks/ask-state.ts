import type { MessageId } from '../../ids/store-id.ts'
import type { AskAnswer, Asker, AskRecord, GivenAnswer } from './ask-record.ts'

/** How far the person wrote or stopped past what their chat asked. */
export type MovedPast = {
  /** Their newest message of their own. */
  typed?: MessageId
  typedAt?: Date
  /** Their last stop. */
  stoppedAt?: Date
}

/** A chat's asks and answers, the answers in the order of the logs. */
export type AskRecords = { asks: AskRecord[]; answers: AskAnswer[]; movedPast?: MovedPast }

/** Where one ask stands, by every computer's records. */
export type AskState<Ask extends AskRecord = AskRecord> = {
  ask: Ask
  /** The sessions that no stop took off it. */
  askers: Asker[]
  /** Whether it still waits on somebody. */
  live: boolean
  /** The answer that the ask's computer takes next. */
  pending?: GivenAnswer
  /** The person answered a question in a message of their own. */
  replied?: true
  /** An answer given while the ask's computer was off, too long ago to be acted on. */
  away?: GivenAnswer
}
