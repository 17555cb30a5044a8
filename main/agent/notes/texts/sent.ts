/*
 * Turns what came with a user's message into notes for the model: attachments, named skills,
 * related chats and a completed sign-in. The functions stand alone and share no state. Names,
 * paths and other text from the data pass through `line` before they enter a `systemNote`
 * template. A list with nothing to tell yields undefined, so no note appears with a bare heading.
 */
import { formatBytes } from '@tesselwick/shared/format-bytes.ts'
import { TOOL_NAMES } from '@tesselwick/workspace/lib/agent-tools/tools/tool-schemas.ts'
import { attachmentPathForModel } from '@tesselwick/workspace/lib/records/format/workspace-paths.ts'
import type { DataParts } from '@tesselwick/workspace/lib/session-message/data-parts/catalogue.ts'
import { canUse } from '../../../agent-tools/capabilities/abilities.ts'
import { line, systemNote } from '../../../base/turns/system-note.ts'

// Names the files and folders that came with a message.

export function attachmentsModelNote(
  { files, folders = [] }: DataParts['attachments'],
  shellPath: (hostPath: string) => string,
): string | undefined {
  const lines = [
    ...files.map(({ agentPath, filePath, filename, mimeType, size }) => {
      // An empty `agentPath` also falls back to the host path, because `||` tests for truth and
      // not just for undefined.
      const path = agentPath || attachmentPathForModel(filePath, { shellPath })
      return `- the file "${line(filename)}" at \`${line(path)}\` (${line(mimeType)}, ${formatBytes(size)})`
    }),
    ...folders.map(({ path }) => `- the folder \`${line(shellPath(path))}\``),
  ]
  return lines.length ? systemNote`The user sent these with the message. Read what their words are about:\n${lines.join('\n')}` : undefined
}

/**
 * Both tests come first, since the note orders a call to the skill tool and would be useless where
 * that tool cannot be used.
 */
export function skillMentionsModelNote({ skills }: DataParts['skillMentions']): string | undefined {
  // Without skills, a word after a slash is just text.
  if (!skills.length || !canUse(TOOL_NAMES.loadSkill)) return undefined
  const names = skills.map(({ name }) => `\`${line(name)}\``).join(', ')
  return systemNote`The user named ${skills.length === 1 ? 'this skill' : 'these skills'}: ${names}. Load ${skills.length === 1 ? 'it' : 'them'} with \`${TOOL_NAMES.loadSkill}\` before you start.`
}

/** Lists other chats that may be related. */
export function chatContextModelNote({ chats }: DataParts['chatContext']): string | undefined {
  // Topics a and b with latest c add `, about a, b. Its latest: c` after the title; an empty value
  // drops its clause together with its punctuation.
  const lines = chats.map(({ id, latest, title, topics }) => {
    const about = topics.length ? `, about ${topics.map(line).join(', ')}` : ''
    return `- "${line(title)}" (id ${line(id)})${about}${latest ? `. Its latest: ${line(latest)}` : ''}`
  })
  return lines.length ? systemNote`Other chats of the user's that may have to do with this one:\n${lines.join('\n')}` : undefined
}

export function signedInModelNote(): string {
  return systemNote`The user signed in, so \`generate_image\` can make pictures now. Make the one that they were waiting for.`
}
