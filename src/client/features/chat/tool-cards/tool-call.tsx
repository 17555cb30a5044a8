import type { ToolCardProps } from '../../../common/chats/contexts.ts'
import { late } from '../../../kit/ui/late.tsx'

/** The content of an open step for a call. Loaded late. */
export const ToolCallBody = late<ToolCardProps>(async () => (await import('./tool-call-body.tsx')).ToolCallBody)
