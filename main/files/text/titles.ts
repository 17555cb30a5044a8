import { fewAtOnce } from '@tesselwick/shared/few-at-once.ts'
import { extensionOf } from '@tesselwick/shared/file-extensions.ts'
import { plainLine } from '@tesselwick/shared/plain-line.ts'
import { splitFrontMatter } from '@tesselwick/shared/split-front-matter.ts'
import { openToRead } from '@tesselwick/workspace/lib/files/own-file.ts'
import { fileVersionOf } from '../../../src/shared/app-files.ts'
import { keepLatest } from '../../../src/shared/keep-latest.ts'
import { renderedKindOf } from '../../../src/shared/rendered-kinds.ts'
import type { Disk } from '../disk/disk.ts'
import { isRefusedFile, type ViewRule } from '../view-rule.ts'

type TitleServices = { disk: Disk; viewRule: () => ViewRule; platform: NodeJS.Platform }

/** How many titles to remember. */
const KEPT = 2000
/** How far into a file to look for its title. */
const MAX_BYTES = 256 * 1024
const CHUNK_BYTES = 16 * 1024
const PAGE_TITLE_END = /<\/title\s*>/i
const MARKDOWN_TITLE_END = /^#{1,6}[ \t]+\S.*\n/m

const titles = new Map<string, string | null>()

/** The titles that pages and Markdown files give themselves, keyed by path. Leaves out files that have none or can't be read. */
export async function fileTitles(paths: readonly string[], services: TitleServices): Promise<Record<string, string>> {
  const found = await fewAtOnce(paths, 8, async (path) => [path, await titleOfFile(path, services).catch(() => null)] as const)
  return Object.fromEntries(found.filter((entry): entry is readonly [string, string] => entry[1] !== null))
}

/** Reads only the top of the file, and only once until it changes. */
export async function titleOfFile(path: string, { disk, platform, viewRule }: TitleServices): Promise<string | null> {
  const kind = renderedKindOf(path)
  const isPage = kind === 'page' || extensionOf(path) === 'xhtml'
  if (!isPage && kind !== 'markdown') return null
  const file = await disk.look('regularFile', { at: path })
  if (!file || isRefusedFile(path, viewRule())) return null
  // The content is in the cloud, and reading would download it.
  if (platform === 'darwin' && file.size > 0 && file.blocks === 0) return null
  const key = `${path}\0${fileVersionOf(file)}`
  const known = titles.get(key)
  if (known !== undefined) return known
  const head = await readHead(path, Math.min(MAX_BYTES, file.size), isPage ? PAGE_TITLE_END : MARKDOWN_TITLE_END)
  // Loaded only when needed, because it brings a whole HTML parser.
  const title = (isPage ? (await import('./page-title.ts')).pageTitle(head) : markdownTitle(head)) ?? null
  keepLatest(titles, key, title, KEPT)
  return title
}

/** The top of a file as text, up to the match of `end` and a little further. */
async function readHead(path: string, limit: number, end: RegExp): Promise<string> {
  const file = await openToRead(path)
  try {
    const decoder = new TextDecoder()
    const chunk = new Uint8Array(CHUNK_BYTES)
    const read: Buffer[] = []
    let text = ''
    for (let at = 0; at < limit && !end.test(text);) {
      const { bytesRead } = await file.read(chunk, 0, Math.min(CHUNK_BYTES, limit - at), at)
      if (!bytesRead) break
      read.push(Buffer.from(chunk.subarray(0, bytesRead)))
      text += decoder.decode(read.at(-1), { stream: true })
      at += bytesRead
    }
    // The file is in an older encoding, which takes large tables to read.
    if (/[\0\uFFFD]/.test(text)) return (await import('../../../src/shared/file-text.ts')).textToShow(Buffer.concat(read), true)
    return text
  } finally {
    await file.close()
  }
}

/** The title from the front matter, or else the first heading. */
export function markdownTitle(markdown: string): string | null {
  const split = splitFrontMatter(markdown)
  const declared = split.ok ? /^title:[ \t]*(.*)$/m.exec(split.block)?.[1].trim() : undefined
  const heading = /^#{1,6}[ \t]+(.*)$/m.exec(split.body)?.[1].replace(/[ \t\r#]+$/, '')
  return plainLine(declared?.replace(/^(["'])(.*)\1$/, '$2') ?? '') || plainLine(heading ?? '') || null
}
