import { readBounded } from '@tesselwick/shared/bounded-markup.ts'
import { chatFilePathFromHref, isChatFileHref } from '@tesselwick/shared/chat-file-hrefs.ts'
import { parseFilesBlock } from '@tesselwick/shared/reply-fences/files-block.ts'
import type { Nodes, Root } from 'mdast'
import remarkGfm from 'remark-gfm'
import remarkParse from 'remark-parse'
import { unified } from 'unified'
import type { SessionMessage } from '../../session-message/message.ts'

const parser = unified().use(remarkParse).use(remarkGfm).freeze()
/** A text without any of these contains no links and names no files. */
const MAY_LEAD = /[[<]|```|~~~|https?:|www\./
/** Only the end of a longer text is read, because replies list their files there. Reading everything would hold up all chats. */
const LONGEST = 50_000
const NOTHING: Root = { type: 'root', children: [] }

function read(text: string): Root {
  if (!MAY_LEAD.test(text)) return NOTHING
  return readBounded(text.slice(-LONGEST), (source) => parser.parse(source))
}

/** The targets of all links and images in a reply's Markdown, in order. */
export const linkTargetsIn = (text: string): string[] => targetsIn(read(text))

/** The paths that a reply lists in its `files` fences, in order. */
export const filesNamedIn = (text: string): string[] => filesIn(read(text))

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

const shown = new WeakMap<object, ReadonlySet<string>>()

/** The files that a message already shows as something to click. Files that its text merely mentions don't count. */
export function shownFilePaths(message: Pick<SessionMessage, 'parts'>): ReadonlySet<string> {
  const known = shown.get(message)
  if (known) return known
  const paths = new Set<string>()
  for (const part of message.parts) {
    if (part.type !== 'text') continue
    const root = read(part.text)
    for (const path of filesIn(root)) paths.add(chatFilePathFromHref(path))
    for (const target of targetsIn(root)) if (isChatFileHref(target)) paths.add(chatFilePathFromHref(target))
  }
  shown.set(message, paths)
  return paths
}
