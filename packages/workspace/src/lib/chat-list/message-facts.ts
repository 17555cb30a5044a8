import { stripDictatedMarks } from '@tesselwick/shared/prompt-text/dictated.ts'
import { splitAppMentions } from '@tesselwick/shared/prompt-text/app-mentions.ts'
import { nameSkills } from '@tesselwick/shared/prompt-text/skill-mentions.ts'
import { startOfText } from '@tesselwick/shared/cut-text.ts'
import type { ViewContext } from '../session-message/data-parts/sent-with-message.ts'
import type { SessionMessage } from '../session-message/message.ts'
import type { ToolPart } from '../session-message/part.ts'
import { isToolPart } from '../session-message/predicates.ts'
import { textForMessage } from '../session-message/readings.ts'
import { simpleCommandsIn } from '../transcript/command-line.ts'

/** Apps by slug, files by path, sites by host. */
export type Held = { apps: string[]; files: string[]; sites: string[] }

/** The apps, files and sites in some messages. */
type MessageFacts = {
  /** What the agent worked with. */
  used: Held
  /** What the person attached or mentioned. */
  sent: Held
}

const NOTHING: Held = { apps: [], files: [], sites: [] }
const NO_FACTS: MessageFacts = { used: NOTHING, sent: NOTHING }

/** How many messages are summarized together, so that a new message doesn't require going through a long chat again. */
const GROUP = 128
const known = new WeakMap<SessionMessage, { group: readonly SessionMessage[]; facts: MessageFacts }>()

/**
 * Collects the facts of all messages. Unchanged messages are still the same objects when a chat is read again, so their facts are cached.
 */
export function messageFactsIn(messages: readonly SessionMessage[]): MessageFacts {
  const all: MessageFacts[] = []
  for (let start = 0; start < messages.length; start += GROUP) all.push(factsOfGroup(messages, start))
  return together(all)
}

function factsOfGroup(messages: readonly SessionMessage[], start: number): MessageFacts {
  const length = Math.min(GROUP, messages.length - start)
  const found = known.get(messages[start])
  if (found?.group.length === length && found.group.every((message, index) => message === messages[start + index])) return found.facts
  const group = messages.slice(start, start + length)
  const facts = together(group.map(readFacts))
  known.set(messages[start], { group, facts })
  return facts
}

function together(all: readonly MessageFacts[]): MessageFacts {
  const held = (which: keyof MessageFacts): Held => {
    const some = all.flatMap((facts) => (facts[which] === NOTHING ? [] : facts[which]))
    if (!some.length) return NOTHING
    return {
      apps: Array.from(new Set(some.flatMap(({ apps }) => apps))),
      files: newestLast(some.flatMap(({ files }) => files)),
      sites: newestLast(some.flatMap(({ sites }) => sites)),
    }
  }
  return { used: held('used'), sent: held('sent') }
}

function readFacts(message: SessionMessage): MessageFacts {
  if (message.role === 'user') return { used: NOTHING, sent: sentWith(message) }
  if (message.role !== 'assistant') return NO_FACTS
  const used: Held = { apps: [], files: [], sites: [] }
  for (const part of message.parts) {
    if (isToolPart(part)) {
      const command = part.type === 'tool-bash' ? textField(part.input, 'command') : undefined
      if (command?.includes('tesselwick')) {
        used.apps.push(...appSlugsIn(command))
        used.sites.push(...openedHostsIn(command))
      }
      used.files.push(...writtenBy(part))
    } else if (part.type === 'data-stepFacts') {
      used.apps.push(...part.data.apps.map(({ app }) => app))
      used.files.push(...part.data.files.flatMap(({ change, path }) => (change === 'created' || change === 'changed' ? path : [])))
    }
  }
  return used.apps.length || used.files.length || used.sites.length ? { used, sent: NOTHING } : NO_FACTS
}

/** The path that a call of a file tool wrote to, as the agent's shell writes it. */
export function writtenBy(part: ToolPart): string[] {
  if (part.state !== 'output-available' || (part.type !== 'tool-write_file' && part.type !== 'tool-edit_file')) return []
  const path = textField(part.output, 'filePath')
  return path === undefined ? [] : [path]
}

function textField(value: unknown, field: string): string | undefined {
  const found = typeof value === 'object' && value !== null ? (value as Record<string, unknown>)[field] : undefined
  return typeof found === 'string' ? found : undefined
}

/** Removes duplicates, keeping the last of each. */
export const newestLast = (values: readonly string[]): string[] => Array.from(new Set(values.toReversed())).toReversed()

function sentWith({ parts }: SessionMessage): Held {
  const held: Held = { apps: [], files: [], sites: [] }
  for (const part of parts) {
    if (part.type === 'text') held.apps.push(...appsMentionedIn(part.text))
    else if (part.type === 'data-attachments') held.files.push(...part.data.files.map(({ filePath }) => filePath))
    else if (part.type === 'data-viewContext') addView(held, part.data)
  }
  return held.apps.length || held.files.length || held.sites.length ? held : NOTHING
}

function appsMentionedIn(text: string): string[] {
  if (!text.includes('](')) return []
  return text.split('\n').flatMap((line) => splitAppMentions(line).flatMap((found) => (found.kind === 'app' ? found.app.slug : [])))
}

/**
 * Adds what the window showed when the person sent the message. Only files that the chat can reach have a `mount`, so others add nothing.
 */
function addView(held: Held, { app, attached = [], chosen = [], file, folder, page, screen, url }: ViewContext) {
  if (app) held.apps.push(app.slug)
  if (file?.mount) held.files.push(file.mount)
  if (folder?.mount) {
    const inside = asFolder(folder.mount)
    held.files.push(...(folder.selected.length ? folder.selected.map((name) => inside + name) : [inside]))
  }
  for (const { kind, mount } of chosen) if (mount) held.files.push(kind === 'folder' ? asFolder(mount) : mount)
  const seen = webHostOf(page?.url ?? (screen === 'browser' ? url : undefined))
  const chips = attached.flatMap((chip) => (chip.kind === 'page' ? webHostOf(chip.url) : []))
  held.sites.push(...[seen, ...chips.filter((host) => host !== seen)].filter(Boolean))
}

const asFolder = (path: string) => (path.endsWith('/') ? path : `${path}/`)

/** The host of a web page's address, or "" for any other address. */
function webHostOf(address: string | undefined): string {
  const url = address === undefined ? null : URL.parse(address)
  return url?.protocol === 'http:' || url?.protocol === 'https:' ? url.hostname : ''
}

/**
 * The apps that a shell command calls. May include other words after `tesselwick app`, which does no harm because no app has such a name.
 */
function appSlugsIn(command: string): string[] {
  return simpleCommandsIn(command).flatMap((words) => {
    const at = words.indexOf('tesselwick')
    return at >= 0 && words[at + 1] === 'app'
      ? words
          .slice(at + 2)
          .filter((word) => !word.startsWith('-'))
          .slice(0, 2)
      : []
  })
}

const SHOWS_PAGES = /(?:^|[\n;&|])[ \t]*tesselwick window show[ \t]([^\n;&|]*)/g

/** The hosts of pages that a shell command showed to the person. */
export function openedHostsIn(command: string): string[] {
  const opened = Array.from(command.matchAll(SHOWS_PAGES), ([, rest]) => rest)
  return opened.flatMap((rest) => rest.match(/https?:\/\/[^\s'"]+/g) ?? []).flatMap((address) => webHostOf(address) || [])
}

/** A row is sent to every window on each change, so it only carries the beginning of long texts. */
const ASK_LENGTH = 200

export const askedIn = (message: SessionMessage): string => startOfText(typedIn(message), ASK_LENGTH)

/** The whole text of a message from the person, without markup for mentions and dictation. */
export const typedIn = (message: SessionMessage): string => stripDictatedMarks(nameSkills(textForMessage(message)))

export const firstLine = (text: string): string => text.trimStart().split('\n', 1)[0].trimEnd()
