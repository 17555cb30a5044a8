import type { ToolCardProps } from '../transcript/contexts.ts'
import { late } from '../late.tsx'

/** A call as an opened step shows it, by the card of its tool. */
export const ToolCallBody = late<ToolCardProps>(async () => (await import('./tool-call-body.tsx')).ToolCallBody)
