import { setImmediate } from 'node:timers/promises'
import { isRecord } from '@tesselwick/shared/is-record.ts'
import { stripDictatedMarks } from '@tesselwick/shared/prompt-text/dictated.ts'
import { renderSkillMentionsAsText } from '@tesselwick/shared/prompt-text/skill-mentions.ts'
import { TOOL_NAMES } from '@tesselwick/workspace/lib/agent-tools/tools/tool-schemas.ts'
import { beforeBreak, endsAnywhere } from '@tesselwick/workspace/lib/session-message/broken-off.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import { SessionMessagePart, type ToolPart } from '@tesselwick/workspace/lib/session-message/part.ts'
import { isDataPart, isToolPart } from '@tesselwick/workspace/lib/session-message/predicates.ts'
import type { ModelMessage, ToolSet, UIMessage } from 'ai'
import { withHandOffCalls, withHandOffResults, withStoppedToolCallModelText } from '../notes/hand-off.ts'
import { createNoteReader, type ReadNotes } from '../notes/note-reader.ts'
import type { NoteOptions } from '../notes/state-notes.ts'
import { carried } from '../../base/turns/system-note.ts'
import { asWrittenInline, isInlineThought } from '../step/inline-thoughts.ts'

type Converted = Pick<UIMessage, 'parts' | 'role'>
type UIPart = UIMessage['parts'][number]

type ReadOptions = NoteOptions & { tools: ToolSet }

/** How many messages are converted before the process may do something else. */
const CONVERTED_AT_ONCE = 200

/**
 * Converts a stored history to model messages, with every note in its place. The result depends only on the history, and later additions
 * only append to it. Later requests share the returned messages, so copy them before changing them.
 */
export async function toModelMessages(history: readonly SessionMessage[], options: ReadOptions): Promise<ModelMessage[]> {
  const { messages, results } = withHandOffCalls(history)
  const known = readBefore(options.tools)
  const notesOf = createNoteReader(options, known.notes)
  const read: ModelMessage[] = []
  let converted = 0
  for (const message of messages) {
    const notes = message.parts.map(notesOf)
    // Only one thing can differ between readings of a message: which of its states are news there.
    const told = notes.map(({ length }) => length).join()
    let found = known.messages.get(message)
    if (found?.told !== told) {
      const shown = message.role === 'assistant' ? replyOf(message, notes, options.tools) : wordsOf(message, notes)
      found = { told, read: await convert(shown, options.tools) }
      known.messages.set(message, found)
      if (++converted % CONVERTED_AT_ONCE === 0) await setImmediate()
    }
    read.push(...found.read)
  }
  return withHandOffResults(read, results)
}

// Skip the provider's own unfinished calls: they have no result, and providers refuse requests that contain one.
const convert = async (messages: Converted[], tools: ToolSet) =>
  (await import('ai')).convertToModelMessages(messages, { ignoreIncompleteToolCalls: true, tools })

/**
 * Caches what was already converted, since most of a long chat doesn't change. A stored message or part remains the same object until a new
 * record changes it.
 */
type ReadBefore = {
  notes: ReadNotes
  messages: WeakMap<SessionMessage, { told: string; read: ModelMessage[] }>
}
const readWithTools = new WeakMap<ToolSet, ReadBefore>()

function readBefore(tools: ToolSet): ReadBefore {
  const known = readWithTools.get(tools) ?? { notes: new WeakMap(), messages: new WeakMap() }
  readWithTools.set(tools, known)
  return known
}

/** The notes of a message, by the index of their part. */
type Notes = readonly string[][]

const textPart = (text: string): UIPart => ({ type: 'text', text })

/** Converts a session's first messages, and the person's words with their notes. */
function wordsOf({ metadata, parts, role }: SessionMessage, notes: Notes): Converted[] {
  const isContext = role === 'session-context'
  const read = parts.flatMap((part, index): UIPart[] => {
    if (part.type === 'text') return textsOf(isContext ? part.text : personsWords(part.text))
    return isSendableFile(part) ? [SessionMessagePart.toUIPart(part) as UIPart] : notes[index].map(textPart)
  })
  return read.length ? [{ role: isContext ? (metadata.realRole ?? 'system') : 'user', parts: read }] : []
}

// Pasted text can contain anything, even something that looks like a note from the app.
const personsWords = (text: string) => carried(renderSkillMentionsAsText(stripDictatedMarks(text)))

const textsOf = (text: string) => (text.trim() ? [textPart(text)] : [])

/**
 * Converts a reply, with its request's notes before it and later notes after it. A reply that failed before it said anything is left out;
 * its notes are sent again with the next attempt.
 */
function replyOf(message: SessionMessage, notes: Notes, tools: ToolSet): Converted[] {
  const { parts } = message
  const last = parts.findLastIndex(saysSomething)
  // Drop thoughts at the end of a reply that broke off: providers refuse every request that contains one with nothing after it.
  const said = parts.slice(0, last + 1).flatMap((part, index): UIPart[] => {
    if (isDataPart(part) || (part.type === 'text' && !part.text.trim())) return []
    if (part.type === 'file' && !isSendableFile(part)) return []
    if (isInlineThought(part)) return [textPart(asWrittenInline(part))]
    if (part.type === 'text' && index === last && endsAnywhere(message)) return textsOf(beforeBreak(part.text))
    const read = withStoppedToolCallModelText(withUnsavedEnd(part))
    return [SessionMessagePart.toUIPart(isToolPart(read) ? withKnownTool(withObjectInput(read), tools) : read) as UIPart]
  })
  const noted = (ofRequest: boolean): Converted[] =>
    notes
      .filter((_, index) => (parts[index].type === 'data-requestNote') === ofRequest)
      .flat()
      .map((text) => ({ role: 'user', parts: [textPart(text)] }))
  return [...(isSaid(parts) ? [...noted(true), { role: 'assistant' as const, parts: said }] : []), ...noted(false)]
}

/** Whether later requests include this reply and the notes of its request. */
export const isSaid = (parts: readonly SessionMessagePart[]): boolean => parts.some(saysSomething)

/** Whether the last thing that later requests include of this reply is text. */
export const endsInText = (parts: readonly SessionMessagePart[]): boolean => parts.findLast(saysSomething)?.type === 'text'

const saysSomething = (part: SessionMessagePart) =>
  part.type === 'text' ? part.text.trim() !== '' : isSendableFile(part) || (isToolPart(part) && (hasEnded(part) || !part.providerExecuted))

const hasEnded = ({ preliminary, state }: ToolPart) => state === 'output-error' || (state === 'output-available' && !preliminary)

const UNKNOWN_END =
  'Nobody knows how this call ended, because its result was not saved. What it did may stand; check before running it again.'
const NEVER_RAN = 'This call did not run.'

/**
 * Tells the model of a call whose end was never saved: the disk was full or gone, or the computer that ran it died. Without this, it would
 * make the call again. A call's start is saved before it runs.
 */
function withUnsavedEnd(part: SessionMessagePart): SessionMessagePart {
  if (!isToolPart(part) || part.providerExecuted || hasEnded(part)) return part
  const { output: _, preliminary, ...call } = part
  return { ...call, state: 'output-error', errorText: part.metadata.startedAt || preliminary ? UNKNOWN_END : NEVER_RAN }
}

/** Makes sure that a call's input is an object. Providers accept nothing else, but a model may have written something else. */
function withObjectInput(part: ToolPart): ToolPart {
  const { input } = part
  if (isRecord(input)) return part
  return { ...part, input: input === undefined || input === null ? {} : { input } }
}

/** Replaces a call to a tool that this build lacks by a call to a stand-in. It may come from a newer build on another computer. */
function withKnownTool(part: ToolPart, tools: ToolSet): ToolPart {
  const { unavailable } = TOOL_NAMES
  const isKnown = part.providerExecuted || Object.hasOwn(tools, part.type.slice('tool-'.length)) || !Object.hasOwn(tools, unavailable)
  return isKnown ? part : { ...part, type: `tool-${unavailable}` }
}

/** Whether a provider can open the file. It can't if the file's data exists only in the records. */
const isSendableFile = (part: SessionMessagePart): boolean =>
  part.type === 'file' && /^(?:data|https?):/i.test(part.url) && URL.canParse(part.url)
