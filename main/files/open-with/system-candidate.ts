import { z } from 'zod'

/** A program that can open something, as the system lists it. */
export const SystemCandidateSchema = z.object({ appName: z.string(), appPath: z.string(), bundleId: z.string(), isDefault: z.boolean() })
export type SystemCandidate = z.infer<typeof SystemCandidateSchema>
