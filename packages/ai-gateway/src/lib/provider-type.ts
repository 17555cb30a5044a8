import { z } from 'zod'
import { PROVIDERS } from './providers.ts'

/** The types of connection to a model provider, in a fixed order. */
export const AIProviderTypeSchema = z.enum(Object.keys(PROVIDERS) as (keyof typeof PROVIDERS)[])
export type AIProviderType = z.infer<typeof AIProviderTypeSchema>
