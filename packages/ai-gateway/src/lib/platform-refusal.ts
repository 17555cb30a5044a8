import { z } from 'zod'

/** How our platform words a refusal. An error without `code` is a provider's own, passed on. */
export const PlatformRefusalBodySchema = z.object({
  error: z.looseObject({ code: z.string(), message: z.string() }),
})

/** A request that our platform turned away. */
export type PlatformRefusal = {
  /** Milliseconds since the epoch. */
  at: number
  code: string
  /** What else the platform said. */
  details: Record<string, unknown>
  message: string
  path: string
  retryAfterSeconds?: number
  status: number
}
