import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'

type MemoryGroup<Memory> = {
  /** The chat that saved them. */
  chat?: ChatId
  /** The name of the first memory, as the group's key. */
  key: string
  memories: Memory[]
  /** When the latest of them was saved. */
  newest: number
}

/** Groups consecutive memories that the same chat saved on the same day. Keeps the order of the list. */
export function groupMemories<Memory extends { name: string; at: number; chat?: ChatId }>(
  memories: readonly Memory[],
): MemoryGroup<Memory>[] {
  const groups: MemoryGroup<Memory>[] = []
  for (const memory of memories) {
    const group = groups.at(-1)
    const before = group?.memories.at(-1)
    if (group && before && before.chat === memory.chat && dayOf(before) === dayOf(memory)) {
      group.memories.push(memory)
      group.newest = Math.max(group.newest, memory.at)
    } else groups.push({ ...(memory.chat && { chat: memory.chat }), key: memory.name, memories: [memory], newest: memory.at })
  }
  return groups
}

const dayOf = ({ at }: { at: number }) => new Date(at).toDateString()
