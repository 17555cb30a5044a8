/*
 * Walks a transcript once and works out, for each message from the user, how the project and the
 * workspace's instructions differ from what earlier messages carried. Two running values hold what
 * was last seen, so the messages must come oldest first and start at the beginning of the chat.
 * The result has an entry only for messages with a change. A reader wraps the walk for repeated
 * calls, and a last step turns project changes into lines of text.
 */
import type { MessageId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { DataParts } from '@tesselwick/workspace/lib/session-message/data-parts/catalogue.ts'
import type { TranscriptMessage } from '@tesselwick/workspace/lib/transcript/transcript-message.ts'
import { shareEqualDeep } from '../../../../kit/tools/share-equal-deep.ts'
import { createMessagesReader } from './read-messages.ts'

type ProjectPicture = NonNullable<DataParts['project']['project']>
type Instructions = 'updated' | 'cleared'
export type ProjectChange =
  | { kind: 'filed' | 'unfiled'; project: ProjectPicture }
  | { kind: 'project'; project: ProjectPicture; foldersAdded: number; foldersRemoved: number; instructions?: Instructions }
export type InstructionsChange = ProjectChange | { kind: 'workspace'; instructions: Instructions }

type Read = Pick<TranscriptMessage, 'id' | 'parts' | 'role'>

/** Like `instructionsChanges`, but keeps the same object for changes that stay the same. */
export const createInstructionsReader = () =>
  createMessagesReader<ReadonlyMap<MessageId, readonly InstructionsChange[]>>(
    ({ role }) => role === 'user',
    (messages, before) => new Map(Array.from(instructionsChanges(messages), ([id, own]) => [id, shareEqualDeep(before?.get(id), own)])),
  )

const changed = (now: string): Instructions => (now ? 'updated' : 'cleared')

/**
 * Finds the changed instructions that each of the person's messages told the agent. Every message carries the complete instructions, so
 * this compares it with the one before. Those at the start of the chat don't count as a change.
 */
export function instructionsChanges(messages: readonly Read[]): Map<MessageId, InstructionsChange[]> {
  const found = new Map<MessageId, InstructionsChange[]>()
  // Undefined means that no message has carried a project yet; null means that one said the chat
  // is in none.
  let project: ProjectPicture | null | undefined
  let workspace: string | undefined
  let isLater = false
  for (const { id, parts, role } of messages) {
    if (role !== 'user') continue
    const changes: InstructionsChange[] = []
    for (const part of parts) {
      if (part.type === 'data-project') {
        const now = part.data.project
        // A known value, null included, is compared. Without one, a project in a later message
        // counts as moved in, and in the first message it is only remembered.
        if (project !== undefined) changes.push(...projectChanges(project, now))
        else if (isLater && now) changes.push({ kind: 'filed', project: now })
        project = now
      } else if (part.type === 'data-workspaceInstructions') {
        // Missing instructions count as empty text, so a later message that is the first to carry
        // "x" reports "updated", and one that carries an empty text reports nothing.
        const now = part.data.instructions ?? ''
        // Changes that an agent made are shown on the card of its turn.
        if (!part.data.leftByAgent && (workspace !== undefined || isLater) && now !== (workspace ?? ''))
          changes.push({ kind: 'workspace', instructions: changed(now) })
        // An agent's change is remembered too, or the next message would report it as news.
        workspace = now
      }
    }
    if (changes.length) found.set(id, changes)
    isLater = true
  }
  return found
}

function projectChanges(before: ProjectPicture | null, now: ProjectPicture | null): ProjectChange[] {
  if (!now) return before ? [{ kind: 'unfiled', project: before }] : []
  // A move to another project is one change; the folders and instructions of the two aren't
  // compared.
  if (!before || before.id !== now.id) return [{ kind: 'filed', project: now }]
  // Sets ignore order and duplicates: from /a to /b and /c, 2 were added and 1 removed.
  const [had, has] = [new Set(before.folders), new Set(now.folders)]
  const foldersAdded = has.difference(had).size
  const foldersRemoved = had.difference(has).size
  const instructions = (before.instructions ?? '') === (now.instructions ?? '') ? undefined : changed(now.instructions ?? '')
  // A new name alone ends here and isn't reported.
  if (!foldersAdded && !foldersRemoved && !instructions) return []
  return [{ kind: 'project', project: now, foldersAdded, foldersRemoved, ...(instructions && { instructions }) }]
}

const folders = (count: number) => `${count} ${count === 1 ? 'folder' : 'folders'}`

export function projectLines(change: ProjectChange): string[] {
  if (change.kind !== 'project') return [change.kind === 'filed' ? 'This chat moved here' : 'This chat moved out']
  const { foldersAdded, foldersRemoved, instructions } = change
  return [
    ...(instructions ? [`Instructions ${instructions}`] : []),
    ...(foldersAdded ? [`${folders(foldersAdded)} added`] : []),
    ...(foldersRemoved ? [`${folders(foldersRemoved)} removed`] : []),
  ]
}
