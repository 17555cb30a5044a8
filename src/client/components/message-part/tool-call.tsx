import type { ToolCardProps } from '../transcript/contexts.ts'
import { late } from '../late.tsx'

/** The content of an open step for a call. Loaded late. */
export const ToolCallBody = late<ToolCardProps>(async () => (await import('./tool-call-body.tsx')).ToolCallBody)
