/*
 * Turns data parts about the conversation into sentences for the agent. The notes on undone
 * projects, memories and instructions read the same setupChanges part, and each picks out its own
 * share, so one Undo can yield several notes. The Undo and restore notes return undefined when the
 * part holds nothing for them. Names go through line, and host paths go through shellPath first,
 * so that the agent reads them as its shell spells them. The results are wrapped by systemNote,
 * except for the text on a branch.
 */
import type { DataParts } from '@tesselwick/workspace/lib/session-message/data-parts/catalogue.ts'
import type { ChatChange, ProjectFieldChange } from '@tesselwick/workspace/lib/session-message/data-parts/turn-notes.ts'
import { fewNamed } from '../../../../src/shared/few-named.ts'
import { ifThere } from '../../../agent-tools/capabilities/abilities.ts'
import { line, systemNote } from '../../../base/turns/system-note.ts'
import { distanceInWords, listed } from '../wording.ts'

// Notes about changes to the conversation itself: what the person undid, restored files, a branch, a long silence.

type SpellPath = (hostPath: string) => string
/**
 * The default for shellPath: without a mapping, the agent reads the host path unchanged.
 */
const asItIs: SpellPath = (hostPath) => hostPath

/**
 * Leaves out name, because a rename is told with the old and the new name instead of a word for
 * the field. The Record type demands an entry here for each other field that the union gains.
 */
const PROJECT_FIELD_WORDS: Record<Exclude<ProjectFieldChange['field'], 'name'>, string> = {
  about: 'description',
  color: 'color',
  emoji: 'emoji',
  icon: 'icon',
  retired: 'place in the list',
}
const CHAT_FIELD_WORDS: Record<ChatChange['field'], string> = {
  title: 'title',
  archived: 'place in the inbox',
  starred: 'star',
  project: 'project',
}

/** Names the changes that Undo left alone, because somebody changed the same thing since. */
function exceptFor({ skipped }: { skipped: number }): string {
  // Zero gives an empty string, so callers can append the result straight after their list.
  // Otherwise it begins with its own comma: 3 gives ", except for 3 changes that stayed".
  if (!skipped) return ''
  return skipped === 1 ? ', except for one change that stayed' : `, except for ${skipped} changes that stayed`
}

/**
 * A project renamed from A to B whose color also changed gives "B is A again, its color as
 * before".
 */
export function undoneProjectsModelNote({ changes, undone }: DataParts['setupChanges']): string | undefined {
  const items = changes.flatMap((change) => {
    if (!undone || change.kind !== 'project') return []
    const name = line(change.name)
    // Undoing an addition removes the project, so this comes before the fields: none of them is
    // "as before" when the project is gone.
    if (change.change === 'added' && change.project) return [`${name} deleted`]
    const fields = change.fields ?? []
    const others = listed(fields.flatMap(({ field }) => (field === 'name' ? [] : [PROJECT_FIELD_WORDS[field]])))
    const renamed = fields.find(({ field }) => field === 'name')
    // The agent last knew the project by the name in after, so the sentence starts from that one
    // and leads back to before.
    if (renamed) return [`${line(String(renamed.after))} is ${line(String(renamed.before))} again${others && `, its ${others} as before`}`]
    return others ? [`${name}'s ${others} as before`] : []
  })
  // Checked after the mapping, because the part may hold only changes of other kinds, which leave
  // no items.
  if (!undone || !items.length) return undefined
  return systemNote`The user clicked Undo on your earlier project changes: ${items.join('; ')}${exceptFor(undone)}. Do not redo them unless asked.`
}

export function undoneMemoriesModelNote({ changes, memoryUndone }: DataParts['setupChanges']): string | undefined {
  const items = changes.flatMap(({ kind, memory, name }) => {
    if (kind !== 'memory' || !memory) return []
    // A null before means that the memory was new, so Undo removed it. A null after means that it
    // had been deleted, so Undo brought it back. With both present it was edited.
    return [`${line(name)} ${memory.before === null ? 'forgotten' : memory.after === null ? 'back' : 'as it was'}`]
  })
  if (!memoryUndone || !items.length) return undefined
  return systemNote`The user clicked Undo on your earlier memory changes: ${items.join('; ')}${exceptFor(memoryUndone)}. Do not save them again unless asked.`
}

export function undoneInstructionsModelNote({ instructions, instructionsUndone }: DataParts['setupChanges']): string | undefined {
  // There is one text of instructions, so the undone value serves only as a yes or no here, and no
  // skipped changes are counted.
  if (!instructions || !instructionsUndone) return undefined
  return systemNote`The user clicked Undo on your earlier change to the workspace instructions: they are as before. Do not change them again unless asked.`
}

export function undoneChatsModelNote({ changes, undone }: DataParts['chatChanges']): string | undefined {
  if (!undone || !changes.length) return undefined
  // Groups by chat so that several fields of one chat share a phrase instead of repeating its
  // name. Map.groupBy keeps the chats in the order in which they first appear.
  const groups = Array.from(
    Map.groupBy(changes, ({ chat }) => chat),
    ([chat, ofChat]) => {
      const fields = listed(ofChat.map(({ field }) => CHAT_FIELD_WORDS[field]))
      return `chat ${line(chat)}'s ${fields} as before`
    },
  )
  return systemNote`The user clicked Undo on your earlier chat changes: ${groups.join('; ')}${exceptFor(undone)}. Do not redo them unless asked.`
}

export function restoredFileModelNote({ files, kind }: DataParts['fileVersions'], shellPath = asItIs): string | undefined {
  const [file] = files
  if (kind !== 'restored' || !file) return undefined
  // With several files, only the path and the version it came from are told, and a file without a
  // known version is named by its path alone.
  if (files.length > 1) {
    const named = files.map(({ from, hostPath }) => `${line(shellPath(hostPath))}${from === undefined ? '' : ` to v${from}`}`)
    return systemNote`The user restored files to earlier versions: ${named.join('; ')}. That is what they are now.`
  }
  const path = line(shellPath(file.hostPath))
  const kept = file.copy === undefined ? undefined : line(shellPath(file.copy))
  // The numbered sentence needs both values. With from 2 and number 5 it says that the file was
  // restored to v2 and is now v5; if either is missing, it speaks of "an earlier version".
  if (file.from === undefined || file.number === undefined) {
    return systemNote`The user restored ${path} to an earlier version${kept ? `, the one kept at ${kept}` : ''}. That is the file now.`
  }
  return systemNote`The user restored ${path} to v${String(file.from)}. That is the file now, v${String(file.number)}${kept ? `, kept at ${kept}` : ''}.`
}

const MOST_NAMED = 20

/** Returns what the person's Undo did besides restoring files. */
export function undonePlacesModelNote({ moved = [], trashed = [] }: DataParts['fileVersions'], shellPath = asItIs): string | undefined {
  // Each entry tells where a file is now, not what was done to it, so a move reads from its from
  // to its to.
  const items = [
    ...moved.map(({ from, to }) => `${line(shellPath(from))} is at ${line(shellPath(to))} again`),
    ...trashed.map((place) => `${line(shellPath(place))} is in the trash`),
  ]
  if (!items.length) return undefined
  const named = fewNamed(items, 'and so on for ', MOST_NAMED)
  return systemNote`The user clicked Undo on your earlier changes to files: ${named.join('; ')}. Do not redo them unless asked.`
}

/** Plain text, placed after the copied conversation. */
export function branchedFromModelNote({ folder, records, title, work }: DataParts['branchedFrom'], shellPath = asItIs): string {
  // Strips trailing slashes before adding one, so "/a/b" and "/a/b//" both end as "/a/b/", and "/"
  // stays "/".
  const spelled = (path: string) => `${line(shellPath(path)).replace(/\/+$/, '')}/`
  return [
    `This chat is a branch of "${line(title)}", copied up to the reply above. That chat is still there and goes on separately.`,
    '',
    ...(folder === undefined ? [] : [`Its folder: ${spelled(folder)}`]),
    `Its work folder: ${spelled(work)}`,
    `Its records: ${spelled(records)}`,
    '',
    "Read from them when you need a file it made. Put new work in this chat's own folders.",
  ].join('\n')
}

/**
 * The part counts minutes and distanceInWords gets milliseconds: 90 minutes become 5,400,000.
 */
export function messageGapModelNote({ minutes }: DataParts['messageGap']): string {
  return systemNote`The user last wrote in this chat about ${distanceInWords(minutes * 60_000)} ago. Anything since was you${ifThere('tesselwick task', ' and your tasks')}. Answer what they say now, and offer what you owed them from before in a sentence.`
}

/**
 * The text is the whole note and doesn't go through line, unlike the names and paths in the other
 * notes.
 */
export function intentModelNote({ text }: DataParts['intent']): string {
  return systemNote`${text}`
}
