/*
 * Lets windows follow and steer a `PageCaptures` object, and holds no state of its own. The live
 * procedure reads `captures.list` and is tied to the 'browser.captures-changed' event, so a change
 * that isn't published there doesn't prompt a new read. The other procedures check their input
 * against a schema and hand it on to `captures`.
 */
import { z } from 'zod'
import { CAPTURE_ANSWERS, CAPTURE_KINDS, CAPTURE_SETTINGS } from '../../../src/shared/browser/captures.ts'
import { distinct, liveRead } from '../../base/live-read.ts'
import { procedure } from '../../base/procedures.ts'
import { publisher } from '../../base/publisher.ts'
import type { PageCaptures } from './page-captures.ts'

/**
 * The base that the procedures with input use or extend. It proves only that the id is a string,
 * so `captures` can receive an id that no page has.
 */
const TargetSchema = z.object({ targetId: z.string() })
/**
 * A name of more than 1000 characters isn't shortened: it fails the input, and the answer never
 * reaches `captures`.
 */
const DeviceNameSchema = z.string().max(1000).optional()

/** The procedures by which windows show microphone and camera use and pass on the person's decisions. */
export const createCaptureProcedures = (captures: PageCaptures) => ({
  live: {
    captures: procedure.handler(({ signal }) =>
      distinct(
        liveRead({
          changes: [(onChange) => publisher.subscribe('browser.captures-changed', onChange)],
          read: captures.list,
          signal,
        }),
      ),
    ),
  },
  setPageCaptureSetting: procedure
    .input(TargetSchema.extend({ type: z.enum(CAPTURE_KINDS), setting: z.enum(CAPTURE_SETTINGS) }))
    .handler(({ input: { setting, targetId, type } }) => captures.setSiteCapture(targetId, type, setting)),
  answerPageCaptureAsk: procedure
    .input(
      TargetSchema.extend({
        answer: z.enum(CAPTURE_ANSWERS),
        devices: z.object({ audio: DeviceNameSchema, video: DeviceNameSchema }).default({}),
      }),
    )
    .handler(({ input: { answer, devices, targetId } }) => captures.answerAsk(targetId, answer, devices)),
  stopPageCapture: procedure.input(TargetSchema).handler(({ input }) => captures.stopCapture(input.targetId)),
  pausePageCapture: procedure
    .input(TargetSchema.extend({ paused: z.boolean() }))
    .handler(({ input: { paused, targetId } }) => captures.pauseCapture(targetId, paused)),
  allowPageCapture: procedure.input(TargetSchema).handler(({ input }) => captures.allowCapture(input.targetId)),
})
