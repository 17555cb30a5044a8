import { z } from 'zod'

/** Ends a tool's call with words for the agent. */
export class ToolRefusal extends Error {}

/** Ends a tool's call because macOS kept the app out: it said no, or its own question was on the screen until the call gave up. */
export class MacosRefused extends Error {
  readonly reason: MacosRefusal['reason']
  constructor(reason: MacosRefusal['reason'], message: string) {
    super(message)
    this.reason = reason
  }
}

/** How macOS kept the app out of another one, as a tool's result tells it. */
const MacosRefusalSchema = z.object({ bundleId: z.string().min(1), reason: z.enum(['denied', 'timed-out']) })
export type MacosRefusal = z.infer<typeof MacosRefusalSchema>

/** Where a result's `_meta` has it. */
export const MACOS_REFUSAL_META = 'tesselwick.app/macos-refusal'

const RefusedMetaSchema = z.object({ [MACOS_REFUSAL_META]: MacosRefusalSchema })

/** The refusal that a result names. Only for results of the servers that ship with the app: others could name any app. */
export const macosRefusalIn = (meta: unknown): MacosRefusal | undefined => RefusedMetaSchema.safeParse(meta).data?.[MACOS_REFUSAL_META]
