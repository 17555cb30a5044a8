import { setImmediate } from 'node:timers/promises'
import { readBounded } from '@tesselwick/shared/bounded-markup.ts'
import { chatFilePathFromHref, isChatFileHref } from '@tesselwick/shared/chat-file-hrefs.ts'
import { endsFence } from '@tesselwick/shared/code-fences.ts'
import { parseFilesBlock } from '@tesselwick/shared/reply-fences/files-block.ts'
import type { Nodes, Root } from 'mdast'
import type { SessionMessage } from '../../session-message/message.ts'

/** A text without any of these contains no links and names no files. */
const MAY_LEAD = /[[<]|```|~~~|https?:|www\./
/** Only the end of a longer text is read, because replies list their files there. Reading everything would hold up all chats. */
const LONGEST = 50_000
const NOTHING: Root = { type: 'root', children: [] }

/** Loaded with the first reply that needs it, since no start does. */
let parser: ReturnType<typeof loadParser> | undefined
async function loadParser() {
  const [{ MARKDOWN_SYNTAX }, { default: remarkParse }, { unified }] = await Promise.all([
    import('@tesselwick/shared/markdown/syntax.ts'),
    import('remark-parse'),
    import('unified'),
  ])
  return unified().use(remarkParse).use(MARKDOWN_SYNTAX).freeze()
}

/** At the end of a turn, several rooms read the same reply. */
let latest: { text: string; root: Promise<Root> } | undefined

async function read(text: string): Promise<Root> {
  if (!MAY_LEAD.test(text)) return NOTHING
  const end = text.slice(-LONGEST)
  if (latest?.text !== end) latest = { text: end, root: parse(end) }
  return latest.root
}

/** Parses one section after another, so that a long reply holds nothing else up. */
async function parse(text: string): Promise<Root> {
  const markdown = await (parser ??= loadParser())
  const definitions = (text.match(DEFINITION) ?? []).join('\n')
  const root: Root = { type: 'root', children: [] }
  for (const section of sectionsOf(text)) {
    // A link may be defined in another section.
    root.children.push(...readBounded(`${definitions}\n\n${section}`, (source) => markdown.parse(source)).children)
    await setImmediate()
  }
  return root
}

const DEFINITION = /^ {0,3}\[[^\]\n]+\]:.*$/gm
const SECTION_LENGTH = 4000
/** What opens a fence, also one in a quote or a list. */
const FENCE = /^[ \t>]*(?:(?:[-*+]|\d{1,9}[.)])[ \t]+)*(`{3,}(?![^\n]*`)|~{3,})/
/** After an empty line, such a line ends every list, quote and table before it. */
const BEGINS_ANEW = /^[\p{L}#]/u

/** Cuts a text where no block of its Markdown goes on. */
function sectionsOf(text: string): string[] {
  const sections: string[] = []
  let [from, at] = [0, 0]
  let fence: string | undefined
  let isAfterEmpty = false
  for (const line of text.split('\n')) {
    if (!fence && isAfterEmpty && at - from >= SECTION_LENGTH && BEGINS_ANEW.test(line)) {
      sections.push(text.slice(from, at))
      from = at
    }
    if (!fence) fence = FENCE.exec(line)?.[1]
    else if (endsFence(line, fence)) fence = undefined
    isAfterEmpty = !line.trim()
    at += line.length + 1
  }
  return [...sections, text.slice(from)]
}

/** The targets of all links and images in a reply's Markdown, in order. */
export const linkTargetsIn = async (text: string): Promise<string[]> => targetsIn(await read(text))

/** The paths that a reply lists in its `files` fences, in order. */
export const filesNamedIn = async (text: string): Promise<string[]> => filesIn(await read(text))

function targetsIn(root: Root): string[] {
  const nodes = Array.from(walk(root))
  // If a name is defined twice, the first definition counts, as in Markdown.
  const definitions = new Map<string, string>()
  for (const node of nodes) {
    if (node.type === 'definition' && !definitions.has(node.identifier)) definitions.set(node.identifier, node.url)
  }
  return nodes.flatMap((node) => {
    if (node.type === 'link' || node.type === 'image') return node.url || []
    if (node.type === 'linkReference' || node.type === 'imageReference') return definitions.get(node.identifier) || []
    return []
  })
}

const filesIn = (root: Root) =>
  Array.from(walk(root)).flatMap((node) => (node.type === 'code' && node.lang === 'files' ? parseFilesBlock(node.value) : []))

/** Yields every node in the order of the text. Not recursive, because outside text may nest to any depth. */
function* walk(root: Nodes): Generator<Nodes> {
  const waiting: Nodes[] = [root]
  for (let node = waiting.pop(); node; node = waiting.pop()) {
    yield node
    if ('children' in node) for (const child of node.children.toReversed()) waiting.push(child)
  }
}

const shown = new WeakMap<object, Promise<ReadonlySet<string>>>()

/** The files that a message already shows as something to click. Files that its text merely mentions don't count. */
export function shownFilePaths(message: Pick<SessionMessage, 'parts'>): Promise<ReadonlySet<string>> {
  const known = shown.get(message) ?? readShown(message)
  shown.set(message, known)
  return known
}

async function readShown({ parts }: Pick<SessionMessage, 'parts'>): Promise<ReadonlySet<string>> {
  const paths = new Set<string>()
  for (const part of parts) {
    if (part.type !== 'text') continue
    const root = await read(part.text)
    for (const path of filesIn(root)) paths.add(chatFilePathFromHref(path))
    for (const target of targetsIn(root)) if (isChatFileHref(target)) paths.add(chatFilePathFromHref(target))
  }
  return paths
}
