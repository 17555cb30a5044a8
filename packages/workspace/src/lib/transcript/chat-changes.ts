import type { ChatChange } from '../session-message/data-parts/turn-notes.ts'

// The texts of the card that says what a turn did to other chats.

type ChatChangeGroup = {
  key: string
  verb: string
  /** Only when chats were moved: the new project, or null if they were removed from theirs. */
  project?: string | null
  changes: ChatChange[]
}

/** Groups changes by what was done, in the order in which each kind first happened. */
function chatChangeGroups(changes: readonly ChatChange[]): ChatChangeGroup[] {
  const groups = new Map<string, ChatChangeGroup>()
  for (const change of changes) {
    const group = groupOf(change)
    const known = groups.get(group.key)
    if (known) known.changes.push(change)
    else groups.set(group.key, { ...group, changes: [change] })
  }
  return [...groups.values()]
}

function groupOf(change: ChatChange): Omit<ChatChangeGroup, 'changes'> {
  switch (change.field) {
    case 'title':
      return { key: 'title', verb: 'Renamed' }
    case 'archived':
      return change.after ? { key: 'archived', verb: 'Archived' } : { key: 'unarchived', verb: 'Unarchived' }
    case 'starred':
      return change.after ? { key: 'starred', verb: 'Starred' } : { key: 'unstarred', verb: 'Unstarred' }
    case 'project':
      return { key: `project:${change.after ?? ''}`, verb: change.after === null ? 'Removed' : 'Moved', project: change.after }
  }
}

export function chatChangesHeading(changes: readonly ChatChange[]): string {
  const count = new Set(changes.map(({ chat }) => chat)).size
  const chats = count === 1 ? 'a chat' : `${count} chats`
  const [group, ...others] = chatChangeGroups(changes)
  if (!group || others.length) return `Organized ${chats}`
  if (group.project === null) return `Removed ${chats} from ${count === 1 ? 'its project' : 'their projects'}`
  return `${group.verb} ${chats}`
}
