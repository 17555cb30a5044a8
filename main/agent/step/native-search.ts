/** The fields of a streamed part that show where it belongs. */
export type SearchMark = { type: string; id?: string; toolCallId?: string; toolName?: string; providerExecuted?: boolean }

/**
 * Whether a part of a reply belongs to a search that the provider ran itself, which is neither stored nor run here. Only the call itself
 * has the provider's mark, so its first part is recognized by the tool's name and later ones by the id. Use one `nativeCallIds` set for the
 * whole reply.
 */
export function isNativeSearchPart(part: SearchMark, ownToolNames: ReadonlySet<string> | undefined, nativeCallIds: Set<string>): boolean {
  if (!ownToolNames) return false
  const isOwn = part.toolName !== undefined && ownToolNames.has(part.toolName)
  switch (part.type) {
    case 'tool-input-start':
      if (isOwn || part.id === undefined) return false
      nativeCallIds.add(part.id)
      return true
    case 'tool-input-delta':
    case 'tool-input-end':
      return part.id !== undefined && nativeCallIds.has(part.id)
    case 'tool-call':
      if (part.toolCallId === undefined) return false
      if (!part.providerExecuted) {
        nativeCallIds.delete(part.toolCallId)
        return false
      }
      break
    case 'tool-error':
    case 'tool-result':
      break
    default:
      return false
  }
  if (part.toolCallId === undefined) return false
  if (part.providerExecuted && !isOwn) nativeCallIds.add(part.toolCallId)
  return nativeCallIds.has(part.toolCallId)
}
