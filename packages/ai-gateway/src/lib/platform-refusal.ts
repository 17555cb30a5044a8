import { z } from 'zod'

/** The body of a refusal by our platform. An error without `code` is a provider's own, passed on. */
export const PlatformRefusalBodySchema = z.object({
  error: z.looseObject({ code: z.string(), message: z.string() }),
})

/** A request that our platform turned away. */
export type PlatformRefusal = {
  /** Milliseconds since the epoch. */
  at: number
  code: string
  /** Everything else that the platform sent. */
  details: Record<string, unknown>
  message: string
  path: string
  retryAfterSeconds?: number
  status: number
}
