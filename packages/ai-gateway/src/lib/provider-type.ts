import { z } from 'zod'
import { PROVIDERS } from './providers.ts'

/** The kinds of connection to a provider of models, in a fixed order. */
export const AIProviderTypeSchema = z.enum(Object.keys(PROVIDERS) as (keyof typeof PROVIDERS)[])
export type AIProviderType = z.infer<typeof AIProviderTypeSchema>
