import { ORPCError } from '@orpc/client'
import { pathOf, type AttachedItem } from '../../../../common/attachments/attached-item.ts'

/** What a message couldn't take along, with the reason in words that follow its name. Pasted content has no path. */
type NotTaken = { name: string; path?: string; reason: string }

/** Notes on the attachments of a message that couldn't be sent which of them were the reason. */
export function withReasons(items: readonly AttachedItem[], failure: unknown): AttachedItem[] {
  const left = failure instanceof ORPCError && failure.code === 'NOT_TAKEN' ? (failure.data as NotTaken[]) : []
  return items.map(({ notTaken: _earlier, ...item }) => {
    const its = left.find(({ name, path }) => (path === undefined ? 'content' in item && item.name === name : path === pathOf(item)))
    return its ? { ...item, notTaken: its.reason } : item
  })
}
