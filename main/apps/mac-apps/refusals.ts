import { z } from 'zod'

/** Ends a tool's call with a message for the agent. */
export class ToolRefusal extends Error {}

/** Ends a tool's call because macOS blocked access: it refused, or its own question stayed on the screen until the call gave up. */
export class MacosRefused extends Error {
  readonly reason: MacosRefusal['reason']
  constructor(reason: MacosRefusal['reason'], message: string) {
    super(message)
    this.reason = reason
  }
}

/** How macOS blocked access to another app, as a tool's result reports it. */
const MacosRefusalSchema = z.object({ bundleId: z.string().min(1), reason: z.enum(['denied', 'timed-out']) })
export type MacosRefusal = z.infer<typeof MacosRefusalSchema>

/** The key in a result's `_meta`. */
export const MACOS_REFUSAL_META = 'tesselwick.app/macos-refusal'

const RefusedMetaSchema = z.object({ [MACOS_REFUSAL_META]: MacosRefusalSchema })

/** The macOS refusal in a result, if any. Use it only for servers that ship with the app: others could name any app. */
export const macosRefusalIn = (meta: unknown): MacosRefusal | undefined => RefusedMetaSchema.safeParse(meta).data?.[MACOS_REFUSAL_META]
